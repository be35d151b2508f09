import { createRequire } from "node:module";
import { join } from "node:path";
import type { Updater } from "../port";
import { giveUpdaterConfig } from "./updater-config";

export function openUpdater(dataFolder: () => string): Updater {
  // The package makes its updater on first use, behind a name that `import` doesn't see.
  const load = createRequire(import.meta.url);
  const { autoUpdater, CancellationToken }: typeof import("electron-updater") = load("electron-updater");
  const events: Pick<Updater, "on" | "off"> = load("electron-updater").autoUpdater;
  autoUpdater.logger = null;
  let headers: Updater["requestHeaders"] = null;
  return {
    get autoDownload() {
      return autoUpdater.autoDownload;
    },
    set autoDownload(value) {
      autoUpdater.autoDownload = value;
    },
    get autoInstallOnAppQuit() {
      return autoUpdater.autoInstallOnAppQuit;
    },
    set autoInstallOnAppQuit(value) {
      autoUpdater.autoInstallOnAppQuit = value;
    },
    get allowPrerelease() {
      return autoUpdater.allowPrerelease;
    },
    set allowPrerelease(value) {
      autoUpdater.allowPrerelease = value;
    },
    get allowDowngrade() {
      return autoUpdater.allowDowngrade;
    },
    set allowDowngrade(value) {
      autoUpdater.allowDowngrade = value;
    },
    get channel() {
      return autoUpdater.channel;
    },
    set channel(value) {
      autoUpdater.channel = value;
    },
    get requestHeaders() {
      return headers;
    },
    set requestHeaders(value) {
      headers = value;
      autoUpdater.requestHeaders = value;
    },
    get disableDifferentialDownload() {
      return autoUpdater.disableDifferentialDownload;
    },
    set disableDifferentialDownload(value) {
      autoUpdater.disableDifferentialDownload = value;
    },
    get disableWebInstaller() {
      return autoUpdater.disableWebInstaller;
    },
    set disableWebInstaller(value) {
      autoUpdater.disableWebInstaller = value;
    },
    setFeedURL(feed) {
      giveUpdaterConfig(autoUpdater, join(process.resourcesPath, "app-update.yml"), dataFolder());
      autoUpdater.setFeedURL(feed);
    },
    checkForUpdates: () => autoUpdater.checkForUpdates(),
    downloadUpdate: (token) => autoUpdater.downloadUpdate(token instanceof CancellationToken ? token : undefined),
    quitAndInstall: (silent, runAfter) => autoUpdater.quitAndInstall(silent, runAfter),
    on: (event, listener) => events.on(event, listener),
    off: (event, listener) => events.off(event, listener),
    createToken: () => new CancellationToken(),
    filterRequests: (allow) =>
      autoUpdater.netSession.webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !allow(url) })),
    closeInstallServer() {
      // Only the macOS updater has one, and its types keep it private.
      const { closeServerIfExists }: { closeServerIfExists?: () => void } = Object(autoUpdater);
      closeServerIfExists?.call(autoUpdater);
    },
  };
}
