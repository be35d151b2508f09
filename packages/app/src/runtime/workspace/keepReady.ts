import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { type PageAttention, pageAttention } from "../../util/pageAttention";
import { createRetryTimer } from "../../util/retryTimer";
import { getAuthSnapshot, refreshAuthStatus, subscribeAuthSnapshots } from "../account/authStatus";
import { getModelInventoryCoordinator } from "../account/modelInventory";
import type { EngineRuntime } from "../core/engineRuntime";
import { prepareSchedulerDirectory } from "../wrappers/metadataScheduler";
import { workObstacle } from "./workObstacle";

export interface ReadinessOptions {
  /** Other code reads sign-in and models first, as the sign-in gate does when the window opens. */
  readonly isRead: boolean;
  readonly page?: PageAttention;
  readonly timers?: Timers;
}

/**
 * Has sign-in and models of the workspace on show read, and read again after 1, 2, 4 … at most 30 s until they are known;
 * at once when the connection stands again and when the user comes back to the window. Returns the function that ends it.
 */
export function keepWorkspaceReady(
  runtime: EngineRuntime,
  directory: string,
  { isRead, page = pageAttention, timers = systemTimers }: ReadinessOptions,
): () => void {
  const coordinator = getModelInventoryCoordinator(runtime);
  const retry = createRetryTimer(timers);
  let isRunning = true;

  function read(): void {
    // It is called again when a running load ends, and when the user comes back to the window.
    if (!page.isVisible() || coordinator.isLoading(directory)) return;
    runtime.actions.ensureInstance(directory);
    const release = prepareSchedulerDirectory(runtime, directory);
    // An empty list is read again: models may be added at any time.
    const hasModels = coordinator.isFresh(directory) && workObstacle(runtime, directory) !== "no-models";
    const reading = hasModels
      ? refreshAuthStatus(runtime.api, directory, {}, timers)
      : coordinator.refreshProviders(directory, { auth: true });
    const end = () => {
      release();
      check();
    };
    // What couldn't be read shows as an obstacle.
    reading.then(end, end);
  }

  function check(): void {
    if (!isRunning) return;
    const obstacle = workObstacle(runtime, directory);
    const isUnread = coordinator.hasFailed(directory) || getAuthSnapshot(directory)?.status === "network_error";
    // Not tried again for a missing sign-in: only the user can sign in.
    if (obstacle === "signed-out" || (obstacle === undefined && !isUnread)) retry.reset();
    else retry.plan(read);
  }

  function hurry(): void {
    if (!page.isVisible() || runtime.sseState.get().state !== "connected") return;
    check();
    retry.hurry();
  }

  const stops = [
    subscribeAuthSnapshots(check),
    coordinator.subscribe(check),
    runtime.sseState.subscribe(hurry),
    page.onChange(hurry),
  ];
  if (!isRead && (workObstacle(runtime, directory) || !coordinator.isFresh(directory))) read();
  check();
  return () => {
    isRunning = false;
    retry.reset();
    for (const stop of stops) stop();
  };
}
