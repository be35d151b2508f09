import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { BridgeEnvironment } from "@ostrel/protocol/bridge";
import { registerIpc } from "../ipc/router";
import { isUpdaterTest } from "../util/environment";
import { settledWithin } from "../util/process";
import { tendTemporaryFolders } from "../util/temporary-folders";
import { bridgeEnvironment } from "../windows/bridge-environment";
import { pinRendererAssets } from "../windows/renderer-assets";
import { absentMembers, createChannels } from "./channels";
import type { HostOptions } from "./core";
import { createHost, type Host } from "./host";
import { installLifecycle, type SecondLaunches } from "./lifecycle";
import { failStart } from "./start-failure";

/** Free space without which the application doesn't start: more than the pages' storage needs to open. */
const NEEDED_BYTES = 8 * 2 ** 20;

/** How long a failed start waits until its report has been sent. */
const FAILURE_REPORT_MS = 800;

/** Often, since this timer stands still while the machine sleeps, but files grow older all the same. */
const FOLDERS_TENDED_EVERY_MS = 3_600_000;
/** Not at once, since it would slow down the start. */
const FOLDERS_FIRST_TENDED_MS = 60_000;

/** Makes the host's services and boots as soon as the shell is ready. */
export function startHost(options: HostOptions & { readonly launches: SecondLaunches }): void {
  const host: Host = createHost(options, () => bridgeEnvironmentOf(host));
  installLifecycle(host, options.launches);
  host.shell.app
    .ready()
    .then(() => checkFreeSpace(options.dataFolder))
    .then(() => boot(host, options.launches))
    .catch((error: unknown) => {
      // The user has quit while the first page was loading: that isn't a failed start.
      if (host.flags.isQuitting) return undefined;
      return failStart(host.shell, error, {
        report: () => reportFailedStart(host),
        cleanUp: host.shutdown.stopServices,
      });
    });
}

/** On a full disk Chromium takes the pages' storage for broken and empties it: projects, settings and drafts. */
async function checkFreeSpace(folder: string): Promise<void> {
  const file = path.join(folder, "room");
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(file, Buffer.alloc(NEEDED_BYTES));
  } catch (cause) {
    // The cause tells a full disk from a quota and from a folder without write access.
    throw new Error(`磁盘已满或文件夹无法写入，请处理后重新启动：${folder}\n${cause}`);
  } finally {
    await rm(file, { force: true }).catch(() => {}); // the next start writes over it
  }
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

function bridgeEnvironmentOf(host: Host): BridgeEnvironment {
  const { platform, absent } = bridgeEnvironment({
    platform: process.platform,
    shell: host.shell,
    isUpdaterTest: isUpdaterTest(),
    isDiagnosticsTest: host.settings.diagnosticsTest,
  });
  return { platform, absent: [...new Set([...absent, ...absentMembers(createChannels(host))])] };
}

function tendFolders(): void {
  tendTemporaryFolders().catch((error: unknown) => console.warn("temporary folders can't be tended:", error));
}

async function boot(host: Host, launches: SecondLaunches): Promise<void> {
  const { shell, flags, updates, windows } = host;
  void host.diagnostics.open().start(); // first, so that a failure of what follows is recorded
  if (process.platform === "win32") shell.app.setUserModelId?.("ai.orvane.ostrel");

  // The handlers are registered before the first window opens, so that its page finds all of them.
  registerIpc(shell.messages, host.trust, createChannels(host));

  await updates.connect();
  host.applicationMenu.buildMenu();
  // While the window's process starts, the pages are copied, and then the engine starts too.
  const pagesReady = pinRendererAssets(host.locations.assets).then((snapshot) => {
    host.pages.snapshot = snapshot;
    // The page asks for the engine again, and hears of a failure then.
    host.engine.ensureEngineReady().catch(() => {});
  });
  await Promise.all([pagesReady, windows.createWindow(undefined, { pagesReady })]);
  flags.bootComplete = true;
  host.memoryWatch.start();
  setTimeout(tendFolders, FOLDERS_FIRST_TENDED_MS).unref();
  setInterval(tendFolders, FOLDERS_TENDED_EVERY_MS).unref();

  if (launches.pending) {
    launches.pending = false;
    await windows.showPrimaryOstrelWindow();
  }
  await host.tray.createWindowsTray();
  updates.scheduleAutomaticCheck();
}
