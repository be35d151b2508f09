import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testStorage } from "../../../test/storage";
import { createPageClaims, RELOAD_MS } from "../../state/pageClaims";
import { promptStorageReady } from "../../state/promptStorage";
import { createPageStorage } from "../../util/storage";
import { composerDraftKey } from "../rules/preferences";
import { createWindowDrafts } from "./windowDrafts";

const PLACE = composerDraftKey("/work/wm.window-1", "ses_1");

beforeEach(() => localStorage.clear());

/** A window that shows the conversation. Its frame shares storage and locks with the others, as windows do. */
async function openWindow(own = testStorage()) {
  const frame = document.body.appendChild(document.createElement("iframe"));
  const page = frame.contentWindow;
  if (!page) throw new Error("No frame");
  const storage = createPageStorage(() => page.localStorage);
  const drafts = createWindowDrafts(storage, own, createPageClaims(page.navigator.locks), (listener) => {
    page.addEventListener("storage", (event) => listener(event.key, event));
    return () => {};
  });
  let leave = () => {};
  const window = {
    content: () => [drafts.read(PLACE).text, ...drafts.read(PLACE).files],
    write: (text: string, ...files: readonly string[]) => drafts.write(PLACE, { text, files }),
    leave: () => leave(),
    open() {
      leave();
      drafts.open(PLACE);
      leave = drafts.show(PLACE, () => drafts.open(PLACE));
      return window.content();
    },
    end: () => frame.remove(),
    async reload() {
      window.end();
      return openWindow(own);
    },
  };
  onTestFinished(window.end);
  // As in the application, the window has asked for all names before the composer is shown.
  await promptStorageReady;
  await page.navigator.locks.query();
  window.open();
  return window;
}

test.each([
  ["written on", "half a prompt, and more"],
  ["replaced", "something else"],
  ["deleted", ""],
])("a draft on show stays when another window's is %s, also over a reload of both", async (_, text) => {
  const [first, second] = [await openWindow(), await openWindow()];
  first.write("half a prompt", "ebb");
  expect(second.open()).toEqual([""]);
  second.write("half a prompt");
  second.write(text);
  const [one, other] = await Promise.all([first.reload(), second.reload()]);
  expect([one.content(), other.content()]).toEqual([["half a prompt", "ebb"], [text]]);
});

test("a draft that no window shows belongs to the next one that comes there with an empty field", async () => {
  const [first, second] = [await openWindow(), await openWindow()];
  first.write("half a prompt", "ebb");
  first.leave();
  expect(second.content()).toEqual([""]);
  expect(second.open()).toEqual(["half a prompt", "ebb"]);
  expect(first.open()).toEqual([""]);
  first.write("another");
  second.leave();
  expect(first.open()).toEqual(["another"]);
  first.write("");
  expect(first.content()).toEqual([""]);
  expect(first.open()).toEqual(["half a prompt", "ebb"]);
});

test("what a closed window has shown comes into an empty field, but not into one that was emptied since", async () => {
  const [first, second, third] = [await openWindow(), await openWindow(), await openWindow()];
  vi.useFakeTimers({ toFake: ["setTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  first.write("emptied soon");
  second.write("left behind", "ebb");
  await vi.advanceTimersByTimeAsync(RELOAD_MS);
  const reloaded = await second.reload();
  await vi.advanceTimersByTimeAsync(2 * RELOAD_MS);
  expect([reloaded.content(), third.content()]).toEqual([["left behind", "ebb"], [""]]);
  reloaded.end();
  const takeOver = async () => {
    first.write("");
    await vi.advanceTimersByTimeAsync(RELOAD_MS / 10);
    expect(third.content()).toEqual(["left behind", "ebb"]);
  };
  await vi.waitFor(takeOver, 60_000);
  expect(first.content()).toEqual([""]);
});

test("after a restart all drafts come back one after the other, the newest first", async () => {
  const text = "8=FIX\u00019=1\u00011798450124803-ya1p61";
  const stores = [testStorage(), testStorage()];
  const windows = await Promise.all(stores.map(openWindow));
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const [index, window] of windows.entries()) {
    vi.setSystemTime(index + 1_000);
    window.write(text, String(index));
  }
  // From before windows had drafts of their own.
  localStorage.setItem(PLACE, "a\u0001b\u00011798450124803-ya1p61\nprt_1");
  localStorage.setItem(`ostrel.draftAside.v1.${PLACE}`, "8=FIX\u000110=1\0\u00011798450124803-ya1p61");
  for (const window of windows) window.end();
  // The browser frees the locks of closed windows a little later.
  const names = stores.flatMap(({ content }) => Object.values(content));
  const held = async () => (await navigator.locks.query()).held?.filter(({ name = "" }) => names.includes(name));
  await expect.poll(held).toEqual([]);
  const next = await openWindow();
  const found: unknown[] = [];
  for (; next.content().join("") !== ""; next.open()) {
    found.push(next.content());
    next.write("");
  }
  expect(found).toEqual([
    [text, "1"],
    [text, "0"],
    ["a\u0001b", "1798450124803-ya1p61", "prt_1"],
    ["", "1798450124803-ya1p61"],
    ["8=FIX\u000110=1"],
  ]);
});

test("a start that reloads until its storage is complete is no reload of a window, which would wait for others", async () => {
  const own = testStorage();
  createWindowDrafts(testStorage(), own, undefined);
  expect(own.keys()).toEqual([]);
  await promptStorageReady;
  expect(own.keys()).toHaveLength(1);
});

test("a full storage keeps a draft as long as its window, and lets it go on in another one", async () => {
  const [first, second] = [await openWindow(), await openWindow()];
  second.write("written before");
  for (let size = 2 ** 23; size >= 1; size /= 2) {
    try {
      localStorage.setItem(`filler ${size}`, "x".repeat(size));
    } catch {
      // Nothing of this size fits any more.
    }
  }
  first.write("half a prompt", "ebb");
  first.leave();
  const reloaded = await first.reload();
  expect(reloaded.content()).toEqual(["half a prompt", "ebb"]);
  reloaded.write("");
  second.leave();
  expect(reloaded.open()).toEqual(["written before"]);
  expect(second.open()).toEqual([""]);
  reloaded.leave();
  expect(second.open()).toEqual(["written before"]);
});

test("where the storage is refused, a draft lives as long as its window", () => {
  vi.spyOn(globalThis, "localStorage", "get").mockImplementation(() => {
    throw new DOMException("Refused", "SecurityError");
  });
  onTestFinished(() => void vi.restoreAllMocks());
  const drafts = createWindowDrafts();
  drafts.write(PLACE, { text: "half a prompt", files: [] });
  expect(drafts.read(PLACE).text).toBe("half a prompt");
});

test("a draft that fits into no storage lives as long as its page", () => {
  const stores = [testStorage(), testStorage()] as const;
  const drafts = createWindowDrafts(...stores);
  drafts.write(PLACE, { text: "half", files: [] });
  for (const storage of stores) storage.refuseWrites();
  drafts.write(PLACE, { text: "half a prompt", files: [] });
  expect(drafts.open(PLACE).text).toBe("half a prompt");
});
