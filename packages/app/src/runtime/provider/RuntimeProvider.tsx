import { systemTimers } from "@ostrel/protocol/async";
import {
  type ComponentType,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { useLatest } from "../../ui/layers";
import { getDesktopBridge } from "../../util/bridge";
import { reportClientError } from "../../util/diagnostics";
import { localPageStorage } from "../../util/storage";
import type { RuntimeServices } from "../core/services";
import {
  BackgroundTaskRegistryContext,
  type RuntimeBoot,
  RuntimeBootContext,
  RuntimeContext,
  WorkspaceSwitchContext,
} from "./hooks";
import { ResourceLoadError, type StartedRuntime, startRuntime } from "./startRuntime";
import { useWorkspaceLoops } from "./useWorkspaceLoops";
import { WorkspaceSwitchRecovery } from "./WorkspaceRepairDialog";
import { createWindowSwitch, pickWorkspace } from "./windowSwitch";
import "./RuntimeProvider.css";
import { pageAttention } from "./workspaceLoops";

const GIVE_UP_MS = 30_000;

export type StartupFailure = "timeout" | "resource" | "initialization";

export interface StartupScreenProps {
  readonly failed: boolean;
  readonly reason?: StartupFailure | undefined;
  readonly onRetry: () => void;
}

export interface RuntimeProviderProps {
  readonly children: ReactNode;
  /** Shown until the engine is reached. */
  readonly StartupScreen: ComponentType<StartupScreenProps>;
  readonly services: RuntimeServices;
  readonly workspaceEnabled?: boolean;
  /** Called with each directory that the window takes up. */
  readonly onDirectoryActivated?: (directory: string) => void;
  /** The runtime's code is a unit of its own, loaded when it is needed. */
  readonly loadFactory?: Parameters<typeof startRuntime>[0]["loadFactory"];
}

const loadRuntimeCode = () => import("../core/createOstrelRuntime");

/** Connects the window to its engine, and hands runtime, tasks and workspace switch down to all views. */
export function RuntimeProvider(props: RuntimeProviderProps) {
  const { children, StartupScreen, services, workspaceEnabled = true, loadFactory = loadRuntimeCode } = props;
  const latest = useLatest({ workspaceEnabled, onDirectoryActivated: props.onDirectoryActivated });
  const [started, setStarted] = useState<StartedRuntime>();
  const startedRef = useLatest(started);
  const [failure, setFailure] = useState<StartupFailure>();
  const [attempt, setAttempt] = useState(0);
  const [bootId, setBootId] = useState(0);
  const [controller] = useState(() =>
    createWindowSwitch({
      runtime: () => startedRef.current?.runtime,
      isEnabled: () => latest.current.workspaceEnabled,
      onActivate: (directory) => latest.current.onDirectoryActivated?.(directory),
      onCommit: () => setBootId((id) => id + 1),
    }),
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt starts over
  useEffect(() => {
    const abort = new AbortController();
    let connection: StartedRuntime | undefined;
    setFailure(undefined);
    const stopTimer = systemTimers.after(GIVE_UP_MS, () => setFailure("timeout"));
    startRuntime({
      bridge: getDesktopBridge(),
      storage: localPageStorage(),
      services,
      controller,
      isEnabled: () => latest.current.workspaceEnabled,
      isVisible: pageAttention.isVisible,
      loadFactory,
      signal: abort.signal,
    })
      .then(
        (next) => {
          connection = next;
          if (abort.signal.aborted) {
            next.dispose();
            return;
          }
          setStarted(next);
          setFailure(undefined);
        },
        (error: unknown) => {
          if (abort.signal.aborted) return;
          console.error("The runtime could not be started", error);
          reportClientError("workspace.initialize", "UNKNOWN_ERROR");
          setFailure(error instanceof ResourceLoadError ? "resource" : "initialization");
        },
      )
      .finally(stopTimer);
    return () => {
      abort.abort(new DOMException("Start cancelled", "AbortError"));
      stopTimer();
      connection?.dispose();
    };
  }, [attempt, services, controller, loadFactory, latest]);

  useEffect(() => () => controller.cancel(true), [controller]);
  useWorkspaceLoops({ started, services, controller, bootId, isEnabled: workspaceEnabled });

  const changeDirectory = useCallback<RuntimeBoot["changeDirectory"]>(
    async (directory, options) => {
      if (directory !== undefined) return controller.change(directory, options?.immediate);
      const picked = await pickWorkspace(getDesktopBridge());
      return picked ? controller.change(picked.directory, picked.isBound) : false;
    },
    [controller],
  );
  const boot = useMemo(() => ({ bootId, changeDirectory }), [bootId, changeDirectory]);
  const isCommitting = useSyncExternalStore(controller.subscribe, () => controller.getSnapshot().committing);

  if (!started) {
    const retry = () => setAttempt((count) => count + 1);
    return <StartupScreen failed={failure !== undefined} reason={failure} onRetry={retry} />;
  }
  return (
    <RuntimeBootContext value={boot}>
      <BackgroundTaskRegistryContext value={started.registry}>
        <RuntimeContext value={started.runtime}>
          <WorkspaceSwitchContext value={controller}>
            <div
              className="boot-root"
              inert={isCommitting}
              aria-busy={isCommitting}
              data-shortcut-overlay={isCommitting ? "true" : undefined}
            >
              {children}
            </div>
            <WorkspaceSwitchRecovery />
          </WorkspaceSwitchContext>
        </RuntimeContext>
      </BackgroundTaskRegistryContext>
    </RuntimeBootContext>
  );
}
