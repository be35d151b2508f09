import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { testStorage } from "../../../test/storage";
import { createDraftTexts, FILES_MARK } from "./draftTexts";

const DRAFT = "draft";

type OnChange = NonNullable<Parameters<typeof createDraftTexts>[2]>;

/** Windows over one storage, whose composers show the draft: each hears what the others change there. */
function openWindows(count: number) {
  const storage = testStorage();
  const listeners: Parameters<OnChange>[0][] = [];
  return Array.from({ length: count }, (_, index) => {
    const change = (key: string, newValue: string | null, act: () => boolean) => {
      const oldValue = storage.getItem(key);
      const isDone = act();
      for (const [at, listener] of listeners.entries()) {
        if (at !== index && oldValue !== newValue) queueMicrotask(() => listener(key, { oldValue, newValue }));
      }
      return isDone;
    };
    const shared = {
      read: storage.read,
      write: (key: string, value: string) => change(key, value, () => storage.write(key, value)),
      remove: (key: string) => change(key, null, () => storage.remove(key)),
    };
    const texts = createDraftTexts(shared, testStorage(), (listener) => {
      listeners[index] = listener;
      return () => {};
    });
    let leave = () => {};
    const window = {
      read: () => texts.read(DRAFT),
      write: (text: string) => texts.write(DRAFT, text),
      /** Elsewhere and back. */
      comeBack() {
        leave();
        leave = texts.show(DRAFT, () => {});
      },
      async type(text: string) {
        for (let end = 1; end <= text.length; end += 1) {
          texts.write(DRAFT, text.slice(0, end));
          await settle();
        }
      },
    };
    window.comeBack();
    return window;
  });
}

function openTwo() {
  const [first, second] = openWindows(2);
  if (!first || !second) throw new Error("No windows");
  return { first, second };
}

test("a window without words of its own shows what another one has left, and its letters take nothing away", async () => {
  const { first, second } = openTwo();
  await second.type("left by the second");
  await first.type("x");
  second.comeBack();
  expect([first.read(), second.read()]).toEqual(["x", "left by the second"]);
  first.write("");
  await settle();
  first.comeBack();
  expect([first.read(), second.read()]).toEqual(["left by the second", "left by the second"]);
});

test.each([
  ["ship it", "ship it", ""],
  ["ship it", "ship it now", "ship it"],
  [`${FILES_MARK}ebb`, `look${FILES_MARK}ebb`, ""],
])("of %j another window sends %j: %j is left, and only where it was written", async (written, sent, left) => {
  const { first, second } = openTwo();
  first.write(written);
  await settle();
  second.comeBack();
  second.write(sent);
  await settle();
  second.write("");
  await settle();
  expect(first.read()).toBe(left);
  for (const window of [first, second]) window.comeBack();
  expect([first.read(), second.read()]).toEqual([left, ""]);
});

test("a draft that goes on in another window isn't kept where it was only read", async () => {
  const { first, second } = openTwo();
  await first.type("half");
  second.comeBack();
  await first.type("half a prompt");
  first.write("");
  await settle();
  second.comeBack();
  expect(second.read()).toBe("");
});
