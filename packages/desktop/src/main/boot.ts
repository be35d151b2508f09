import { registerIpc } from "../ipc/router";
import { isUpdaterTest } from "../util/environment";
import { settledWithin } from "../util/process";
import { bridgeEnvironment } from "../windows/bridge-environment";
import { pinRendererAssets } from "../windows/renderer-assets";
import { absentMembers, createChannels } from "./channels";
import type { HostOptions } from "./core";
import { createHost, type Host } from "./host";
import { installLifecycle } from "./lifecycle";
import { failStart } from "./start-failure";

/** A start that failed waits no longer than this for its record to leave. */
const FAILURE_REPORT_MS = 800;

/** Second launches of the application. Until `serve` is set they are only remembered. */
export interface SecondLaunches {
  pending: boolean;
  serve: (() => void) | null;
}

/** Makes the host's services and boots as soon as the shell is ready. */
export function startHost(options: HostOptions & { readonly launches: SecondLaunches }): void {
  const host = createHost(options);
  installLifecycle(host);
  host.shell.app
    .ready()
    .then(() => boot(host, options.launches))
    .catch((error: unknown) => {
      // Who quits while the first page still loads has not met a failure.
      if (host.flags.isQuitting) return undefined;
      return failStart(host.shell, error, {
        report: () => reportFailedStart(host),
        cleanUp: host.shutdown.stopServices,
      });
    });
}

async function reportFailedStart({ diagnostics }: Host): Promise<string | null> {
  const id = diagnostics.native("client.startup", "UNKNOWN_ERROR");
  const instance = diagnostics.open();
  await settledWithin(
    instance.flush().then(() => instance.dispose()),
    FAILURE_REPORT_MS,
  );
  return id;
}

async function boot(host: Host, launches: SecondLaunches): Promise<void> {
  const { shell, flags, settings, updates, windows } = host;
  void host.diagnostics.open().start(); // first, so that a failure of what follows is recorded
  host.pages.snapshot = await pinRendererAssets(host.locations.assets);
  if (process.platform === "win32") shell.app.setUserModelId?.("ai.orvane.ostrel");

  // Before the first window, so that its page finds every handler.
  const channels = createChannels(host);
  registerIpc(shell.messages, host.trust, channels);
  const { absent } = bridgeEnvironment({
    platform: process.platform,
    shell,
    isUpdaterTest: isUpdaterTest(),
    isDiagnosticsTest: settings.diagnosticsTest,
  });
  host.bridgeEnvironment.absent = [...new Set([...absent, ...absentMembers(channels)])];

  await updates.connect();
  host.applicationMenu.buildMenu();
  await windows.createWindow();
  flags.bootComplete = true;
  host.memoryWatch.start();

  launches.serve = () => {
    windows.showPrimaryOstrelWindow().catch((error: unknown) => console.error("second instance focus failed:", error));
  };
  if (launches.pending) {
    launches.pending = false;
    await windows.showPrimaryOstrelWindow();
  }
  await host.tray.createWindowsTray();
  updates.scheduleAutomaticCheck();
}
