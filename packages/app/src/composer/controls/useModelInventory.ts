import type { ProviderInventory } from "@ostrel/protocol/engine";
import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import { listModelOptions, type ModelOption } from "../../runtime/account/modelOptions";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import type { ComposerCore } from "../composerCore";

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

export function useModelInventory(core: ComposerCore, isMenuOpen: boolean): ModelInventory {
  const { directory, runtime } = core;
  const providers = useRuntimeSelector(() => core.instance()?.providers, [core]);
  const isReady = providers !== undefined;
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
