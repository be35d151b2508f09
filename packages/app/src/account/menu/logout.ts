import { systemTimers, type Timers, waitWithAbort } from "@ostrel/protocol/async";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { callEngine, isGone } from "../../util/engineHttp";

const LOGOUT_TIMEOUT_MS = 30_000;

const superseded = () => new DOMException("Logout superseded", "AbortError");

/**
 * Signs the account out. Rejects when it fails, takes too long, or another sign-in or sign-out begins. Older engines
 * know only the command, which needs a session of the workspace.
 */
export async function logoutAccount(
  runtime: EngineRuntime,
  directory: string,
  sessionID?: string | null,
  timers: Timers = systemTimers,
): Promise<void> {
  const coordinator = getModelInventoryCoordinator(runtime);
  const mutation = coordinator.beginMutation();
  const epoch = coordinator.intentEpoch();
  const controller = new AbortController();
  const { signal } = controller;
  const stopIntent = coordinator.subscribeIntent(() => controller.abort(superseded()));
  const stopTimer = timers.after(LOGOUT_TIMEOUT_MS, () =>
    controller.abort(new DOMException("Logout timed out", "TimeoutError")),
  );
  const check = () => {
    signal.throwIfAborted();
    if (coordinator.intentEpoch() !== epoch) throw superseded();
  };
  const post = async (path: string, body: object) => {
    await callEngine(runtime.transport, path, { directory, method: "POST", body, signal });
    check();
  };
  const holdsSession = () =>
    runtime.store
      .get()
      .instances[directory]?.sessions.some((session) => session.id === sessionID && session.directory === directory);

  const signOut = async () => {
    try {
      await post("/auth/logout", {});
    } catch (error) {
      if (!isGone(error) || !sessionID || !holdsSession()) throw error;
      await post(`/session/${encodeURIComponent(sessionID)}/command`, { command: "logout", arguments: "" });
    }
  };

  try {
    await waitWithAbort(signOut(), signal);
    check();
  } finally {
    stopTimer();
    stopIntent();
    controller.abort();
    // Loads the status and the models of all workspaces; its failure shows there.
    coordinator.finishMutation(mutation).catch(() => {});
  }
}
