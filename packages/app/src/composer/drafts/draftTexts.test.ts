import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { testStorage } from "../../../test/storage";
import { composerDraftKey } from "../rules/preferences";
import { createDraftTexts } from "./draftTexts";

const DRAFT = composerDraftKey("/work", "ses_1");

/** Windows over one storage: each hears what the others change there. */
function openWindows(count: number) {
  const storage = testStorage();
  const listeners: ((key: string) => void)[] = [];
  return Array.from({ length: count }, (_, index) => {
    const tell = (key: string) => {
      for (const [at, listener] of listeners.entries()) if (at !== index) queueMicrotask(() => listener(key));
      return true;
    };
    const shared = {
      read: storage.read,
      write: (key: string, value: string) => storage.write(key, value) && tell(key),
      remove: (key: string) => storage.read(key) === undefined || (storage.remove(key) && tell(key)),
    };
    return createDraftTexts(shared, testStorage(), (listener) => {
      listeners[index] = listener;
      return () => {};
    });
  });
}

test("what one window has written outlives what another one writes in its own draft of the conversation", async () => {
  const [first, second, restarted] = openWindows(3);
  second?.show(DRAFT, () => "");
  const leave = first?.show(DRAFT, () => "from the first");
  first?.write(DRAFT, "from the first");
  await settle();
  leave?.();
  second?.write(DRAFT, "from the second");
  await settle();
  expect([first?.read(DRAFT), second?.read(DRAFT)]).toEqual(["from the first", "from the second"]);
  second?.write(DRAFT, "");
  await settle();
  expect([first, second, restarted].map((each) => each?.read(DRAFT))).toEqual(["from the first", "", "from the first"]);
});

test("a draft that is finished in another window isn't kept here", async () => {
  const [first, second] = openWindows(2);
  first?.write(DRAFT, "half");
  await settle();
  second?.show(DRAFT, () => "half a prompt");
  second?.write(DRAFT, "half a prompt");
  await settle();
  expect(first?.read(DRAFT)).toBe("half a prompt");
  second?.write(DRAFT, "");
  await settle();
  expect(first?.read(DRAFT)).toBe("");
});
