import type {
  DelegationModel,
  DelegationPreference,
  DelegationPreferences,
  DelegationSelection,
  DelegationTarget,
} from "@ostrel/protocol/delegation";
import { resolveDelegationSelection, WORKFLOW_PROFILES } from "@ostrel/protocol/delegation";
import type { Agent, ProviderInventory } from "@ostrel/protocol/engine";
import { delegationAgentNames, formatModelRef, type ModelCapabilities } from "../../composer/rules/models";
import type { MessageKey } from "../../i18n/catalogue";

/** A row of the editor: one agent, one phase of a workflow, or what holds for a whole group. */
export type DelegationRowTarget = DelegationTarget | { readonly kind: "task" | "workflow"; readonly defaults: true };

const isDefaults = (target: DelegationRowTarget): target is Exclude<DelegationRowTarget, DelegationTarget> =>
  "defaults" in target;

export function delegationRows(agents: readonly Agent[]): readonly DelegationRowTarget[] {
  return [
    { kind: "task", defaults: true },
    ...delegationAgentNames(agents).map((agent) => ({ kind: "task" as const, agent })),
    { kind: "workflow", defaults: true },
    ...WORKFLOW_PROFILES.map((profile) => ({ kind: "workflow" as const, profile })),
  ];
}

/** Nothing for a group's defaults, which have no name of their own. */
export function rowName(target: DelegationRowTarget): string | undefined {
  if (isDefaults(target)) return undefined;
  return target.kind === "task" ? target.agent : target.profile;
}

export function readRow({ task, workflow }: DelegationPreferences, target: DelegationRowTarget): DelegationPreference {
  if (isDefaults(target)) return (target.kind === "task" ? task : workflow)?.defaults ?? {};
  return (target.kind === "task" ? task?.agents?.[target.agent] : workflow?.profiles?.[target.profile]) ?? {};
}

export function writeRow(
  draft: DelegationPreferences,
  target: DelegationRowTarget,
  row: DelegationPreference,
): DelegationPreferences {
  const { task, workflow } = draft;
  if (isDefaults(target)) {
    return target.kind === "task"
      ? { ...draft, task: { ...task, defaults: row } }
      : { ...draft, workflow: { ...workflow, defaults: row } };
  }
  return target.kind === "task"
    ? { ...draft, task: { ...task, agents: { ...task?.agents, [target.agent]: row } } }
    : { ...draft, workflow: { ...workflow, profiles: { ...workflow?.profiles, [target.profile]: row } } };
}

/** The model and effort that a row results in, and where each of them comes from. */
export function selectionOf(draft: DelegationPreferences, target: DelegationRowTarget): DelegationSelection {
  if (!isDefaults(target)) return resolveDelegationSelection(draft, target);
  const { model, reasoning } = readRow(draft, target);
  return {
    model: model ?? { mode: "legacy" },
    reasoning: reasoning ?? { mode: "legacy" },
    source: { model: model ? "group" : "legacy", reasoning: reasoning ? "group" : "legacy" },
  };
}

/** The model that a row would use now, as far as that is known before anything is sent. */
export function targetModelOf(
  target: DelegationRowTarget,
  { model }: DelegationSelection,
  parent: DelegationModel | undefined,
  agents: readonly Agent[],
): DelegationModel | undefined {
  if (model.mode === "fixed") return model.model;
  if (model.mode === "parent" || target.kind === "workflow") return parent;
  if (isDefaults(target)) return undefined;
  const own = agents.find(({ name }) => name === target.agent)?.model;
  return own ?? (target.agent === "explore" ? undefined : parent);
}

/** What the catalogue of models says of a row's reasoning effort. */
export function reasoningHint({ reasoning }: DelegationSelection, { status, variants }: ModelCapabilities): MessageKey {
  if (reasoning.mode === "parent") return "delegation.parentHint";
  if (reasoning.mode !== "fixed") return "delegation.defaultReasoning";
  if (variants.includes(reasoning.variant)) return "delegation.advertised";
  return status === "available" || status === "incapable" ? "delegation.unsupportedVariant" : "delegation.pending";
}

/** Where the engine's models stand; nothing when there is something to choose from. */
export function catalogueNotice(providers: ProviderInventory | undefined): MessageKey | undefined {
  if (!providers) return "delegation.catalogMissing";
  return providers.connected.length === 0 ? "delegation.login" : undefined;
}

export const modelText = (model: DelegationModel | undefined) =>
  model?.providerID && model.modelID ? formatModelRef(model) : undefined;
