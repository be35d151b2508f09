import { EventEmitter } from "node:events";
import { abortableWait } from "@ostrel/protocol/async";
import type { SelfUpdater } from "./update-parts";

const STEP_MS = 1_200;
const UPDATE = { version: "0.2.1", releaseNotes: "更新内容\n- 自动检测新版本\n- 点击版本按钮查看发版说明" } as const;

/** An updater that finds, loads and "installs" one fixed version without any network. */
export function createUpdaterE2EAdapter() {
  const events = new EventEmitter();
  const listening: Pick<SelfUpdater, "on" | "off"> = Object(events);
  const calls = { check: 0, download: 0, install: 0 };
  const transitions: Readonly<Record<string, readonly [event: string, value?: unknown]>> = {
    idle: ["update-not-available"],
    checking: ["checking-for-update"],
    available: ["update-available", UPDATE],
    downloading: ["download-progress", { percent: 47 }],
    downloaded: ["update-downloaded", UPDATE],
    error: ["error", Object.assign(new Error("controlled updater failure"), { code: "E2E_CONTROLLED" })],
  };
  const updater: SelfUpdater = {
    autoDownload: false,
    autoInstallOnAppQuit: false,
    allowPrerelease: false,
    on: (event, listener) => listening.on(event, listener),
    off: (event, listener) => listening.off(event, listener),
    async checkForUpdates() {
      calls.check += 1;
      events.emit("checking-for-update");
      events.emit("update-available", UPDATE);
      return { isUpdateAvailable: true, updateInfo: UPDATE, versionInfo: UPDATE };
    },
    async downloadUpdate() {
      calls.download += 1;
      for (const percent of [5, 47, 88]) {
        await abortableWait(STEP_MS);
        events.emit("download-progress", { percent });
      }
      await abortableWait(STEP_MS);
      events.emit("update-downloaded", UPDATE);
    },
  };
  return {
    updater,
    async install(): Promise<void> {
      calls.install += 1;
    },
    /** Reports one thing at once, as the platform's updater would. */
    inject(name: unknown): true {
      const transition = typeof name === "string" && Object.hasOwn(transitions, name) ? transitions[name] : undefined;
      if (!transition) throw new TypeError("unsupported updater E2E transition");
      events.emit(...transition);
      return true;
    },
    snapshot: () => ({ ...calls }),
  };
}
