/**
 * Which model and which reasoning effort delegated work uses: the user's preferences, and what the engine records for
 * each piece of work. Neither document may hold keys that aren't named here.
 */
import { type Check, hasOnlyFields, oneOf, textOf } from "./checks";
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
    hasOnlyFields(value, { version: isVersion1 }, { task: isTaskSection, workflow: isWorkflowSection }) &&
    utf8Length(JSON.stringify(value)) <= PREFERENCES_MAX_BYTES
  );
}

export function matchesDelegationMetadataV1(value: unknown): boolean {
  return hasOnlyFields(value, { version: isVersion1, requested: isRequested, effective: isEffective });
}

const isVersion1: Check = (value) => value === 1;

function isTaskSection(value: unknown): boolean {
  const isAgents: Check = (agents) =>
    isPlainRecord(agents) &&
    Object.keys(agents).length <= MAX_AGENTS &&
    Object.entries(agents).every(([name, preference]) => isSafeKey(name) && isPreference(preference));
  return hasOnlyFields(value, {}, { defaults: isPreference, agents: isAgents });
}

function isWorkflowSection(value: unknown): boolean {
  const isProfiles: Check = (profiles) =>
    isPlainRecord(profiles) &&
    hasExactKeys(profiles, [], WORKFLOW_PROFILES) &&
    Object.values(profiles).every(isPreference);
  return hasOnlyFields(value, {}, { defaults: isPreference, profiles: isProfiles });
}

function isPreference(value: unknown): boolean {
  return hasOnlyFields(value, {}, { model: isModelChoice, reasoning: isReasoningChoice });
}

const isModelChoice = choiceOf("model", isModel);
const isReasoningChoice = choiceOf("variant", isSafeKey);

function choiceOf(key: string, check: Check): Check {
  return (value) =>
    hasOnlyFields(value, { mode: oneOf(["legacy", "parent"]) }) ||
    hasOnlyFields(value, { mode: oneOf(["fixed"]), [key]: check });
}

function isModel(value: unknown): boolean {
  return hasOnlyFields(value, { providerID: isSafeName, modelID: isSafeName });
}

function isRequested(value: unknown): boolean {
  return hasOnlyFields(
    value,
    {
      target: isTarget,
      selection: isSelection,
      parent: (parent) => hasOnlyFields(parent, { model: isModel }, { variant: isSafeKey }),
      model: isModel,
      reasoningSource: oneOf(["legacy", "parent", "fixed", "parent-unspecified"]),
    },
    { variant: isSafeKey },
  );
}

function isTarget(value: unknown): boolean {
  return (
    hasOnlyFields(value, { kind: oneOf(["task"]), agent: isSafeKey }) ||
    hasOnlyFields(value, { kind: oneOf(["workflow"]), profile: oneOf(WORKFLOW_PROFILES) })
  );
}

function isSelection(value: unknown): boolean {
  const isSource = oneOf(["row", "group", "legacy"]);
  return hasOnlyFields(value, {
    model: isModelChoice,
    reasoning: isReasoningChoice,
    source: (source) => hasOnlyFields(source, { model: isSource, reasoning: isSource }),
  });
}

function isEffective(value: unknown): boolean {
  return hasOnlyFields(
    value,
    { model: isModel, status: oneOf(["resolved", "request-validated"]) },
    { variant: isSafeKey, fallbackReason: textOf(1, FALLBACK_REASON_MAX_LENGTH) },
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
