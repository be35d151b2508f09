import type { ProviderInventory } from "@ostrel/protocol/engine";
import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import { listModelOptions, type ModelOption, providerInventoryFingerprint } from "../../runtime/account/modelOptions";
import { loadSettings } from "../../state/settings";
import type { ComposerCore } from "../composerCore";
import { delegationPreferencesForRequest, parseModelRef, resolveAvailableModel, validVariantOf } from "../rules/models";

export interface ModelInventory {
  readonly providers: ProviderInventory | undefined;
  /** The account's own models are known: they can be chosen. */
  readonly isReady: boolean;
  /** "error": the last read of the list has failed; the previous list stays in use. */
  readonly refreshState: "idle" | "loading" | "error";
  /** While it isn't ready, the last good list. */
  readonly options: readonly ModelOption[];
  readonly refresh: () => void;
}

/** Replaces a remembered model that can't be used any more, unless subagents were set up for it. */
function reconcilePrefs(core: ComposerCore, providers: ProviderInventory): void {
  const { prefs } = core.getSnapshot();
  const { model, variant } = prefs;
  if (!model) return;
  const parent = { model: parseModelRef(model), variant };
  if (delegationPreferencesForRequest(loadSettings().delegationPreferences, parent)) return;
  const available = resolveAvailableModel(model, providers);
  if (!available) return;
  const nextVariant = available === model ? validVariantOf(model, variant, providers) : undefined;
  if (available === model && nextVariant === variant) return;
  const { variant: _, ...rest } = prefs;
  // Not stored: the model may be back after the next sign-in, and new conversations would begin with this one, too.
  core.update({ prefs: { ...rest, model: available, ...(nextVariant && { variant: nextVariant }) } });
}

export function useModelInventory(core: ComposerCore, isMenuOpen: boolean): ModelInventory {
  const { directory, runtime } = core;
  const providers = core.instance()?.providers;
  const isReady = providers !== undefined;
  const fingerprint = providerInventoryFingerprint(providers);
  const models = getModelInventoryCoordinator(runtime);
  const hasFailed = useSyncExternalStore(models.subscribe, () => models.hasFailed(directory));
  const [isLoading, setLoading] = useState(false);
  const lastOptions = useRef<readonly ModelOption[]>([]);
  const current = listModelOptions(providers);
  if (isReady && current.length > 0) lastOptions.current = current;

  const refresh = () => {
    if (isLoading) return;
    setLoading(true);
    models
      .refreshProviders(directory, { anew: true, auth: true })
      .catch(() => {}) // `refreshState` tells of it
      .finally(() => setLoading(false));
  };

  const { model, variant } = core.getSnapshot().prefs;
  // The chosen model is looked at again when it, or what `fingerprint` stands for, has changed.
  useEffect(() => {
    const inventory = core.instance()?.providers;
    if (inventory) reconcilePrefs(core, inventory);
  }, [core, fingerprint, model, variant]);

  // Opening the menu is a reason to try again, once.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it opens
  useEffect(() => {
    if (isMenuOpen && !isReady) refresh();
  }, [isMenuOpen]);

  return {
    providers,
    isReady,
    refreshState: isLoading ? "loading" : hasFailed ? "error" : "idle",
    options: isReady ? current : lastOptions.current,
    refresh,
  };
}
