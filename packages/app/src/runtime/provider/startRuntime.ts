import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { EngineEvent, MessageInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { forgetWorkspace, isBootstrapWorkspaceClaimed } from "../../state/workspaces";
import { type BackgroundTaskRegistry, createBackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import { isAbsoluteWorkspacePath } from "../../util/paths";
import { readHashWorkspaceDirectory } from "../../util/route";
import type { KeyValueStorage } from "../../util/storage";
import type { createOstrelRuntime } from "../core/createOstrelRuntime";
import type { EngineRuntime } from "../core/engineRuntime";
import type { BackgroundTaskSync, RuntimeServices, SessionStatusReconciler } from "../core/services";
import { fetchBackgroundTask, fetchBackgroundTaskSnapshot } from "../session-clients/backgroundTasks";
import { installGitStatusRequester } from "../store/gitStatus";
import { errorSessionID } from "../store/reducer";
import { disposeWorkspaceAdmission } from "../workspace/admission";
import {
  currentWorkspaceDirectory,
  DEV_ENGINE_CONNECTION,
  type EngineServer,
  resolveEngineServer,
  setCurrentWorkspace,
  setVisualCompanionScripts,
  unclaimedBootstrapFlag,
} from "../workspace/currentWorkspace";
import { registerWorkspaceSwitchController, type WorkspaceSwitchController } from "../workspace/switchController";

export interface StartOptions {
  readonly bridge: OstrelBridge | undefined;
  readonly storage: KeyValueStorage | undefined;
  readonly services: RuntimeServices;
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
  const { bridge, storage, services, signal } = options;
  // The code loads while the engine starts.
  const loading = options.loadFactory();
  loading.catch(() => {}); // told below, unless the start fails earlier
  const server = await resolveEngineServer({
    bridge,
    fallback: DEV_ENGINE_CONNECTION,
    protocol: globalThis.location?.protocol ?? "",
    userAgent: globalThis.navigator?.userAgent ?? "",
  });
  signal.throwIfAborted();
  // Without it the engine only counts as somebody else's.
  const versions = await bridge?.getVersion?.().catch(() => undefined);
  signal.throwIfAborted();
  await settleWorkspace(server, bridge, storage, signal);
  const factory = await loading.catch((cause: unknown) => {
    throw new ResourceLoadError("The runtime could not be loaded", { cause });
  });
  signal.throwIfAborted();

  const registry = createBackgroundTaskRegistry();
  let started: StartedRuntime | undefined;
  let stopWork = () => {};
  const runtime = factory.createOstrelRuntime({
    baseUrl: server.url,
    password: server.password,
    localEngine: versions?.engineOwned === true && versions.engineUrl === server.url,
    workspaceEnabled: options.isEnabled,
    isWorkspaceActive: (directory) =>
      options.isEnabled() && !unclaimedBootstrapFlag && options.isVisible() && directory === currentWorkspaceDirectory,
    onEvent(event) {
      if (started && !signal.aborted && options.isEnabled()) fanOut(started, services, event);
    },
    onState(state) {
      if (signal.aborted || !options.isEnabled()) return;
      started?.tasks.connectionState(state, currentWorkspaceDirectory);
      services.catalogue.invalidateCatalogOnConnect(runtime, state);
    },
    storage,
    services,
    onDispose(disposed) {
      stopWork();
      disposeWorkspaceAdmission(disposed);
    },
  });
  const dispose = () => {
    started?.tasks.dispose();
    services.catalogue.disposeSessionCatalogLoader(runtime);
    runtime.dispose();
  };
  try {
    started = { runtime, registry, tasks: createTaskSync(runtime, registry, options), reconciler: undefined, dispose };
    const summaries = services.summaries.getWorkspaceSessionSummaries(runtime);
    stopWork = services.work.installSessionWorkSnapshots(runtime, registry, () => summaries.refreshAll());
    summaries.bindWork(runtime);
    installGitStatusRequester(runtime);
    registerWorkspaceSwitchController(runtime, options.controller);
    return started;
  } catch (error) {
    // Its event stream is open already, and the next attempt opens another.
    dispose();
    throw error;
  }
}

function createTaskSync(
  { transport }: EngineRuntime,
  registry: BackgroundTaskRegistry,
  { services, isEnabled, isVisible }: StartOptions,
): BackgroundTaskSync {
  return services.backgroundTasks.createBackgroundTaskSync({
    registry,
    canRecoverExecution: () => isEnabled() && isVisible(),
    async fetchSnapshot(directory, signal) {
      const snapshot = await fetchBackgroundTaskSnapshot(transport, directory, signal);
      if (!snapshot) throw new Error("Invalid background task snapshot");
      return snapshot;
    },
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
  const directory = readHashWorkspaceDirectory() ?? start;
  const isBootstrap = server.bootstrapDirectory === true;
  const isClaimed = storage ? isBootstrapWorkspaceClaimed(storage, start) : false;
  const isUnclaimed = isBootstrap && directory === start && !isClaimed;
  setCurrentWorkspace(directory, isUnclaimed);
  try {
    if (isUnclaimed && storage) forgetWorkspace(storage, start);
  } catch {
    // A full storage leaves one entry too many in the list; the window opens all the same.
  }
  setVisualCompanionScripts(server.visualCompanionScripts);
  if (!bridge?.setDirectory || directory === start) return;
  const isBound = await bridge.setDirectory(directory).catch(() => false);
  signal.throwIfAborted();
  if (isBound === true) setCurrentWorkspace(directory, false);
  else setCurrentWorkspace(start, isBootstrap);
}

const TURN_EVENTS: ReadonlySet<string> = new Set([
  "session.status",
  "session.idle",
  "session.error",
  "session.deleted",
  "message.updated",
  "message.removed",
]);

function fanOut(started: StartedRuntime, services: RuntimeServices, event: EngineEvent): void {
  started.registry.dispatch(event);
  if (event.directory === currentWorkspaceDirectory) {
    const { type, properties = {} } = event.payload;
    const info = asPlainRecord(properties["info"]);
    const owner = type === "session.deleted" ? info?.["id"] : info?.["sessionID"];
    const sessionID = errorSessionID(properties) ?? owner;
    if (TURN_EVENTS.has(type) && typeof sessionID === "string") {
      const isSettled =
        type === "session.error" ||
        (type === "message.updated" && isMessage(info) && services.errors.hasSettledLastTurn([info], false));
      started.reconciler?.invalidateSession(sessionID, isSettled);
    }
    started.tasks.afterEvent(event);
  }
  services.catalogue.routeSessionCatalogEvent(started.runtime, event);
}

const isMessage = (value: object | undefined): value is MessageInfo => value !== undefined && "role" in value;
