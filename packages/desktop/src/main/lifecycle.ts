import type { Host } from "./host";

/** Second launches of the application. Until `serve` is set, and while the first window opens, they are remembered. */
export interface SecondLaunches {
  pending: boolean;
  serve: (() => void) | null;
}

/** How the application reacts to the system, and how it ends. */
export function installLifecycle(host: Host, launches: SecondLaunches): void {
  const { shell, diagnostics, engine, flags, notifications, shutdown, windows } = host;
  const { app } = shell;
  const { coordinator, emergencyStop } = shutdown;

  let isRelaunching = false;
  /**
   * The user has opened the application while it quits: it starts again afterwards, since a new window would close at
   * once.
   */
  const relaunchOnce = () => {
    if (!isRelaunching) app.relaunch();
    isRelaunching = true;
  };

  launches.serve = () => {
    if (flags.isQuitting) return relaunchOnce();
    if (!flags.bootComplete) {
      launches.pending = true;
      return;
    }
    windows.showPrimaryOstrelWindow().catch((error: unknown) => console.error("second instance focus failed:", error));
  };

  app.on("activate", () => {
    notifications.clearTaskNotificationBadge();
    if (flags.isQuitting) return relaunchOnce();
    if (!flags.bootComplete || shell.windows.all().some((window) => window.alive && window.state.visible)) return;
    windows.showPrimaryOstrelWindow().catch((error: unknown) => console.error("window activation failed:", error));
  });

  app.on("all-closed", () => {
    host.browserMcp.lastWindowClosed();
    if (!app.hasDock) app.quit();
  });

  app.on("before-quit", (event) => {
    flags.isQuitting = true;
    flags.allowWindowClose = true;
    coordinator.handleBeforeQuit(event).catch(() => {}); // only an install fails, and the updater reports that
  });

  app.on("will-quit", () => {
    host.pages.snapshot?.dispose();
    engine.clearEngineRestartTimer();
    host.memoryWatch.dispose();
    notifications.clearTaskNotificationBadge();
    host.tray.destroyWindowsTray();
    host.updates.dispose();
    host.knowledge.stopKnowledgeCli().catch(() => {}); // the clean-up has ended it already
    host.knowledge.dispose();
    diagnostics.current?.dispose().catch(() => {}); // the clean-up has written them already
    // For a quit that hasn't gone through the coordinator: the engine gets its signal, but its end isn't awaited.
    engine.stopOwnedEngine().catch(() => {});
  });

  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => {
      // In a terminal the engine gets the same signal: it must neither count as crashed nor come back.
      flags.isQuitting = true;
      engine.expectExit();
      coordinator.handleSignal().catch((error: unknown) => {
        console.error(`shutdown after ${signal} failed:`, error);
        emergencyStop();
        process.exit(1);
      });
    });
  }

  // The terminal that reads the output may be closed: a failed write must not end the application.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});

  process.on("uncaughtException", (error) => {
    console.error("uncaught exception:", error);
    emergencyStop();
    process.exit(1);
  });

  // Only logged: a rejection that nothing handles is a fault, but no reason to close the user's windows.
  process.on("unhandledRejection", (reason) => console.error("unhandled rejection:", reason));

  process.on("exit", () => {
    emergencyStop();
    engine.releaseAllEngineCli();
    host.pages.snapshot?.dispose();
  });
}
