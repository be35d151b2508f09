/**
 * Which model and which reasoning effort delegated work uses: the user's preferences, and what the engine records for
 * each piece of work. Neither document may hold keys that aren't named here.
 */
import { anyOf, type Checked, exactRecordOf, mapOf, oneOf, textOf } from "./checks";
import { hasExactKeys, isPlainRecord, RESERVED_OBJECT_KEYS } from "./records";
import { utf8Length } from "./wire";

const PREFERENCES_MAX_BYTES = 65_536;
const MAX_AGENTS = 128;
const NAME_MAX_LENGTH = 256;
const FALLBACK_REASON_MAX_LENGTH = 512;

export const WORKFLOW_PROFILES = ["research", "build", "verify"] as const;
export type WorkflowProfile = (typeof WORKFLOW_PROFILES)[number];

export interface DelegationModel extends Checked<typeof isModel> {}
const isModel = exactRecordOf({ providerID: isSafeName, modelID: isSafeName });

export type ModelChoice = Checked<typeof isModelChoice>;
const isModelChoice = anyOf(
  exactRecordOf({ mode: oneOf(["legacy", "parent"]) }),
  exactRecordOf({ mode: oneOf(["fixed"]), model: isModel }),
);

export type ReasoningChoice = Checked<typeof isReasoningChoice>;
const isReasoningChoice = anyOf(
  exactRecordOf({ mode: oneOf(["legacy", "parent"]) }),
  exactRecordOf({ mode: oneOf(["fixed"]), variant: isSafeKey }),
);

export interface DelegationPreference extends Checked<typeof isPreference> {}
const isPreference = exactRecordOf({}, { model: isModelChoice, reasoning: isReasoningChoice });

export interface DelegationPreferences extends Checked<typeof isPreferences> {}
const isPreferences = exactRecordOf(
  { version: oneOf([1]) },
  {
    task: exactRecordOf(
      {},
      { defaults: isPreference, agents: mapOf<DelegationPreference>(isSafeKey, isPreference, MAX_AGENTS) },
    ),
    workflow: exactRecordOf({}, { defaults: isPreference, profiles: isProfiles }),
  },
);

function isProfiles(value: unknown): value is { readonly [key in WorkflowProfile]?: DelegationPreference } {
  return isPlainRecord(value) && hasExactKeys(value, [], WORKFLOW_PROFILES) && Object.values(value).every(isPreference);
}

export type DelegationTarget = Checked<typeof isTarget>;
const isTarget = anyOf(
  exactRecordOf({ kind: oneOf(["task"]), agent: isSafeKey }),
  exactRecordOf({ kind: oneOf(["workflow"]), profile: oneOf(WORKFLOW_PROFILES) }),
);

/** Where a choice came from: the agent's or profile's own row, the group's defaults, or nowhere. */
export type DelegationSource = Checked<typeof isSource>;
const isSource = oneOf(["row", "group", "legacy"]);

export interface DelegationSelection extends Checked<typeof isSelection> {}
const isSelection = exactRecordOf({
  model: isModelChoice,
  reasoning: isReasoningChoice,
  source: exactRecordOf({ model: isSource, reasoning: isSource }),
});

/** The model of the session that delegates. */
export interface DelegationParent extends Checked<typeof isParent> {}
const isParent = exactRecordOf({ model: isModel }, { variant: isSafeKey });

export interface DelegationMetadata extends Checked<typeof isMetadata> {}
const isMetadata = exactRecordOf({
  version: oneOf([1]),
  requested: exactRecordOf(
    {
      target: isTarget,
      selection: isSelection,
      parent: isParent,
      model: isModel,
      reasoningSource: oneOf(["legacy", "parent", "fixed", "parent-unspecified"]),
    },
    { variant: isSafeKey },
  ),
  effective: exactRecordOf(
    { model: isModel, status: oneOf(["resolved", "request-validated"]) },
    { variant: isSafeKey, fallbackReason: textOf(1, FALLBACK_REASON_MAX_LENGTH) },
  ),
});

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
  return isPreferences(value) && utf8Length(JSON.stringify(value)) <= PREFERENCES_MAX_BYTES;
}

export function matchesDelegationMetadataV1(value: unknown): boolean {
  return isMetadata(value);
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

function isSafeKey(value: unknown): value is string {
  return isSafeName(value) && !RESERVED_OBJECT_KEYS.has(value);
}
