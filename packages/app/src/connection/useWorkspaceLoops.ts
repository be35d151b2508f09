import { useEffect, useRef } from "react";
import { isWindowAt } from "../runtime/workspace/currentWorkspace";
import { keepWorkspaceReady } from "../runtime/workspace/keepReady";
import { getDesktopBridge } from "../util/bridge";
import { pageAttention } from "../util/pageAttention";
import { resumeInterruptedResync } from "./resync";
import type { StartedRuntime } from "./startRuntime";
import { startFileStatusRefresh, startStatusReconciliation } from "./workspaceLoops";

export interface WorkspaceLoopParts {
  readonly started: StartedRuntime | undefined;
  readonly bootId: number;
  readonly directory: string;
  readonly isEnabled: boolean;
}

/** What goes on in the background for the workspace that the window shows. It starts anew with each switch. */
export function useWorkspaceLoops({ started, bootId, directory, isEnabled }: WorkspaceLoopParts): void {
  const running = isEnabled ? started : undefined;

  useEffect(() => {
    if (!running) return;
    const { runtime, tasks } = running;
    tasks.activate(directory);
    // What was missed while the workspace wasn't on show is read now; its failures show in the views.
    const resume = () => void resumeInterruptedResync(runtime).catch(() => {});
    const stops = [
      // The sign-in gate reads what the first workspace needs.
      keepWorkspaceReady(runtime, directory, { isRead: bootId === 0 }),
      pageAttention.onChange(resume),
      startStatusReconciliation({ started: running, directory, page: pageAttention }),
      startFileStatusRefresh({ runtime, directory, page: pageAttention, isCurrent: () => isWindowAt(directory) }),
    ];
    resume();
    return () => {
      tasks.deactivate(directory);
      for (const stop of stops) stop();
    };
  }, [running, bootId, directory]);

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
