import { describe, expect, test } from "vitest";
import { type ComposerFacts, nextHint, placeholderKey, readDraftKind, sendLabel, sendObstacle } from "./composerModel";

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
    hasKnowledgeSelection: false,
    goalDraft: false,
    canSetGoal: true,
    isGoalActive: false,
    intent: undefined,
    busy: false,
    hasQueuedWork: false,
    isSessionBusy: false,
    isQueuePaused: false,
    readOnly: false,
    isSubmitting: false,
    isEditingHistory: false,
    isPlanPending: false,
    workObstacle: undefined,
    isConnected: true,
    hasModel: true,
    permission: "ready",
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

describe("what is in the way of sending", () => {
  test("is nothing for a prompt, or for a command that needs neither agent nor model", () => {
    const away = { workObstacle: "checking", isConnected: false, hasModel: false, permission: "pending" } as const;
    expect(sendObstacle(createFacts("go"))).toBeUndefined();
    expect(sendObstacle(createFacts("/spec", away))).toBeUndefined();
    expect(sendObstacle(createFacts("/review", { hasModel: false }))).toBeUndefined();
    expect(sendObstacle(createFacts("", { attachmentCount: 1 }))).toBeUndefined();
  });

  test.each<[string, Partial<ComposerFacts>, string]>([
    ["", {}, "empty "],
    [" \n", {}, "empty "],
    ["/login", {}, "action composer.accountMenuOnly"],
    ["go", { readOnly: true }, "action composer.readOnly"],
    ["go", { isPlanPending: true }, "action composer.planPending"],
    ["go", { hasModel: false }, "action compact.noModel"],
    ["go", { workObstacle: "signed-out" }, "action login.recovery.auth"],
    ["go", { workObstacle: "checking" }, "passing composer.modelsUnavailable"],
    ["go", { isConnected: false }, "passing request.failure.connection"],
    ["go", { permission: "pending" }, "passing composer.permission.readFailed"],
    ["go", { isUltraPending: true }, "passing workflow.ultraFailed"],
    ["go", { goalDraft: true, busy: true }, "action composer.workflow.goalBusy"],
    ["", { goalDraft: true, attachmentCount: 1 }, "action composer.workflow.goalLength"],
    ["/review", { attachmentCount: 1 }, "action composer.attachmentCommandConflict"],
    ["/spec it", { isGoalActive: true }, "action composer.workflow.pauseGoalForSpec"],
  ])("with %j and %o is %j", (text, change, expected) => {
    const { kind, notice = "" } = sendObstacle(createFacts(text, change)) ?? {};
    expect(`${kind} ${typeof notice === "string" ? notice : notice.key}`).toBe(expected);
  });
});

describe("the send button", () => {
  test("says whether the prompt will wait", () => {
    const label = (text: string, change?: Partial<ComposerFacts>) => sendLabel(createFacts(text, change)).testId;
    expect(label("go")).toBe("composer-send");
    expect(label("go", { busy: true })).toBe("composer-queue");
    expect(label("/spec", { busy: true })).toBe("composer-send");
    expect(label("", { busy: true, isSubmitting: true })).toBe("composer-submitting");
    expect(label("next", { isSubmitting: true })).toBe("composer-queue");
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
