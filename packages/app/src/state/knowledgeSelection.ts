import { hasExactKeys, isCount, isPlainRecord } from "@ostrel/protocol/records";
import { isKnowledgeProjectID, isTextUpTo } from "./knowledgeBindings";

/** The project knowledge that one prompt is to be answered with. */

export const PROJECT_NAME_MAX_LENGTH = 300;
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
