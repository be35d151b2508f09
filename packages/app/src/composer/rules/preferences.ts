import { isPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { loadSettings, type SettingsDocument, saveSettings } from "../../state/settings";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { storedSessionKey } from "../../util/ids";
import { sendPageEvent } from "../../util/pageEvents";
import { isPermissionLevel, type PermissionLevel } from "../../util/settingsCore";
import { localPageStorage, pageStorage } from "../../util/storage";

/**
 * What the user chose for a conversation: model, effort, intent, agent and permission level. The model chosen last, in
 * whatever conversation, is the one that new conversations begin with.
 */

const EXECUTION_INTENTS = ["build", "plan", "spec"] as const;
export type ExecutionIntent = (typeof EXECUTION_INTENTS)[number];

export interface ComposerPrefs {
  /** "provider/model" */
  readonly model?: string | undefined;
  /** The effort level's name at the provider. */
  readonly variant?: string | undefined;
  readonly executionIntent?: ExecutionIntent | undefined;
  /** Present but empty: a stored agent is to be removed. */
  readonly agent?: string | undefined;
  readonly planAutoApproval?: boolean | undefined;
  readonly workflowPermission?: PermissionLevel | undefined;
}

const GLOBAL_KEY = "ostrel.prefs.global";

/** The empty id means the composer of a new conversation. */
export function composerPrefsKey(sessionID: string): string {
  return sessionID === "" ? GLOBAL_KEY : `ostrel.prefs.${sessionID}`;
}

function isIntent(value: unknown): value is ExecutionIntent {
  return EXECUTION_INTENTS.some((intent) => intent === value);
}

function trimmed(value: string | undefined): string | undefined {
  return value?.trim() || undefined;
}

/** The stored record without anything invalid; empty when there is none. */
export function parseComposerPrefs(key: string): ComposerPrefs {
  const stored = readStoredJson(key);
  if (!isPlainRecord(stored)) return {};
  const { model, executionIntent, agent, variant, planAutoApproval, workflowPermission } = stored;
  return {
    ...(typeof model === "string" && { model }),
    ...(isIntent(executionIntent) && { executionIntent }),
    ...(typeof agent === "string" && { agent }),
    ...(typeof variant === "string" && { variant }),
    ...(planAutoApproval === true && { planAutoApproval }),
    ...(isPermissionLevel(workflowPermission) && { workflowPermission }),
  };
}

function executionIntentOf(prefs: ComposerPrefs): ExecutionIntent {
  if (prefs.executionIntent) return prefs.executionIntent;
  const agent = prefs.agent?.trim();
  return agent === "plan" || agent === "spec" ? agent : "build";
}

/** An agent that isn't just another word for an intent. */
export function customAgentOf(agent: string | undefined): string | undefined {
  const name = trimmed(agent);
  return isIntent(name) ? undefined : name;
}

interface DefaultModel {
  readonly model?: string;
  readonly variant?: string;
}

/** Model and effort from one source: the settings, else the record of new conversations. */
function readGlobalDefaultModel(): DefaultModel {
  const { composerModel, composerVariant } = loadSettings();
  const own = trimmed(composerModel);
  const stored = own ? { model: own, variant: composerVariant } : parseComposerPrefs(GLOBAL_KEY);
  const model = trimmed(stored.model);
  const variant = trimmed(stored.variant);
  return model ? { model, ...(variant && { variant }) } : {};
}

export function readComposerPrefs(sessionID: string): ComposerPrefs {
  const stored = parseComposerPrefs(composerPrefsKey(sessionID));
  const fallback = readGlobalDefaultModel();
  // An effort level belongs to its model: one is never combined with the other's default.
  const own = sessionID === "" ? undefined : trimmed(stored.model);
  const model = own ?? fallback.model;
  const variant = own ? trimmed(stored.variant) : fallback.variant;
  const executionIntent = executionIntentOf(stored);
  const agent = executionIntent === "spec" ? undefined : customAgentOf(stored.agent);
  return {
    ...(model && { model }),
    ...(variant && { variant }),
    executionIntent,
    ...(agent && { agent }),
    ...(stored.planAutoApproval && { planAutoApproval: true }),
    ...(stored.workflowPermission && { workflowPermission: stored.workflowPermission }),
  };
}

function saveDefaultInSettings(model: string | undefined, variant: string | undefined): void {
  const settings: SettingsDocument = { ...loadSettings(), composerModel: model, composerVariant: variant };
  saveSettings(localPageStorage(), settings);
}

function writeGlobalDefaultModel(model: string, variant?: string): void {
  saveDefaultInSettings(model, variant);
  writeStoredJson(GLOBAL_KEY, { ...parseComposerPrefs(GLOBAL_KEY), model, variant });
}

/** Sets the agent of a record that is about to be stored. Preferences that don't mention one leave it as it is. */
function applyAgentPreference(stored: ComposerPrefs, prefs: ComposerPrefs): ComposerPrefs {
  if (prefs.executionIntent === "spec") return { ...stored, agent: "spec" };
  return Object.hasOwn(prefs, "agent") ? { ...stored, agent: customAgentOf(prefs.agent) } : stored;
}

export function writeComposerPrefs(sessionID: string, prefs: ComposerPrefs): void {
  const key = composerPrefsKey(sessionID);
  const model = trimmed(prefs.model);
  const variant = trimmed(prefs.variant);
  const { executionIntent, planAutoApproval, workflowPermission } = prefs;
  if (sessionID === "") saveDefaultInSettings(model, variant);
  writeStoredJson(key, {
    ...applyAgentPreference(parseComposerPrefs(key), prefs),
    model,
    variant,
    executionIntent: executionIntent === "build" ? undefined : executionIntent,
    planAutoApproval: planAutoApproval === true ? true : undefined,
    workflowPermission,
  });
  if (sessionID !== "" && model) writeGlobalDefaultModel(model, variant);
}

/** Tells the views of a conversation that its preferences have been written. */
export function announceComposerPrefs(sessionID: string): void {
  sendPageEvent("ostrel:prefs-changed", { sessionID });
}

/** New conversations begin with this one's model, if there has never been a choice. */
export function seedGlobalDefaultModel(sessionID: string, prefs: ComposerPrefs): void {
  const model = trimmed(prefs.model);
  if (sessionID === "" || !model || readGlobalDefaultModel().model) return;
  writeGlobalDefaultModel(model, trimmed(prefs.variant));
}

export function readCustomAgentPref(sessionID: string): string {
  return customAgentOf(parseComposerPrefs(composerPrefsKey(sessionID)).agent) ?? "";
}

const PREFS_FIELDS = [
  "model",
  "executionIntent",
  "agent",
  "variant",
  "planAutoApproval",
  "workflowPermission",
] as const satisfies readonly (keyof ComposerPrefs)[];

export function isSameComposerPrefs(a: ComposerPrefs, b: ComposerPrefs): boolean {
  return PREFS_FIELDS.every((field) => Object.hasOwn(a, field) === Object.hasOwn(b, field) && a[field] === b[field]);
}

// Intents

export function intentForCommand(name: string): ExecutionIntent | undefined {
  if (name === "spec") return "spec";
  return name === "unspec" ? "build" : undefined;
}

/** The current entry of the run-mode menu. */
export function runModeEntry(intent: ExecutionIntent | undefined, level: PermissionLevel): PermissionLevel | "plan" {
  return intent === "plan" ? "plan" : level;
}

export function withBuildIntent(prefs: ComposerPrefs): ComposerPrefs {
  return { ...prefs, executionIntent: "build", agent: "" };
}

/** A plan was approved to be carried out at this level. The conversation keeps it, whatever the default is. */
export function resetToBuildIntent(
  prefs: ComposerPrefs,
  level: PermissionLevel,
): { readonly permission: PermissionLevel; readonly prefs: ComposerPrefs } {
  return { permission: level, prefs: { ...withBuildIntent(prefs), workflowPermission: level } };
}

export function withSpecIntent(prefs: ComposerPrefs): ComposerPrefs {
  return { ...prefs, executionIntent: "spec", agent: "spec" };
}

export const COMPOSER_DRAFT_PREFIX = "ostrel.composerDraft.v1.";
export const UNSENT_PROMPTS_PREFIX = "ostrel.unsentPrompts.v1.";

export function composerDraftKey(directory: string, sessionID: string): string {
  return COMPOSER_DRAFT_PREFIX + encodeURIComponent(storedSessionKey(directory, sessionID));
}

/** Holds the changed text of a message, like a draft, until it is sent or given up. */
export function changedMessageKey(message: {
  readonly directory: string;
  readonly sessionID: string;
  readonly messageID: string;
}): string {
  return `${composerDraftKey(message.directory, message.sessionID)}.${message.messageID}`;
}

/** A draft's goal mode: the next send sets a goal. */
export function readGoalDraftFlag(directory: string, sessionID: string): boolean {
  return stringOrEmpty(pageStorage.read(`${composerDraftKey(directory, sessionID)}.goal`)) === "true";
}

export function writeGoalDraftFlag(directory: string, sessionID: string, enabled: boolean): void {
  const key = `${composerDraftKey(directory, sessionID)}.goal`;
  if (enabled) pageStorage.write(key, "true");
  else pageStorage.remove(key);
  sendPageEvent("ostrel:goal-draft-changed", { directory, sessionID, enabled });
}
