import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { EngineEvent, MessageInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../runtime/core/engineRuntime";
import { fetchBackgroundTask, fetchBackgroundTaskSnapshot } from "../runtime/session-clients/backgroundTasks";
import { eventTouches, sessionOfEvent } from "../runtime/store/eventEffects";
import {
  currentWorkspaceDirectory,
  DEV_ENGINE_CONNECTION,
  type EngineServer,
  resolveEngineServer,
  setCurrentWorkspace,
  setVisualCompanionScripts,
  unclaimedBootstrapFlag,
} from "../runtime/workspace/currentWorkspace";
import {
  registerWorkspaceSwitchController,
  type WorkspaceSwitchController,
} from "../runtime/workspace/switchController";
import type { SessionStatusReconciler } from "../session/execution/statusReconciler";
import { type BackgroundTaskSync, createBackgroundTaskSync } from "../session/lifecycle/backgroundSync";
import { getWorkspaceSessionSummaries } from "../session/lifecycle/summaries";
import { installSessionWorkSnapshots } from "../session/lifecycle/work";
import {
  disposeSessionCatalogLoader,
  invalidateCatalogOnConnect,
  preloadSessionCatalog,
  routeSessionCatalogEvent,
} from "../session/lists/catalogue";
import { hasSettledLastTurn } from "../session/turns/errors";
import {
  chooseActiveWorkspace,
  forgetWorkspace,
  isBootstrapWorkspaceClaimed,
  readWorkspaceList,
} from "../state/workspaces";
import { type BackgroundTaskRegistry, createBackgroundTaskRegistry } from "../thread/models/tasks/registry";
import { isAbsoluteWorkspacePath } from "../util/paths";
import { buildHashRoute, readHashWorkspaceDirectory } from "../util/route";
import type { KeyValueStorage } from "../util/storage";
import type { createOstrelRuntime } from "./createOstrelRuntime";

export interface StartOptions {
  readonly bridge: OstrelBridge | undefined;
  readonly storage: KeyValueStorage | undefined;
  readonly controller: WorkspaceSwitchController;
  readonly isEnabled: () => boolean;
  readonly isVisible: () => boolean;
  /** Loads the runtime's code, which is a unit of its own. */
  readonly loadFactory: () => Promise<{ readonly createOstrelRuntime: typeof createOstrelRuntime }>;
  /** Aborted when the start isn't wanted any more. */
  readonly signal: AbortSignal;
}

/** A runtime with what the window keeps beside it. */
export interface StartedRuntime {
  readonly runtime: EngineRuntime;
  /** The workspace in which the window starts. */
  readonly directory: string;
  readonly registry: BackgroundTaskRegistry;
  readonly tasks: BackgroundTaskSync;
  /** Of the workspace that the window shows now. */
  reconciler: SessionStatusReconciler | undefined;
  dispose(): void;
}

/** The code of the runtime couldn't be loaded. */
export class ResourceLoadError extends Error {
  override readonly name = "ResourceLoadError";
}

/** Finds the engine and the window's workspace, and connects them. Rejects with the signal's reason once it aborts. */
export async function startRuntime(options: StartOptions): Promise<StartedRuntime> {
  const { bridge, storage, signal } = options;
  // The code loads while the engine starts.
  const loading = options.loadFactory();
  loading.catch(() => {}); // its failure is handled below, unless the start fails earlier
  const server = await resolveEngineServer({
    bridge,
    fallback: DEV_ENGINE_CONNECTION,
    protocol: globalThis.location?.protocol ?? "",
    userAgent: globalThis.navigator?.userAgent ?? "",
  });
  signal.throwIfAborted();
  const [versions] = await Promise.all([
    // Without the versions the engine counts as one that the host hasn't started.
    bridge?.getVersion?.().catch(() => undefined),
    settleWorkspace(server, bridge, storage, signal),
  ]);
  signal.throwIfAborted();
  const factory = await loading.catch((cause: unknown) => {
    throw new ResourceLoadError("The runtime could not be loaded", { cause });
  });
  signal.throwIfAborted();

  const registry = createBackgroundTaskRegistry();
  let started: StartedRuntime | undefined;
  let isCatalogAsked = false;
  let stopWork = () => {};
  const runtime = factory.createOstrelRuntime({
    baseUrl: server.url,
    password: server.password,
    localEngine: versions?.engineOwned === true && versions.engineUrl === server.url,
    workspaceEnabled: options.isEnabled,
    isWorkspaceActive: (directory) =>
      options.isEnabled() && !unclaimedBootstrapFlag && options.isVisible() && directory === currentWorkspaceDirectory,
    onEvent(event) {
      if (started && !signal.aborted && options.isEnabled()) fanOut(started, event);
    },
    onState(state) {
      if (signal.aborted || !options.isEnabled()) return;
      started?.tasks.connectionState(state, currentWorkspaceDirectory);
      invalidateCatalogOnConnect(runtime, state);
      if (state !== "connected" || isCatalogAsked || !storage) return;
      isCatalogAsked = true;
      void preloadSessionCatalog(runtime, readWorkspaceList(storage));
    },
    storage,
    onDispose: () => stopWork(),
  });
  const dispose = () => {
    started?.tasks.dispose();
    disposeSessionCatalogLoader(runtime);
    runtime.dispose();
  };
  try {
    started = {
      runtime,
      directory: currentWorkspaceDirectory,
      registry,
      tasks: createTaskSync(runtime, registry, options),
      reconciler: undefined,
      dispose,
    };
    const summaries = getWorkspaceSessionSummaries(runtime);
    stopWork = installSessionWorkSnapshots(runtime, registry, () => summaries.refreshAll());
    summaries.bindWork(runtime);
    registerWorkspaceSwitchController(runtime, options.controller);
    return started;
  } catch (error) {
    // The runtime's event stream is open already, and the next attempt opens another.
    dispose();
    throw error;
  }
}

function createTaskSync(
  { transport }: EngineRuntime,
  registry: BackgroundTaskRegistry,
  { isEnabled, isVisible }: StartOptions,
): BackgroundTaskSync {
  return createBackgroundTaskSync({
    registry,
    canRecoverExecution: () => isEnabled() && isVisible(),
    fetchSnapshot: (directory, signal) => fetchBackgroundTaskSnapshot(transport, directory, signal),
    fetchTask: (directory, taskID, signal) => fetchBackgroundTask(transport, directory, taskID, signal),
  });
}

/** Decides which workspace the window shows, and has the host agree. */
async function settleWorkspace(
  server: EngineServer,
  bridge: OstrelBridge | undefined,
  storage: KeyValueStorage | undefined,
  signal: AbortSignal,
): Promise<void> {
  const start = isAbsoluteWorkspacePath(server.directory) ? server.directory : DEV_ENGINE_CONNECTION.directory;
  const named = readHashWorkspaceDirectory() ?? start;
  const isBootstrap = server.bootstrapDirectory === true;
  const isClaimed = storage ? isBootstrapWorkspaceClaimed(storage, start) : false;
  const isUnclaimed = isBootstrap && named === start && !isClaimed;
  setCurrentWorkspace(named, isUnclaimed);
  try {
    if (isUnclaimed && storage) forgetWorkspace(storage, start);
  } catch {
    // A full storage leaves one entry too many in the list; the window opens all the same.
  }
  setVisualCompanionScripts(server.visualCompanionScripts);
  // Otherwise the home view would move the window there, and be built twice.
  const directory = isUnclaimed && storage ? chooseActiveWorkspace(storage, start, readWorkspaceList(storage)) : named;
  if (!bridge?.setDirectory || directory === start) return;
  const isBound = await bridge.setDirectory(directory).catch(() => false);
  signal.throwIfAborted();
  if (isBound !== true) {
    setCurrentWorkspace(start, isBootstrap);
    return;
  }
  setCurrentWorkspace(directory, false);
  if (directory !== named) history.replaceState(null, "", buildHashRoute("home", directory));
}

function fanOut(started: StartedRuntime, event: EngineEvent): void {
  started.registry.dispatch(event);
  if (event.directory === currentWorkspaceDirectory) {
    const { type, properties = {} } = event.payload;
    const info = asPlainRecord(properties["info"]);
    const sessionID = sessionOfEvent(event);
    if (eventTouches(event, "turn") && sessionID !== undefined) {
      const isSettled =
        type === "session.error" ||
        (type === "message.updated" && isMessage(info) && hasSettledLastTurn([info], false));
      started.reconciler?.invalidateSession(sessionID, isSettled);
    }
    started.tasks.afterEvent(event);
  }
  routeSessionCatalogEvent(started.runtime, event);
}

const isMessage = (value: object | undefined): value is MessageInfo => value !== undefined && "role" in value;
