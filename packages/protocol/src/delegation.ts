/**
 * Which model and which reasoning effort delegated work uses: the user's preferences, and what the engine records for
 * each piece of work. Neither document may hold keys that aren't named here.
 */
import { hasExactKeys, isPlainRecord, RESERVED_OBJECT_KEYS } from "./records";
import { utf8Length } from "./wire";

export interface DelegationModel {
  providerID: string;
  modelID: string;
}

export type ModelChoice = { mode: "legacy" | "parent" } | { mode: "fixed"; model: DelegationModel };
export type ReasoningChoice = { mode: "legacy" | "parent" } | { mode: "fixed"; variant: string };

export interface DelegationPreference {
  model?: ModelChoice;
  reasoning?: ReasoningChoice;
}

export const WORKFLOW_PROFILES = ["research", "build", "verify"] as const;
export type WorkflowProfile = (typeof WORKFLOW_PROFILES)[number];

export interface DelegationPreferences {
  version: 1;
  task?: { defaults?: DelegationPreference; agents?: Record<string, DelegationPreference> };
  workflow?: { defaults?: DelegationPreference; profiles?: Partial<Record<WorkflowProfile, DelegationPreference>> };
}

export type DelegationTarget = { kind: "task"; agent: string } | { kind: "workflow"; profile: WorkflowProfile };
/** Where a choice came from: the agent's or profile's own row, the group's defaults, or nowhere. */
export type DelegationSource = "row" | "group" | "legacy";

export interface DelegationSelection {
  model: ModelChoice;
  reasoning: ReasoningChoice;
  source: { model: DelegationSource; reasoning: DelegationSource };
}

/** The model of the session that delegates. */
export interface DelegationParent {
  model: DelegationModel;
  variant?: string;
}

export interface DelegationMetadata {
  version: 1;
  requested: {
    target: DelegationTarget;
    selection: DelegationSelection;
    parent: DelegationParent;
    model: DelegationModel;
    variant?: string;
    reasoningSource: "legacy" | "parent" | "fixed" | "parent-unspecified";
  };
  effective: {
    model: DelegationModel;
    variant?: string;
    status: "resolved" | "request-validated";
    fallbackReason?: string;
  };
}

const PREFERENCES_MAX_BYTES = 65_536;
const MAX_AGENTS = 128;
const NAME_MAX_LENGTH = 256;
const FALLBACK_REASON_MAX_LENGTH = 512;

export function isValidDelegationPreferences(value: unknown): value is DelegationPreferences {
  return checked(() => matchesDelegationPreferencesV1(value));
}

export function isValidDelegationMetadata(value: unknown): value is DelegationMetadata {
  return checked(() => matchesDelegationMetadataV1(value));
}

export function cloneDelegationPreferences(value: unknown): DelegationPreferences {
  if (!isValidDelegationPreferences(value)) throw new Error("Invalid delegation preferences v1");
  return JSON.parse(JSON.stringify(value));
}

export function cloneDelegationMetadata(value: unknown): DelegationMetadata {
  if (!isValidDelegationMetadata(value)) throw new Error("Invalid delegation metadata v1");
  return JSON.parse(JSON.stringify(value));
}

/** Model and effort of one target; each comes from its row, else from the group's defaults. */
export function resolveDelegationSelection(
  preferences: DelegationPreferences | undefined,
  target: DelegationTarget,
): DelegationSelection {
  const { defaults, row } = groupOf(preferences, target);
  return {
    model: row?.model ?? defaults?.model ?? { mode: "legacy" },
    reasoning: row?.reasoning ?? defaults?.reasoning ?? { mode: "legacy" },
    source: {
      model: sourceOf(row?.model, defaults?.model),
      reasoning: sourceOf(row?.reasoning, defaults?.reasoning),
    },
  };
}

/** Whether the preferences change anything: for one target, or without a target for any work at all. */
export function hasDelegationOverrides(
  preferences: DelegationPreferences | undefined,
  target?: DelegationTarget,
  parent?: { model?: DelegationModel; variant?: string | undefined },
): boolean {
  if (!preferences) return false;
  const overrides = (selection: DelegationPreference | undefined) => {
    if (selection?.model && selection.model.mode !== "legacy") return true;
    if (selection?.reasoning?.mode === "fixed") return true;
    // Taking over the parent's effort changes nothing if the parent has none.
    return selection?.reasoning?.mode === "parent" && (!parent || Boolean(parent.variant));
  };
  if (target) return overrides(resolveDelegationSelection(preferences, target));
  const targets: DelegationTarget[] = [
    ...Object.keys(preferences.task?.agents ?? {}).map((agent) => ({ kind: "task" as const, agent })),
    ...WORKFLOW_PROFILES.map((profile) => ({ kind: "workflow" as const, profile })),
  ];
  return (
    overrides(preferences.task?.defaults) ||
    targets.some((each) => overrides(resolveDelegationSelection(preferences, each)))
  );
}

function groupOf(preferences: DelegationPreferences | undefined, target: DelegationTarget) {
  if (target.kind === "workflow") {
    const group = preferences?.workflow;
    return { defaults: group?.defaults, row: group?.profiles?.[target.profile] };
  }
  const { defaults, agents } = preferences?.task ?? {};
  return { defaults, row: agents && Object.hasOwn(agents, target.agent) ? agents[target.agent] : undefined };
}

