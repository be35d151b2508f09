import { existsSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import type { Dialogs, Download, SaveQuestion, Window } from "../port";
import type { Browser } from "./browser";
import type { Events } from "./protocol";

export interface DownloadParts {
  browser: Browser;
  /** Where downloads wait, under random names, until the user has chosen a place */
  folder: string;
  dialogs: Dialogs | undefined;
  rules(): { download(item: Download): SaveQuestion | null } | undefined;
  source(frameId: string): { window: Window; id: number; gesture: boolean } | undefined;
}
type Outcome = Awaited<Download["done"]>;

const REFUSED: Outcome = { completed: false, cancelled: true, path: "" };

/** Asks the rules about each download of a browser, and the user for its place. */
export async function createDownloads({ browser, folder, dialogs, rules, source }: DownloadParts): Promise<void> {
  const waiting = new Map<string, (completed: boolean) => void>();
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    if (state === "inProgress") return;
    waiting.get(guid)?.(state === "completed");
    waiting.delete(guid);
  });
  browser.on("Browser.downloadWillBegin", (begun) => void take(begun));
  void browser.ended.then(() => {
    for (const settle of waiting.values()) settle(false);
  });

  async function take({ guid, url, frameId, suggestedFilename: name }: Events["Browser.downloadWillBegin"]) {
    const ended = new Promise<boolean>((resolve) => waiting.set(guid, resolve));
    let settle: (outcome: Outcome) => void = () => {};
    const done = new Promise<Outcome>((resolve) => {
      settle = resolve;
    });
    const from = source(frameId);
    const question = from && rules()?.download({ guest: from.id, url, name, gesture: from.gesture, done });
    const path = question ? await choosePlace(from.window, question) : null;
    const file = join(folder, guid);
    if (path === null) browser.tell("Browser.cancelDownload", { guid });
    const completed = await ended;
    try {
      if (path === null) settle(REFUSED);
      else if (!completed) settle({ completed: false, cancelled: false, path });
      else {
        await mkdir(dirname(path), { recursive: true }); // there may be no downloads folder yet
        await copyFile(file, path);
        settle({ completed: true, cancelled: false, path });
      }
    } catch {
      settle({ completed: false, cancelled: false, path: path ?? "" });
    } finally {
      await rm(file, { force: true }).catch(() => {}); // it goes with its folder
    }
  }

  /** Without a dialog it is the proposed place, under a name that is free. */
  async function choosePlace(window: Window, question: SaveQuestion): Promise<string | null> {
    if (dialogs) return dialogs.save(window, question).catch(() => null);
    const end = extname(question.path);
    const start = question.path.slice(0, question.path.length - end.length);
    let path = question.path;
    for (let count = 1; existsSync(path); count += 1) path = `${start} (${count})${end}`;
    return path;
  }

  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });
}
