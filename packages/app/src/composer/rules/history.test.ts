import { describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import {
  COMPOSER_HISTORY_ENTRY_MAX_CHARS,
  type ComposerHistoryEntry,
  capHistory,
  createComposerHistory,
  IDLE_HISTORY_NAVIGATION,
  navigateComposerHistory,
  shouldRecallHistory,
} from "./history";

const entry = (id: string, text: string, createdAt: number): ComposerHistoryEntry => ({ id, text, createdAt });
const texts = (list: readonly ComposerHistoryEntry[]) => list.map(({ text }) => text);

describe("the prompts of a workspace", () => {
  test("a prompt and its message in the conversation are one, two equal prompts are two", () => {
    const { clock } = testPage();
    const history = createComposerHistory("/w", clock);
    history.append("same", 1_000);
    history.append("same", 2_000);
    expect(history.merge([entry("message:1", "same", 91_000)]).map(({ id }) => id.split(":")[0])).toEqual([
      "local",
      "message",
    ]);
    expect(history.merge([entry("message:2", "same", 300_000)])).toHaveLength(3);
    expect(history.append("x".repeat(COMPOSER_HISTORY_ENTRY_MAX_CHARS + 1))).toHaveLength(3);
  });

  test("windows keep each other's prompts", async () => {
    const { clock } = testPage();
    const [one, other] = [createComposerHistory("/w", clock), createComposerHistory("/w", clock)];
    one.append("from one", 1);
    other.append("from the other", 2);
    await clock.advance(250);
    expect(texts(createComposerHistory("/w", clock).read())).toEqual(["from one", "from the other"]);
    expect(createComposerHistory("/elsewhere", clock).read()).toEqual([]);
  });

  test("many workspaces leave room for drafts, also where earlier versions have filled the storage", () => {
    const prompts = [1, 2, 3, 4].map((time) => entry(`message:${time}`, "x".repeat(100_000), time));
    const keys = Array.from({ length: 12 }, (_, index) => encodeURIComponent(`["/w${index}"]`));
    const stored = Object.fromEntries(keys.map((key) => [`ostrel.composerHistory.v1.${key}`, prompts]));
    const { storage } = testPage({ storage: stored });
    expect(createComposerHistory("/w11").read()).toHaveLength(4);
    expect(Object.values(storage.content).join("").length).toBeLessThan(2_000_000);
  });

  test("the newest that fit are kept", () => {
    const many = Array.from({ length: 101 }, (_, index) => entry(`message:${index}`, `${index}`, index));
    expect(texts(capHistory(many))[0]).toBe("1");
    const large = "x".repeat(100_000);
    const list = [entry("a", "old and small", 0), ...[1, 2, 3, 4, 5, 6].map((time) => entry(`${time}`, large, time))];
    expect(capHistory(list).map(({ id }) => id)).toEqual(["2", "3", "4", "5", "6"]);
  });
});

test.each([
  ["the first line", {}, true],
  ["a later line", { isOnFirstLine: false }, false],
  ["a selection", { isSelecting: true }, false],
  ["Shift", { modified: true }, false],
  ["the menu", { menuOpen: true }, false],
  ["an input method", { composing: true }, false],
  ["the way down before any recall", { direction: "next" as const }, false],
  ["the way down while recalling", { direction: "next" as const, active: true, isOnFirstLine: false }, true],
])("an arrow key with %s recalls: %o %s", (_, change, expected) => {
  const where = { isOnFirstLine: true, isSelecting: false, direction: "previous" as const };
  const base = { ...where, active: false, menuOpen: false, composing: false, modified: false };
  expect(shouldRecallHistory({ ...base, ...change })).toBe(expected);
});

test("going back and forth ends at the draft", () => {
  const entries = [entry("1", "old", 1), entry("2", "new", 2)];
  let step = navigateComposerHistory(entries, "draft", IDLE_HISTORY_NAVIGATION, "previous");
  const seen = [step.value];
  for (const direction of ["previous", "previous", "next", "next"] as const) {
    step = navigateComposerHistory(entries, step.value, step.navigation, direction);
    seen.push(step.value);
  }
  expect(seen).toEqual(["new", "old", "old", "new", "draft"]);
  expect(step.navigation).toEqual(IDLE_HISTORY_NAVIGATION);
  expect(navigateComposerHistory(entries, "x", step.navigation, "next").handled).toBe(false);
});
