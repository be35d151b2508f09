import { useEffect, useState } from "react";
import { getRuntimeChangeSignal } from "../runtime/provider/changeSignal";
import { useRuntime, useRuntimeBoot, useWorkspaceSwitch } from "../runtime/provider/hooks";
import { getDesktopBridge } from "../util/bridge";
import { createShell, type Shell } from "./createShell";
import { ContextPanel, preloadConversation, preloadKeyedDialogs } from "./lazyViews";
import type { ShellPage } from "./navigation/shellPage";

const PRELOAD_DEADLINE_MS = 2000;

/** The shell of the workspace that the window shows now. It works while the view is mounted. */
export function useShell(page: ShellPage): Shell {
  const runtime = useRuntime();
  const { bootId, directory, changeDirectory } = useRuntimeBoot();
  const { controller } = useWorkspaceSwitch();
  const [shell] = useState(() =>
    createShell({
      page,
      directory,
      runtime,
      changes: getRuntimeChangeSignal(runtime),
      bootId,
      changeDirectory,
      cancelSwitch: () => controller?.cancel(),
      bridge: getDesktopBridge(),
      preloadConversation,
      preloadWorkbench: ContextPanel.preload,
    }),
  );
  useEffect(() => shell.start(), [shell]);
  useEffect(() => {
    // The first view is on show now.
    const idle = requestIdleCallback(preloadKeyedDialogs, { timeout: PRELOAD_DEADLINE_MS });
    return () => cancelIdleCallback(idle);
  }, []);
  return shell;
}
