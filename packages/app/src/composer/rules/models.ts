import {
  cloneDelegationPreferences,
  type DelegationMetadata,
  type DelegationPreferences,
  type DelegationSource,
  hasDelegationOverrides,
  isValidDelegationMetadata,
} from "@ostrel/protocol/delegation";
import type {
  Agent,
  ModelInfo,
  ModelRef,
  PromptRequest,
  ProviderInfo,
  ProviderInventory,
} from "@ostrel/protocol/engine";
import { asPlainRecord, RESERVED_OBJECT_KEYS } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import { modelAllowsText, selectableProviders } from "../../runtime/account/modelOptions";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { loadSettings } from "../../state/settings";
import type { ComposerPrefs } from "./preferences";

/**
 * A remembered model may be gone: its provider signed out, or a company's provider took over. These rules find what is
 * sent instead. Where the user has set up subagents for one model, nothing is replaced silently.
 */

// References

/** "provider/model"; the model's own name may contain further slashes. */
export function parseModelRef(text: string | undefined): ModelRef | undefined {
  const [, provider = "", model = ""] = /^([^/]+)\/(.+)$/s.exec(text?.trim() ?? "") ?? [];
  const providerID = provider.trim();
  const modelID = model.trim();
  return providerID && modelID ? { providerID, modelID } : undefined;
}

export function formatModelRef({ providerID, modelID }: ModelRef): string {
  return `${providerID}/${modelID}`;
}

function isSameModel(a: ModelRef | undefined, b: ModelRef | undefined): boolean {
  return a?.providerID === b?.providerID && a?.modelID === b?.modelID;
}

// What can be used

function findUsableModel(provider: ProviderInfo | undefined, modelID: string | undefined): ModelInfo | undefined {
  if (!provider || !modelID) return undefined;
  return Object.values(provider.models).find((model) => model.id === modelID && modelAllowsText(model));
}

/** The model itself when it can be used, else a provider's default: its own provider's first. */
export function resolveAvailableModel(modelRef: string | undefined, providers: ProviderInventory): string | undefined {
  const usable = selectableProviders(providers);
  const wanted = parseModelRef(modelRef);
  const own = usable.find((provider) => provider.id === wanted?.providerID);
  if (findUsableModel(own, wanted?.modelID)) return modelRef;
  const candidates = own ? [own, ...usable.filter((provider) => provider !== own)] : usable;
  const provider = candidates.find((each) => findUsableModel(each, providers.default?.[each.id]));
  const modelID = provider && providers.default[provider.id];
  return provider && modelID ? formatModelRef({ providerID: provider.id, modelID }) : undefined;
}

export function validVariantOf(
  modelRef: string | undefined,
  variant: string | undefined,
  providers: ProviderInventory | undefined,
): string | undefined {
  if (!variant || !providers) return variant;
  const wanted = parseModelRef(modelRef);
  if (!wanted || !providers.connected.includes(wanted.providerID)) return undefined;
  const provider = providers.all.find(({ id }) => id === wanted.providerID);
  const variants = findUsableModel(provider, wanted.modelID)?.variants;
  return variants && Object.hasOwn(variants, variant) ? variant : undefined;
}

/** The same request when nothing has to change; nothing when no model can be used. */
export function reconcileRequestModel(
  request: PromptRequest,
  providers?: ProviderInventory,
): PromptRequest | undefined {
  if (!providers) return request;
  const reference = request.model && formatModelRef(request.model);
  const resolved = resolveAvailableModel(reference, providers);
  const model = parseModelRef(resolved);
  if (!model) return undefined;
  const isKept = isSameModel(model, request.model);
  const variant = isKept ? validVariantOf(resolved, request.variant, providers) : undefined;
  if (isKept && variant === request.variant) return request;
  const { variant: _, ...rest } = request;
  return { ...rest, model, ...(variant !== undefined && { variant }) };
}

export function resolveSelectedModel(
  selected: ModelRef | undefined,
  providers?: ProviderInventory,
): ModelRef | undefined {
  if (!providers) return selected;
  return parseModelRef(resolveAvailableModel(selected && formatModelRef(selected), providers));
}

export function isTopEffortSelected(input: {
  readonly modelInventoryReady: boolean;
  readonly optionCount: number;
  readonly selectedIndex: number;
}): boolean {
  const { modelInventoryReady, optionCount, selectedIndex } = input;
  return modelInventoryReady && optionCount >= 2 && selectedIndex === optionCount - 1;
}

export interface ModelCapabilities {
  readonly status: "pending" | "unavailable" | "incapable" | "available";
  readonly variants: readonly string[];
}

/** Whether a model can do a subagent's work: read and write text, and call tools. */
export function modelCapabilityStatus(
  providers: ProviderInventory | undefined,
  model: ModelRef | undefined,
): ModelCapabilities {
  if (!providers || !model) return { status: "pending", variants: [] };
  const provider = providers.all.find(({ id }) => id === model.providerID);
  const record = Object.entries(provider?.models ?? {}).find(([key, each]) => (each.id || key) === model.modelID)?.[1];
  if (!record || !providers.connected.includes(model.providerID)) return { status: "unavailable", variants: [] };
  const { input, output, toolcall } = record.capabilities ?? {};
  const needs = [input?.text, output?.text, toolcall];
  const isReported = needs.every((need) => typeof need === "boolean");
  const status = needs.includes(false) ? "incapable" : isReported ? "available" : "pending";
  return { status, variants: Object.keys(record.variants ?? {}) };
}

// Subagents

