import type { ProviderInventory } from "@ostrel/protocol/engine";
import { useCallback, useSyncExternalStore } from "react";
import { perOwner } from "../../util/store";
import { getAuthSnapshot, getConfirmedAuth, subscribeAuthSnapshots } from "../account/authStatus";
import { getModelInventoryCoordinator } from "../account/modelInventory";
import { listModelOptions } from "../account/modelOptions";
import { isSignedOut } from "../account/signInStatuses";
import type { EngineRuntime } from "../core/engineRuntime";
import { getWorkspaceSwitchController } from "./switchController";

/**
 * Why nothing can be sent to a workspace now.
 *
 * "switching" and "checking" end by themselves within seconds: wait for them. For the others the user needs to be told:
 * they have to sign in; or the sign-in or the models can't be read, which is tried again all the time; or the account has
 * no model.
 */
export type WorkObstacle = "switching" | "checking" | "signed-out" | "sign-in-unknown" | "no-models" | "models-timeout";

/** An inventory is never changed in place. */
const hasUsableModel = perOwner((inventory: ProviderInventory) => listModelOptions(inventory).length > 0);

/** The one answer to "may work be sent there?". Nothing stands in the way when it is undefined. */
export function workObstacle(runtime: EngineRuntime, directory: string): WorkObstacle | undefined {
  if (getWorkspaceSwitchController(runtime)?.getSnapshot().committing) return "switching";
  const status = getConfirmedAuth(directory)?.status;
  if (isSignedOut(status)) return "signed-out";
  if (status !== "ready") return getAuthSnapshot(directory) ? "sign-in-unknown" : "checking";
  const { providers } = runtime.store.get().instances[directory] ?? {};
  if (providers) return hasUsableModel(providers) ? undefined : "no-models";
  const models = getModelInventoryCoordinator(runtime);
  if (models.hasTimedOut(directory)) return "models-timeout";
  return models.hasFailed(directory) ? "no-models" : "checking";
}

/** Calls the listener whenever the obstacle of this workspace has become another one, or none. */
export function onWorkObstacle(runtime: EngineRuntime, directory: string, listener: () => void): () => void {
  let last = workObstacle(runtime, directory);
  const check = () => {
    const next = workObstacle(runtime, directory);
    if (next === last) return;
    last = next;
    listener();
  };
  const stops = [
    subscribeAuthSnapshots(check),
    runtime.store.subscribe(check),
    getModelInventoryCoordinator(runtime).subscribe(check),
    getWorkspaceSwitchController(runtime)?.subscribe(check),
  ];
  return () => {
    for (const stop of stops) stop?.();
  };
}

export function useWorkObstacle(runtime: EngineRuntime, directory: string): WorkObstacle | undefined {
  return useSyncExternalStore(
    useCallback((listener: () => void) => onWorkObstacle(runtime, directory, listener), [runtime, directory]),
    () => workObstacle(runtime, directory),
  );
}
