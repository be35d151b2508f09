import { systemTimers } from "@ostrel/protocol/async";
import { type ComponentType, type ReactNode, useCallback, useEffect, useMemo, useState } from "react";
import {
  BackgroundTaskRegistryContext,
  type RuntimeBoot,
  RuntimeBootContext,
  RuntimeContext,
  useIsSwitching,
  WorkspaceSwitchContext,
} from "../runtime/provider/hooks";
import { WorkspaceSwitchRecovery } from "../runtime/provider/WorkspaceRepairDialog";
import { useLatest } from "../ui/hooks";
import { getDesktopBridge } from "../util/bridge";
import { reportClientError } from "../util/diagnostics";
import { pageAttention } from "../util/pageAttention";
import { localPageStorage } from "../util/storage";
import { ResourceLoadError, type StartedRuntime, startRuntime } from "./startRuntime";
import { useWorkspaceLoops } from "./useWorkspaceLoops";
import { createWindowSwitch, pickWorkspace } from "./windowSwitch";
import "./RuntimeProvider.css";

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
  readonly workspaceEnabled?: boolean;
  /** Called with each directory that the window takes up. */
  readonly onDirectoryActivated?: (directory: string) => void;
  /** The runtime's code is a unit of its own, loaded when it is needed. */
  readonly loadFactory?: Parameters<typeof startRuntime>[0]["loadFactory"];
}

const loadRuntimeCode = () => import("./createOstrelRuntime");

/** Connects the window to its engine, and hands runtime, tasks and workspace switch down to all views. */
export function RuntimeProvider(props: RuntimeProviderProps) {
  const { children, StartupScreen, workspaceEnabled = true, loadFactory = loadRuntimeCode } = props;
  const latest = useLatest({ workspaceEnabled, onDirectoryActivated: props.onDirectoryActivated });
  const [started, setStarted] = useState<StartedRuntime>();
  const [failure, setFailure] = useState<StartupFailure>();
  const [attempt, setAttempt] = useState(0);
  const [place, setPlace] = useState({ bootId: 0, directory: "" });
  const [controller] = useState(() =>
    createWindowSwitch({
      onActivate: (directory) => latest.current.onDirectoryActivated?.(directory),
      onCommit: (directory) => setPlace(({ bootId }) => ({ bootId: bootId + 1, directory })),
    }),
  );

  // `attempt` rises when the user has it started again.
  useEffect(() => {
    const abort = new AbortController();
    let connection: StartedRuntime | undefined;
    setFailure(undefined);
    const stopTimer = systemTimers.after(GIVE_UP_MS, () => setFailure("timeout"));
    startRuntime({
      bridge: getDesktopBridge(),
      storage: localPageStorage(),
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
          setPlace(({ bootId }) => ({ bootId, directory: next.directory }));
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
  }, [attempt, controller, loadFactory, latest]);

  useEffect(() => () => controller.cancel(), [controller]);
  useWorkspaceLoops({ started, ...place, isEnabled: workspaceEnabled });

  const changeDirectory = useCallback<RuntimeBoot["changeDirectory"]>(
    async (directory) => {
      const target = directory ?? (await pickWorkspace(getDesktopBridge()));
      return target ? controller.change(target) : false;
    },
    [controller],
  );
  const boot = useMemo(() => ({ ...place, changeDirectory }), [place, changeDirectory]);
  const isSwitching = useIsSwitching(controller);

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
              inert={isSwitching}
              aria-busy={isSwitching}
              data-shortcut-overlay={isSwitching ? "true" : undefined}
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