const BUILT_IN_AGENTS = ["general", "explore", "code-reviewer", "memory_recall"];
const MAX_AGENT_NAME_CHARS = 256;

/** The agents that work can be handed to. */
export function delegationAgentNames(agents: readonly Agent[]): string[] {
  const offered = agents.filter(({ hidden, mode }) => !hidden && (mode === "subagent" || mode === "all"));
  const names = [...BUILT_IN_AGENTS, ...offered.map(({ name }) => name)];
  return [...new Set(names)].filter(
    (name) =>
      name !== "" &&
      name.length <= MAX_AGENT_NAME_CHARS &&
      name === name.trim() &&
      !/[\u0000-\u001f\u007f]/.test(name) &&
      !RESERVED_OBJECT_KEYS.has(name),
  );
}

/** The send would not do what the user has set up for subagents. */
export class DelegationCheckError extends Error {
  override readonly name = "DelegationCheckError";
}

interface ParentChoice {
  readonly model?: ModelRef | undefined;
  readonly variant?: string | undefined;
}

function overridesFor(preferences: DelegationPreferences, { model, variant }: ParentChoice): boolean {
  return hasDelegationOverrides(preferences, undefined, { ...(model && { model }), variant });
}

/**
 * The settings for subagents, to be sent with a request. Nothing when they change nothing for this parent's subagents.
 */
function delegationPreferencesForRequest(
  preferences: DelegationPreferences | undefined,
  parent: ParentChoice,
): DelegationPreferences | undefined {
  if (!preferences) return undefined;
  const copy = cloneDelegationPreferences(preferences);
  return overridesFor(copy, parent) ? copy : undefined;
}

/**
 * Model and effort that the composer shows and that a prompt goes with: the choice, or what stands in for it while it
 * can't be used. The choice itself stays as it was made, so it is back after the next sign-in.
 */
export function modelInUse(
  { model, variant }: ComposerPrefs,
  providers: ProviderInventory | undefined,
): Pick<PromptRequest, "model" | "variant" | "delegationPreferences"> {
  const chosen = parseModelRef(model);
  const effort = validVariantOf(model, variant, providers);
  const parent = { model: chosen, variant: effort };
  const delegationPreferences = delegationPreferencesForRequest(loadSettings().delegationPreferences, parent);
  // Where subagents are set up, a model that is gone stays on show: prompts are refused with the reason.
  const used = (delegationPreferences && chosen) ?? resolveSelectedModel(chosen, providers) ?? chosen;
  return {
    ...(used && { model: used }),
    ...(effort && isSameModel(used, chosen) && { variant: effort }),
    ...(delegationPreferences && { delegationPreferences }),
  };
}

export async function checkDelegationSupport(
  client: Pick<EngineClient, "delegationPreferencesSupported">,
  request: Pick<PromptRequest, "delegationPreferences" | "model" | "variant">,
): Promise<void> {
  if (!request.delegationPreferences) return;
  const preferences = cloneDelegationPreferences(request.delegationPreferences);
  const isNeeded = request.model ? overridesFor(preferences, request) : hasDelegationOverrides(preferences);
  if (!isNeeded) return;
  const isSupported = await client.delegationPreferencesSupported().catch(() => {
    throw new DelegationCheckError(translate("helpers.delegation.capabilityUnknown"));
  });
  if (!isSupported) throw new DelegationCheckError(translate("helpers.delegation.unsupported"));
}

export function assertParentModelUnchanged(request: PromptRequest, resolved: ParentChoice | undefined): void {
  if (!request.delegationPreferences) return;
  const isUnchanged = resolved && isSameModel(resolved.model, request.model) && resolved.variant === request.variant;
  if (!isUnchanged) throw new DelegationCheckError(translate("helpers.delegation.parentChanged"));
}

const SOURCE_KEYS = {
  row: "helpers.delegation.row",
  group: "helpers.delegation.group",
  legacy: "helpers.delegation.legacy",
} as const satisfies Record<DelegationSource, string>;

/** In words: what was asked for a delegated task, and what the engine made of it. */
export function describeDelegation(metadata: unknown, failed = false): string {
  if (!isValidDelegationMetadata(metadata)) return translate("helpers.delegation.unrecorded");
  const { requested, effective } = metadata;
  const variantText = (variant: string | undefined) => variant ?? translate("helpers.delegation.defaultVariant");
  const { source } = requested.selection;
  const request = translate("helpers.delegation.request", {
    model: formatModelRef(requested.model),
    variant: variantText(requested.variant),
    modelSource: translate(SOURCE_KEYS[source.model]),
    reasoningSource: translate(SOURCE_KEYS[source.reasoning]),
    reason: requested.reasoningSource,
  });
  const isResolved = effective.status === "resolved";
  return [
    request,
    " · ",
    failed ? translate("helpers.delegation.failed") : "",
    translate(isResolved ? "helpers.delegation.resolved" : "helpers.delegation.validated"),
    effective.fallbackReason
      ? translate("helpers.delegation.fallback", {
          model: formatModelRef(effective.model),
          variant: variantText(effective.variant),
          reason: effective.fallbackReason,
        })
      : "",
  ].join("");
}

/** What is recorded of a delegated tool call's model; check it with `describeDelegation`. */
export function readToolDelegation(
  part: { readonly state?: unknown },
  view?: { readonly delegation?: DelegationMetadata | undefined },
): unknown {
  return view?.delegation ?? asPlainRecord(asPlainRecord(part.state)?.["metadata"])?.["delegation"];
}
