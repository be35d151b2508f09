import { useEffect, useState } from "react";
import { getRuntimeChangeSignal } from "../runtime/provider/changeSignal";
import { useRuntime, useRuntimeBoot, useWorkspaceSwitch } from "../runtime/provider/hooks";
import { getDesktopBridge } from "../util/bridge";
import { ContextPanel, preloadConversation } from "./lazyViews";
import type { ShellPage } from "./navigation/shellPage";
import { createShell, type Shell } from "./operations";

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
  return shell;
}