function sourceOf(row: object | undefined, group: object | undefined): DelegationSource {
  if (row) return "row";
  return group ? "group" : "legacy";
}

/** A value that can't even be read or written as JSON is invalid, not an error. */
function checked(matches: () => boolean): boolean {
  try {
    return matches();
  } catch {
    return false;
  }
}

export function matchesDelegationPreferencesV1(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["version"], ["task", "workflow"]) &&
    value["version"] === 1 &&
    optional(value["task"], isTaskSection) &&
    optional(value["workflow"], isWorkflowSection) &&
    utf8Length(JSON.stringify(value)) <= PREFERENCES_MAX_BYTES
  );
}

function isTaskSection(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, [], ["defaults", "agents"]) &&
    optional(value["defaults"], isPreference) &&
    optional(
      value["agents"],
      (agents) =>
        isPlainRecord(agents) &&
        Object.keys(agents).length <= MAX_AGENTS &&
        Object.entries(agents).every(([name, preference]) => isSafeKey(name) && isPreference(preference)),
    )
  );
}

function isWorkflowSection(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, [], ["defaults", "profiles"]) &&
    optional(value["defaults"], isPreference) &&
    optional(
      value["profiles"],
      (profiles) =>
        isPlainRecord(profiles) &&
        hasExactKeys(profiles, [], WORKFLOW_PROFILES) &&
        Object.values(profiles).every(isPreference),
    )
  );
}

function isPreference(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, [], ["model", "reasoning"]) &&
    optional(value["model"], isModelChoice) &&
    optional(value["reasoning"], isReasoningChoice)
  );
}

const isModelChoice = (value: unknown) => isChoice(value, "model", isModel);
const isReasoningChoice = (value: unknown) => isChoice(value, "variant", isSafeKey);

function isChoice(value: unknown, key: string, matches: (value: unknown) => boolean): boolean {
  if (!isPlainRecord(value)) return false;
  if (value["mode"] === "fixed") return hasExactKeys(value, ["mode", key]) && matches(value[key]);
  return (value["mode"] === "legacy" || value["mode"] === "parent") && hasExactKeys(value, ["mode"]);
}

function isModel(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["providerID", "modelID"]) &&
    isSafeName(value["providerID"]) &&
    isSafeName(value["modelID"])
  );
}

export function matchesDelegationMetadataV1(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["version", "requested", "effective"]) &&
    value["version"] === 1 &&
    isRequested(value["requested"]) &&
    isEffective(value["effective"])
  );
}

function isRequested(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["target", "selection", "parent", "model", "reasoningSource"], ["variant"]) &&
    isTarget(value["target"]) &&
    isSelection(value["selection"]) &&
    isParent(value["parent"]) &&
    isModel(value["model"]) &&
    optional(value["variant"], isSafeKey) &&
    isOneOf(value["reasoningSource"], ["legacy", "parent", "fixed", "parent-unspecified"])
  );
}

function isTarget(value: unknown): boolean {
  if (!isPlainRecord(value)) return false;
  if (value["kind"] === "task") return hasExactKeys(value, ["kind", "agent"]) && isSafeKey(value["agent"]);
  return (
    value["kind"] === "workflow" &&
    hasExactKeys(value, ["kind", "profile"]) &&
    isOneOf(value["profile"], WORKFLOW_PROFILES)
  );
}

function isSelection(value: unknown): boolean {
  if (!isPlainRecord(value) || !hasExactKeys(value, ["model", "reasoning", "source"])) return false;
  const source = value["source"];
  const isSource = (each: unknown) => isOneOf(each, ["row", "group", "legacy"]);
  return (
    isModelChoice(value["model"]) &&
    isReasoningChoice(value["reasoning"]) &&
    isPlainRecord(source) &&
    hasExactKeys(source, ["model", "reasoning"]) &&
    isSource(source["model"]) &&
    isSource(source["reasoning"])
  );
}

function isParent(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["model"], ["variant"]) &&
    isModel(value["model"]) &&
    optional(value["variant"], isSafeKey)
  );
}

function isEffective(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, ["model", "status"], ["variant", "fallbackReason"]) &&
    isModel(value["model"]) &&
    optional(value["variant"], isSafeKey) &&
    isOneOf(value["status"], ["resolved", "request-validated"]) &&
    optional(
      value["fallbackReason"],
      (reason) => typeof reason === "string" && reason.length >= 1 && reason.length <= FALLBACK_REASON_MAX_LENGTH,
    )
  );
}

function isSafeName(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length >= 1 &&
    value.length <= NAME_MAX_LENGTH &&
    value === value.trim() &&
    !/[\u0000-\u001f\u007f]/.test(value)
  );
}

function isSafeKey(value: unknown): boolean {
  return isSafeName(value) && !RESERVED_OBJECT_KEYS.has(value);
}

function optional(value: unknown, matches: (value: unknown) => boolean): boolean {
  return value === undefined || matches(value);
}

function isOneOf(value: unknown, allowed: readonly string[]): boolean {
  return typeof value === "string" && allowed.includes(value);
}
