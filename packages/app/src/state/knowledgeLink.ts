import { asPlainRecord, hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import { useSyncExternalStore } from "react";
import { sendPageEvent } from "../util/pageEvents";
import { localPageStorage, pageStorage } from "../util/storage";
import { isKnowledgeProjectID, isTextUpTo, type WorkspaceKnowledgeBinding } from "./knowledgeBindings";
import { loadSettings, onSettingsChange, SETTINGS_STORAGE_KEY, saveSettings } from "./settings";
import { readStoredJson, writeStoredJson } from "./storedJson";

// The project knowledge that one prompt is to be answered with

const PROJECT_NAME_MAX_LENGTH = 300;
const REFERENCES_MAX = 20;
const PROJECT_DETAILS_MAX = 25;

const KNOWLEDGE_PROJECT_DETAIL_KEYS = [
  "projectId",
  "name",
  "role",
  "kind",
  "presentation",
  "description",
  "packageId",
  "packageName",
  "packageVersion",
  "entryPath",
] as const;

interface KnowledgeProjectDetail {
  readonly projectId: string;
  readonly name?: string;
  readonly role?: "admin" | "editor" | "writer" | "reader";
  readonly kind?: "public" | "enterprise" | "project";
  readonly presentation?: "primary" | "reference" | "training";
  readonly description?: string;
  readonly packageId?: string;
  readonly packageName?: string;
  readonly packageVersion?: string;
  readonly entryPath?: string;
}

interface KnowledgeReference {
  readonly projectId: string;
  readonly projectName: string;
}

export interface KnowledgeSelection {
  readonly projectId: string;
  readonly projectName: string;
  readonly endpoint: string;
  readonly actorID: string;
  /** The session's knowledge state that the selection was made against. */
  readonly generation: number;
  readonly accountVersion?: number;
  /** It comes from the workspace's link, and the agent may keep the project's knowledge up to date. */
  readonly workspaceMaintenance?: boolean;
  /** "session": still to be linked to the session before the prompt is sent. */
  readonly scope?: "once" | "session";
  /** "session": the selection stays after the prompt was sent. */
  readonly contextScope?: "once" | "session";
  readonly references?: readonly KnowledgeReference[];
  /** Present exactly when `references` is; `null` publishes nowhere. */
  readonly publishProjectId?: string | null;
  readonly projectDetails?: readonly KnowledgeProjectDetail[];
}

function isOptional(value: unknown, isValid: (value: unknown) => boolean): boolean {
  return value === undefined || isValid(value);
}

function isOneOf(...values: readonly string[]): (value: unknown) => boolean {
  return (value) => typeof value === "string" && values.includes(value);
}

function isCount(value: unknown): boolean {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0;
}

function isTextWithin(maxLength: number): (value: unknown) => boolean {
  return (value) => isTextUpTo(value, maxLength);
}

/** A list within the limit, all of it valid and no project twice. */
function isProjectList(value: unknown, max: number, isValid: (entry: unknown) => boolean): boolean {
  if (!Array.isArray(value) || value.length > max || !value.every(isValid)) return false;
  return new Set(value.map((entry) => entry.projectId)).size === value.length;
}

function isValidKnowledgeProjectDetail(value: unknown): value is KnowledgeProjectDetail {
  if (!isPlainRecord(value) || !hasExactKeys(value, ["projectId"], KNOWLEDGE_PROJECT_DETAIL_KEYS)) return false;
  const { entryPath } = value;
  return (
    isKnowledgeProjectID(value["projectId"]) &&
    isOptional(value["name"], isTextWithin(PROJECT_NAME_MAX_LENGTH)) &&
    isOptional(value["role"], isOneOf("admin", "editor", "writer", "reader")) &&
    isOptional(value["kind"], isOneOf("public", "enterprise", "project")) &&
    isOptional(value["presentation"], isOneOf("primary", "reference", "training")) &&
    isOptional(value["description"], isTextWithin(2000)) &&
    [value["packageId"], value["packageName"], value["packageVersion"]].every((text) =>
      isOptional(text, isTextWithin(256)),
    ) &&
    // It becomes an argument of a command: one that begins with "-" would be read as an option.
    isOptional(entryPath, (path) => isTextUpTo(path, 1000) && !path.startsWith("-"))
  );
}

function isReference(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    isKnowledgeProjectID(value["projectId"]) &&
    isTextUpTo(value["projectName"], PROJECT_NAME_MAX_LENGTH)
  );
}

/** References and a place to publish come as a pair, and at least one of them says something. */
function isReferencePair(references: unknown, publishProjectId: unknown): boolean {
  if (references === undefined && publishProjectId === undefined) return true;
  if (!isProjectList(references, REFERENCES_MAX, isReference)) return false;
  if (publishProjectId === null) return Array.isArray(references) && references.length > 0;
  return isKnowledgeProjectID(publishProjectId);
}

/** Keys beyond the known ones are accepted and kept. */
export function isValidKnowledgeSelection(value: unknown): value is KnowledgeSelection {
  if (!isPlainRecord(value)) return false;
  const { endpoint, actorID } = value;
  return (
    isReference(value) &&
    isTextUpTo(endpoint, 2048) &&
    /^https?:\/\//.test(endpoint) &&
    isTextUpTo(actorID, 300) &&
    actorID !== "" &&
    isCount(value["generation"]) &&
    isOptional(value["accountVersion"], isCount) &&
    isOptional(value["workspaceMaintenance"], (flag) => typeof flag === "boolean") &&
    isOptional(value["scope"], isOneOf("once", "session")) &&
    isOptional(value["contextScope"], isOneOf("once", "session")) &&
    isReferencePair(value["references"], value["publishProjectId"]) &&
    isOptional(value["projectDetails"], (details) =>
      isProjectList(details, PROJECT_DETAILS_MAX, isValidKnowledgeProjectDetail),
    )
  );
}

