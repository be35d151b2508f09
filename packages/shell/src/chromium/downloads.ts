import { constants, copyFile, mkdir, rm } from "node:fs/promises";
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
        settle({ completed: true, cancelled: false, path: await copyTo(path, file) });
      }
    } catch {
      settle({ completed: false, cancelled: false, path: path ?? "" });
    } finally {
      await rm(file, { force: true }).catch(() => {}); // it goes with its folder
    }
  }

  const choosePlace = async (window: Window, question: SaveQuestion): Promise<string | null> =>
    dialogs ? dialogs.save(window, question).catch(() => null) : question.path;

  /** Without a dialog nobody agreed to replace a file: then the copy gets a name that is free. */
  async function copyTo(place: string, file: string): Promise<string> {
    const end = extname(place);
    const start = place.slice(0, place.length - end.length);
    for (let count = 0; ; count += 1) {
      const path = count === 0 ? place : `${start} (${count})${end}`;
      try {
        await copyFile(file, path, dialogs ? 0 : constants.COPYFILE_EXCL);
        return path;
      } catch (error) {
        if (!(error instanceof Error && "code" in error && error.code === "EEXIST")) throw error;
      }
    }
  }

  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });
}
