import { useEffect, useRef } from "react";
import { getDesktopBridge } from "../../util/bridge";
import { getAuthSnapshot, subscribeAuthSnapshots } from "../account/authStatus";
import { resumeInterruptedResync } from "../core/resync";
import type { RuntimeServices } from "../core/services";
import { startWorkspaceAuthRecovery } from "../workspace/authRecovery";
import { currentWorkspaceDirectory } from "../workspace/currentWorkspace";
import type { WorkspaceSwitchController } from "../workspace/switchController";
import type { StartedRuntime } from "./startRuntime";
import { pageAttention, startFileStatusRefresh, startStatusReconciliation } from "./workspaceLoops";

export interface WorkspaceLoopParts {
  readonly started: StartedRuntime | undefined;
  readonly services: RuntimeServices;
  readonly controller: WorkspaceSwitchController;
  readonly bootId: number;
  readonly isEnabled: boolean;
}

/** What goes on in the background for the workspace that the window shows. It starts anew with each switch. */
export function useWorkspaceLoops({ started, services, controller, bootId, isEnabled }: WorkspaceLoopParts): void {
  const running = isEnabled ? started : undefined;

  useEffect(() => {
    if (!running) return;
    const recovery = startWorkspaceAuthRecovery({
      controller,
      directory: () => currentWorkspaceDirectory,
      auth: (directory) => getAuthSnapshot(directory)?.status,
      subscribeAuth: subscribeAuthSnapshots,
      visible: pageAttention.isVisible,
    });
    const stopPage = pageAttention.onChange(recovery.check);
    return () => {
      stopPage();
      recovery.dispose();
    };
  }, [running, controller]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: bootId stands for the current workspace
  useEffect(() => {
    if (!running) return;
    const directory = currentWorkspaceDirectory;
    const { runtime, tasks } = running;
    tasks.activate(directory);
    const recover = () => {
      controller.recover();
      // What was missed while nobody looked at the workspace is read now; its failures show in the views.
      resumeInterruptedResync(runtime).catch(() => {});
    };
    const stops = [
      subscribeAuthSnapshots(controller.recover),
      runtime.sseState.subscribe(controller.recover),
      pageAttention.onChange(recover),
      startStatusReconciliation({ started: running, directory, services, page: pageAttention }),
      startFileStatusRefresh({
        started: running,
        directory,
        page: pageAttention,
        isCurrent: () => directory === currentWorkspaceDirectory,
      }),
    ];
    recover();
    return () => {
      tasks.deactivate(directory);
      for (const stop of stops) stop();
    };
  }, [running, services, controller, bootId]);

  useUpdateConfirmation(started);
}

/** Tells the host once that an update has led to a window that works. */
function useUpdateConfirmation(started: StartedRuntime | undefined): void {
  const isConfirmed = useRef(false);
  useEffect(() => {
    const confirmUpdateBoot = getDesktopBridge()?.confirmUpdateBoot;
    if (!started || !confirmUpdateBoot || isConfirmed.current) return;
    const { sseState } = started.runtime;
    const check = () => {
      if (isConfirmed.current || sseState.get().state !== "connected") return;
      isConfirmed.current = true;
      // The host decides for itself what an unconfirmed update means.
      confirmUpdateBoot().catch(() => {});
    };
    check();
    return sseState.subscribe(check);
  }, [started]);
}
