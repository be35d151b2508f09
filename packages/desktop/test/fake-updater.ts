import { EventEmitter } from "node:events";
import type { CancelToken, Updater } from "@ostrel/shell/port";

/** The platform's updater, which a test answers and lets speak. */
export interface FakeUpdater extends Updater {
  /** The answer to the next checks. */
  found: unknown;
  feed: Parameters<Updater["setFeedURL"]>[0] | null;
  readonly calls: string[];
  allow: (url: string) => boolean;
  emit(event: string, value?: unknown): void;
  /** Ends the running download. */
  finish(error?: Error): void;
}

function fakeToken(): CancelToken & { onCancel: () => void } {
  let cancelled = false;
  return {
    get cancelled() {
      return cancelled;
    },
    onCancel() {},
    cancel() {
      cancelled = true;
      this.onCancel();
    },
  };
}

export function fakeUpdater(): FakeUpdater {
  const events = new EventEmitter();
  const listening: Pick<Updater, "on" | "off"> = Object(events);
  let finish = (_error?: Error) => {};
  return {
    autoDownload: true,
    autoInstallOnAppQuit: true,
    allowPrerelease: false,
    allowDowngrade: true,
    channel: null,
    requestHeaders: null,
    disableDifferentialDownload: false,
    disableWebInstaller: false,
    found: { isUpdateAvailable: true, updateInfo: { version: "1.1.0", releaseNotes: "Better" } },
    feed: null,
    calls: [],
    allow: () => true,
    setFeedURL(feed) {
      this.feed = feed;
    },
    async checkForUpdates() {
      this.calls.push("check");
      if (this.found instanceof Error) throw this.found;
      return this.found;
    },
    downloadUpdate() {
      this.calls.push("download");
      return new Promise<void>((resolve, reject) => {
        finish = (error) => (error ? reject(error) : resolve());
      });
    },
    finish: (error) => finish(error),
    quitAndInstall() {
      this.calls.push("install");
    },
    on: (event, listener) => listening.on(event, listener),
    off: (event, listener) => listening.off(event, listener),
    emit: (event, value) => void events.emit(event, value),
    createToken: fakeToken,
    filterRequests(allow) {
      this.allow = allow;
    },
    closeInstallServer() {
      this.calls.push("close");
    },
  };
}