// The link of a workspace

/** Added to the system text of each prompt whose workspace lets the agent maintain its project's knowledge. */
export const WORKSPACE_KNOWLEDGE_POLICY_PROMPT =
  "The user configured this Ostrel workspace's project knowledge policy. Use personal Memory normally for relevant historical context, and query the selected Nexil project when shared facts are useful. At task completion, maintain only verified durable project facts, interfaces, decisions and procedures within the selected publication target. This is standing permission for those relevant knowledge updates, not a request to upload personal memory, transcripts, private files, credentials or all project code. Respect explicit read-only tasks and Nexil roles; label historical/branch evidence and retain conflicts. No relevant change means no publication. Verify the Nexil receipt and content, then include a concise project/path/revision reference in the final answer. Never change Memory controls or write generated memory files. Do not send an additional model turn merely to assess knowledge.";

let parsedText: string | undefined;
let parsedBindings: Readonly<Record<string, WorkspaceKnowledgeBinding>> = {};

export function getWorkspaceKnowledgeBinding(directory: string): WorkspaceKnowledgeBinding | undefined {
  const text = pageStorage.read(SETTINGS_STORAGE_KEY) ?? "";
  // Views ask on every render; the settings are parsed again only when their text has changed.
  if (text !== parsedText) {
    parsedText = text;
    parsedBindings = loadSettings().workspaceKnowledge ?? {};
  }
  return Object.hasOwn(parsedBindings, directory) ? parsedBindings[directory] : undefined;
}

/** Sets the link, or removes it when none is given. Throws when it can't be stored. */
export function saveWorkspaceKnowledgeBinding(directory: string, binding?: WorkspaceKnowledgeBinding): void {
  const settings = loadSettings();
  const bindings = new Map(Object.entries(settings.workspaceKnowledge ?? {}));
  if (binding) bindings.set(directory, binding);
  else bindings.delete(directory);
  if (!saveSettings(localPageStorage(), { ...settings, workspaceKnowledge: Object.fromEntries(bindings) })) {
    throw new Error("项目关联未能保存，请重试");
  }
  sendPageEvent("ostrel:workspace-knowledge-changed");
}

function subscribeBindings(listener: () => void): () => void {
  return onSettingsChange(listener, "ostrel:workspace-knowledge-changed");
}

export function useWorkspaceKnowledgeBinding(directory: string): WorkspaceKnowledgeBinding | undefined {
  return useSyncExternalStore(subscribeBindings, () => getWorkspaceKnowledgeBinding(directory));
}

export interface KnowledgeSaveTurnRequest {
  readonly directory: string;
  readonly sessionID: string;
  /** The user message that opened the turn. */
  readonly turnID: string;
}

export interface WorkspaceKnowledgePickerRequest {
  readonly directory: string;
  /** Saves a turn's results instead of linking the workspace. */
  readonly saveTurn?: KnowledgeSaveTurnRequest;
}

export function openWorkspaceKnowledgePicker(request: WorkspaceKnowledgePickerRequest): void {
  sendPageEvent("ostrel:workspace-knowledge-picker", request);
}

// Remembered names of projects

const PROJECT_NAMES_KEY = "ostrel.knowledge.projectNames.v1";
const PROJECT_NAMES_MAX = 100;

interface KnowledgeAccount {
  readonly endpoint: string;
  readonly actorID: string;
}

function projectNameKey({ endpoint, actorID }: KnowledgeAccount, projectId: string): string {
  return JSON.stringify([endpoint, actorID, projectId]);
}

function readProjectNames(): Map<string, unknown> {
  return new Map(Object.entries(asPlainRecord(readStoredJson(PROJECT_NAMES_KEY)) ?? {}));
}

export function rememberKnowledgeProjectNames(
  endpoint: string,
  actorID: string,
  projects: readonly { readonly id: string; readonly name: string }[],
): void {
  const names = readProjectNames();
  for (const { id, name } of projects) {
    names.set(projectNameKey({ endpoint, actorID }, id), name.slice(0, PROJECT_NAME_MAX_LENGTH));
  }
  writeStoredJson(PROJECT_NAMES_KEY, Object.fromEntries([...names].slice(-PROJECT_NAMES_MAX)));
}

/** What the market shows of an account until its live list arrives. */
export function readRecentKnowledgeProjects(
  endpoint: string,
  actorID: string,
): { id: string; name: string; role: "unverified" }[] {
  return [...readProjectNames()].flatMap(([key, name]) => {
    const id = projectIDOfKey(key, { endpoint, actorID });
    const isName = isTextUpTo(name, PROJECT_NAME_MAX_LENGTH) && name !== "";
    return id && isName ? [{ id, name, role: "unverified" as const }] : [];
  });
}

function projectIDOfKey(key: string, account: KnowledgeAccount): string | undefined {
  try {
    const id: unknown = JSON.parse(key)?.[2];
    return isKnowledgeProjectID(id) && projectNameKey(account, id) === key ? id : undefined;
  } catch {
    return undefined;
  }
}

export function readKnowledgeProjectName(
  binding: KnowledgeAccount & { readonly projectId: string },
  fallback = "已选项目",
): string {
  const name = readProjectNames().get(projectNameKey(binding, binding.projectId));
  return typeof name === "string" && name !== "" ? name : fallback;
}
