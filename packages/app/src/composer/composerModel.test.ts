import { describe, expect, test } from "vitest";
import {
  type ComposerFacts,
  isSendDisabled,
  nextHint,
  placeholderKey,
  readDraftKind,
  sendLabel,
} from "./composerModel";

const kindOf = (text: string, options: { goalDraft?: boolean; mode?: "code" | "doc" } = {}) =>
  readDraftKind(text, {
    goalDraft: options.goalDraft ?? false,
    mode: options.mode ?? "code",
    commands: [{ name: "review" }, { name: "login" }],
  });

function createFacts(text: string, change: Partial<ComposerFacts> = {}): ComposerFacts {
  return {
    text,
    attachmentCount: 0,
    kind: kindOf(text, change),
    hasSession: true,
    goalDraft: false,
    intent: undefined,
    busy: false,
    hasQueuedWork: false,
    isSessionBusy: false,
    isQueuePaused: false,
    readOnly: false,
    isSubmitting: false,
    isReadingFiles: false,
    isPlanPending: false,
    canDispatch: true,
    isConnected: true,
    hasModel: true,
    isPermissionBlocked: false,
    isUltraPending: false,
    ...change,
  };
}

describe("what stands in the field", () => {
  test("is a prompt, unless it begins with a known command", () => {
    expect(kindOf("/review it").engineCommand).toEqual({ name: "review", argument: "it" });
    for (const prompt of ["review", "/unknown it", "a /review"]) {
      expect(kindOf(prompt)).toMatchObject({ engineCommand: undefined, isCommandLike: false });
    }
    expect(kindOf("/review", { mode: "doc" }).engineCommand).toBeUndefined();
    expect(kindOf("/review", { goalDraft: true }).engineCommand).toBeUndefined();
  });

  test("may only switch spec mode", () => {
    expect(kindOf("/spec")).toMatchObject({ isBareSpecSwitch: true, isCommandLike: true });
    expect(kindOf("/spec add it")).toMatchObject({ isBareSpecSwitch: false, isCommandLike: false });
  });
});

describe("the send button", () => {
  test("works for a prompt, and without an agent for what needs none", () => {
    const away = { canDispatch: false, isConnected: false, hasModel: false, isPermissionBlocked: true };
    expect(isSendDisabled(createFacts("go"))).toBe(false);
    expect(isSendDisabled(createFacts("/spec", away))).toBe(false);
    expect(isSendDisabled(createFacts("/review", { hasModel: false }))).toBe(false);
    expect(isSendDisabled(createFacts("", { attachmentCount: 1 }))).toBe(false);
  });

  test.each([
    ["", {}],
    [" \n", {}],
    ["/login", {}],
    ["go", { isSubmitting: true }],
    ["go", { readOnly: true }],
    ["go", { isReadingFiles: true }],
    ["go", { isPlanPending: true }],
    ["go", { canDispatch: false }],
    ["go", { isConnected: false }],
    ["go", { hasModel: false }],
    ["go", { isPermissionBlocked: true }],
    ["go", { isUltraPending: true }],
    ["go", { goalDraft: true, busy: true }],
    ["", { goalDraft: true, attachmentCount: 1 }],
  ])("doesn't for %j with %o", (text, change) => {
    expect(isSendDisabled(createFacts(text, change))).toBe(true);
  });

  test("says whether the prompt will wait", () => {
    const label = (text: string, change?: Partial<ComposerFacts>) => sendLabel(createFacts(text, change)).testId;
    expect(label("go")).toBe("composer-send");
    expect(label("go", { busy: true })).toBe("composer-queue");
    expect(label("/spec", { busy: true })).toBe("composer-send");
    expect(label("go", { busy: true, isSubmitting: true })).toBe("composer-submitting");
  });
});

test("the hints take turns", () => {
  let previous = nextHint(() => 0);
  for (const random of [0, 0.99, 0.5, 0, 0.99]) {
    const next = nextHint(() => random);
    expect(next).not.toBe(previous);
    previous = next;
  }
  expect(placeholderKey(createFacts(""), previous)).toBe(previous);
  expect(placeholderKey(createFacts("", { isQueuePaused: true }), previous)).toBe("composer.queuePausedPlaceholder");
});
