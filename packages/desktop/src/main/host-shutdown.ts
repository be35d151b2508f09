import type { Shell } from "@ostrel/shell/port";
import type { EngineHost } from "../engine/engine-host";
import type { EngineBrowserSupport } from "../engine/engine-state";
import type { FileServices } from "../files/files";
import type { KnowledgeWiring } from "../knowledge/knowledge-wiring";
import { settledWithin } from "../util/process";
import type { HostFlags } from "./core";
import type { HostDiagnostics } from "./host-diagnostics";
import { createShutdownCoordinator, type ShutdownCoordinator } from "./shutdown-coordinator";

const DIAGNOSTICS_CLOSE_MS = 500;

export interface HostShutdown {
  readonly coordinator: ShutdownCoordinator;
  /** Stops what would outlive the host, the engine last. */
  stopServices(): Promise<void>;
  /** The same for crash and exit paths, where nothing can be awaited. */
  emergencyStop(): void;
  /** The installer has refused, perhaps after everything was stopped for it. */
  recoverFromFailedInstall(): void;
}

/** What this host has to end, and in which order. */
export function createHostShutdown(parts: {
  readonly shell: Pick<Shell, "app" | "updater">;
  readonly flags: HostFlags;
  readonly diagnostics: HostDiagnostics;
  readonly engine: EngineHost;
  readonly files: Pick<FileServices, "workspaceHtmlPreviewServer">;
  readonly browserMcp: { readonly engineSupport: Pick<EngineBrowserSupport, "stop"> };
  readonly knowledge: Pick<
    KnowledgeWiring,
    "hasKnowledgeCli" | "stopKnowledgeCli" | "resumeKnowledgeCli" | "emergencyStopSync"
  >;
}): HostShutdown {
  const { shell, flags, diagnostics, engine, knowledge } = parts;
  const { workspaceHtmlPreviewServer: htmlPreview } = parts.files;

  const stopServices = async () => {
    await knowledge.stopKnowledgeCli();
    await htmlPreview.stop();
    await parts.browserMcp.engineSupport.stop();
    await engine.stopOwnedEngine();
  };

  const coordinator = createShutdownCoordinator({
    hasOwnedEngine: () =>
      diagnostics.current !== null ||
      htmlPreview.isStarted() ||
      knowledge.hasKnowledgeCli() ||
      engine.state.engineOwned,
    async stopOwnedEngine() {
      if (diagnostics.current) await settledWithin(diagnostics.current.dispose(), DIAGNOSTICS_CLOSE_MS);
      await stopServices();
    },
    isRunningAgain: () => engine.state.engineOwned,
    quit: () => shell.app.quit(),
    quitAndInstall(silent, runAfter) {
      flags.allowWindowClose = true; // the installer closes the windows before the quit's notice comes
      shell.updater?.quitAndInstall(silent, runAfter);
    },
    installSilently: process.platform === "win32",
    onCleanupError: (error) => console.error("owned engine cleanup failed:", error),
  });

  return {
    coordinator,
    stopServices,
    emergencyStop() {
      knowledge.emergencyStopSync();
      engine.emergencyStopSync();
    },
    recoverFromFailedInstall() {
      const wasHandedOver = coordinator.resetFailedInstall();
      // The user has also asked to quit, so the application quits although the install has failed.
      if (flags.isQuitting) {
        shell.app.quit();
        return;
      }
      flags.allowWindowClose = false;
      knowledge.resumeKnowledgeCli();
      if (wasHandedOver) engine.reportStopped();
    },
  };
}
