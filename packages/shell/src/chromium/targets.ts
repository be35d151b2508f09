import { chownSync, existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readlink } from "node:fs/promises";
import { join } from "node:path";
import { type Browser, type ProgramUser, type Session, startBrowser } from "./browser";
import type { DrivenPage } from "./pages";
import { isRunning } from "./programs";
import type { TargetInfo } from "./protocol";

export interface OpenTarget {
  session: Session;
  target: TargetInfo;
}
/** Knows to whom each target of a browser belongs. */
export interface TargetBook {
  take(session: Session, target: TargetInfo, parent: Session): void;
  /** Waits for the page whose first address ends with the token */
  expect(token: string, browser: Promise<Browser>): Promise<OpenTarget>;
  /** Gives a page this target, and the frames and windows that come from it */
  own(open: OpenTarget, page: DrivenPage): void;
}

const WANTED_TARGETS = [
  { type: "browser", exclude: true },
  { type: "browser_ui", exclude: true },
  { type: "tab", exclude: true },
  {},
];
/** A browser that has been told to end, or whose host has died, holds its profile a little longer. */
const PROFILE_WAIT_MS = 10_000;
const PROFILE_RETRY_MS = 50;
/** Only ends a wait that would never end: a first start on a busy machine can take half a minute. */
const TARGET_WAIT_MS = 60_000;
/** How long an unwanted window may take to request its address; some never do. */
const EMPTY_WINDOW_MS = 10_000;

/**
 * Settings of a new profile. Without them a bar that offers a translation covers pages in another language, and a
 * document that may not reach the network still has names looked up there, with whatever it writes into them.
 */
const SETTINGS = { translate: { enabled: false }, net: { network_prediction_options: 2 } };
/** Settings for all profiles of its folder. Without them Google Chrome downloads a language model of 4 GB into it. */
const FOLDER_SETTINGS = { optimization_guide: { gen_ai_local_foundational_model_settings: 1 } };

/** `application`: the browser has the application's own pages, which may read files. */
export function createTargetBook({ application }: { application: boolean }): TargetBook {
  const expected = new Map<string, (open: OpenTarget) => void>();
  const owners = new WeakMap<Session, DrivenPage>();
  const pages = new Map<string, DrivenPage>();
  return {
    take(session, target, parent) {
      const owner = owners.get(parent);
      const token = /#(\w+)$/.exec(target.url)?.[1] ?? "";
      const take = expected.get(token);
      if (owner && target.type === "iframe") {
        owners.set(session, owner);
        owner.attachFrame(session);
      } else if (take) {
        expected.delete(token);
        take({ session, target });
      } else if (target.type === "page") {
        refuseWindow(session, target, parent, (url) => pages.get(target.openerId ?? "")?.wish(url));
      } else resumeWorker(session, application);
    },
    async expect(token, browser) {
      const come = new Promise<OpenTarget>((resolve) => expected.set(token, resolve));
      let late: ReturnType<typeof setTimeout> | undefined;
      try {
        const { ended } = await browser;
        return await Promise.race([
          come,
          ended.then(() => Promise.reject(new Error("The browser has ended"))),
          new Promise<never>((_resolve, reject) => {
            late = setTimeout(() => reject(new Error("The browser opened no window")), TARGET_WAIT_MS);
          }),
        ]);
      } finally {
        clearTimeout(late);
        expected.delete(token);
      }
    },
    own({ session, target: { targetId } }, page) {
      owners.set(session, page);
      pages.set(targetId, page);
      void session.ended.then(() => pages.delete(targetId));
    },
  };
}

/** Lets a worker of any kind start. A shared one belongs to no page, and comes from the browser itself. */
function resumeWorker(session: Session, application: boolean): void {
  session.tell("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  if (application) {
    // A worker's requests can't be held, and one that was loaded from a file has no policy of its page.
    session.tell("Network.enable");
    session.tell("Network.setBlockedURLs", { urls: ["file://*"] });
  }
  session.tell("Runtime.runIfWaitingForDebugger");
}

export const profileArgument = (profile: string) => `--user-data-dir=${profile}`;

/** Starts a browser for a profile that may have been in use a moment ago, and attaches to all that it opens. */
export async function openBrowser(
  program: string,
  args: readonly string[],
  profile: string,
  book: TargetBook,
  user?: ProgramUser,
): Promise<Browser> {
  const deadline = Date.now() + 2 * PROFILE_WAIT_MS;
  for (;;) {
    await profileFree(profile);
    prepareProfile(profile, user);
    const browser = startBrowser(program, [...args, profileArgument(profile)], user);
    browser.onTarget(book.take);
    try {
      await browser.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: WANTED_TARGETS,
      });
      return browser;
    } catch (error) {
      // Tried again if another browser, which is about to end, had the profile; not if this one can't run at all.
      await browser.close();
      if (browser.failed || Date.now() > deadline) throw error;
    }
  }
}

/**
 * The last run's browser may still be ending. It would take the new window with it, and until its process has gone it
 * holds the storage: the new one's would stay empty. Its lock, which goes first, names the process: "HOST-PID". An old
 * lock doesn't matter.
 */
async function profileFree(profile: string): Promise<void> {
  const deadline = Date.now() + PROFILE_WAIT_MS;
  let pid = 0;
  while (Date.now() < deadline) {
    const lock = await readlink(join(profile, "SingletonLock")).catch(() => "");
    pid = Number(lock.slice(lock.lastIndexOf("-") + 1)) || pid;
    if (!pid || !isRunning(pid)) return;
    await new Promise((resolve) => setTimeout(resolve, PROFILE_RETRY_MS));
  }
}

function prepareProfile(profile: string, user?: ProgramUser): void {
  // Left behind by an earlier run, it would lead a test to a port that somebody else may have now.
  rmSync(join(profile, "DevToolsActivePort"), { force: true });
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  const common = join(profile, "Local State");
  if (existsSync(file)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(SETTINGS));
  writeFileSync(common, JSON.stringify(FOLDER_SETTINGS));
  if (user) for (const path of [profile, folder, file, common]) chownSync(path, user.uid, user.gid);
}

/**
 * Closes a window that a frame got in spite of everything, as soon as it has told the address that it was made for:
 * Chromium makes none that the frame's sandbox forbids. Nothing leaves it, and its opener lives on. Closed while it still
 * waits, it would stop the opener for good.
 */
function refuseWindow(
  session: Session,
  { targetId, openerId }: TargetInfo,
  parent: Session,
  tellWish: (url: string) => void,
): void {
  const close = () => parent.tell("Target.closeTarget", { targetId });
  if (!openerId) {
    // No page asked for this window: the browser opened it for something that was dropped on a page.
    close();
    return;
  }
  const stop = session.on("Fetch.requestPaused", ({ request }) => {
    stop();
    tellWish(request.url);
    close();
  });
  session.tell("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
  session.tell("Network.enable");
  session.tell("Network.emulateNetworkConditions", {
    offline: true,
    latency: 0,
    downloadThroughput: 0,
    uploadThroughput: 0,
  });
  session.tell("Runtime.runIfWaitingForDebugger");
  setTimeout(close, EMPTY_WINDOW_MS).unref();
}
