import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { answerMessage, toolPart, userMessage } from "../../../test/records";
import { setLocale } from "../../i18n/translate";
import type { SpecAction } from "../../thread/models/specAction";
import { type ArchiveExitState, archivedChangePath, createSpecArchiveExitDetector } from "./archiveExit";
import { restoreRefinementDraft, storeRefinementDraft } from "./refinementDraft";
import { createSpecEntryStore } from "./specEntry";
import { isSpecChangePath, requestSpecSubmit } from "./specRequests";
import {
  buildSpecActionPromptBlock,
  mergeRefineIntoDraft,
  specActionPrompt,
  stripLegacySpecActionBlock,
} from "./specTexts";

const ACTION: SpecAction = {
  directory: "/w",
  sessionID: "ses_1",
  slug: "new-thing",
  changePath: "specs/changes/new-thing",
  revision: "a".repeat(64),
  action: "refine",
};
const PROMPT = specActionPrompt(ACTION);
const BLOCK = buildSpecActionPromptBlock(ACTION);

describe("a refinement", () => {
  test.each([
    ["", PROMPT],
    ["typed", `${PROMPT}\n\ntyped`],
    [`${PROMPT} faster`, `${PROMPT} faster`],
    [`${BLOCK}\n\ntyped`, `${PROMPT}\n\ntyped`],
    [`${BLOCK.replace("变更", "更")}\n\ntyped`, undefined],
  ])("begins the draft %j once", (draft, expected) => {
    expect(mergeRefineIntoDraft(draft, ACTION)?.text).toBe(expected);
  });

  test("takes the place of an earlier one, and keeps what the user has added to that", () => {
    const other: SpecAction = { ...ACTION, title: "Other" };
    expect(mergeRefineIntoDraft(`${PROMPT} faster`, other, PROMPT)?.text).toBe(`${specActionPrompt(other)} faster`);
  });

  test("goes along only while the draft begins with it, in whatever language", () => {
    testPage();
    storeRefinementDraft("/w", "ses_1", `${PROMPT}x`, ACTION);
    expect(restoreRefinementDraft("/w", "ses_1", `${PROMPT}x`)?.detail).toEqual(ACTION);
    // Another window with another draft leaves the stored action alone.
    restoreRefinementDraft("/w", "ses_1", "");
    storeRefinementDraft("/w", "ses_1", "typed", undefined);
    setLocale("en");
    expect(specActionPrompt(ACTION)).toContain("change the plan “new-thing”");
    expect(restoreRefinementDraft("/w", "ses_1", `${PROMPT}x`)?.detail).toEqual(ACTION);
    setLocale("zh-CN");
    storeRefinementDraft("/w", "ses_1", "something else", ACTION);
    expect(restoreRefinementDraft("/w", "ses_1", "something else")).toBeUndefined();
  });
});

test("only an untouched block of an older version is cut out of a draft", () => {
  expect(stripLegacySpecActionBlock(`${BLOCK}\n\ntyped`)).toBe("typed");
  for (const draft of [`typed\n${BLOCK}`, `${BLOCK}typed`, `${BLOCK}\n\n${BLOCK}`]) {
    expect(stripLegacySpecActionBlock(draft)).toBe(draft);
  }
});

test("an action without a composer is refused, not lost", () => {
  testPage();
  expect(requestSpecSubmit({ ...ACTION, action: "implement" })).toEqual({ status: "rejected", reason: "unavailable" });
  expect(requestSpecSubmit(ACTION)).toEqual({ status: "rejected", reason: "invalid" });
});

test.each([
  ["specs/changes/a-b", true],
  ["specs/changes/archive/2024-01-02-a-b", true],
  ["specs/changes/archive", false],
  ["specs/changes/../x", false],
  ["/specs/changes/a", false],
])("%s is a change: %s", (path, expected) => {
  expect(isSpecChangePath(path)).toBe(expected);
});

const NOW = Date.parse("2024-03-05T12:00:00Z");
const ARCHIVED = "specs/changes/archive/2024-03-05-new-thing";

test.each([
  [`/w/${ARCHIVED}`, ARCHIVED],
  ["C:\\w\\specs\\changes\\archive\\2024-03-05-a", undefined],
  [ARCHIVED.replace("03-05", "02-30"), undefined],
  [ARCHIVED.replace("03-05", "03-06"), undefined],
  ["specs/changes/new-thing", undefined],
])("%s is the archived change %s", (path, expected) => {
  expect(archivedChangePath(path, "/w", NOW)).toBe(expected);
});

describe("spec mode ends", () => {
  const archive = (slug = "new-thing", output: object = {}): MessagePart =>
    toolPart("spec", {
      input: { command: "archive", change: slug },
      metadata: { merged: true },
      output: JSON.stringify({ archivedTo: `/w/${ARCHIVED}`, ...output }),
      time: { start: 20, end: 30 },
    });
  const status = (...slugs: readonly string[]): MessagePart =>
    toolPart("spec", {
      input: { command: "status" },
      output: JSON.stringify({ activeChanges: slugs.map((slug) => ({ slug })) }),
    });
  const MESSAGES: readonly MessageInfo[] = [
    userMessage("msg_u", 10),
    answerMessage("msg_a", 15, { time: { created: 15, completed: 40 } }),
  ];
  const detect = (parts: readonly MessagePart[], change: Partial<ArchiveExitState> = {}) =>
    createSpecArchiveExitDetector()({
      directory: "/w",
      sessionID: "ses_1",
      entry: { directory: "/w", sessionID: "ses_1", epoch: "e", enteredAt: 5 },
      messages: MESSAGES,
      parts: { msg_a: parts },
      status: "idle",
      hydrated: true,
      queued: false,
      approvalPending: false,
      goalActive: false,
      now: NOW,
      ...change,
    })?.receiptID;

  test("when the last change was archived", () => {
    expect(detect([archive()])).toBe("msg_a:prt_1");
    expect(detect([status("new-thing"), archive()])).toBe("msg_a:prt_1");
  });

  test.each([
    ["another change is open", [status("new-thing", "other"), archive()], {}],
    ["one was opened afterwards", [archive(), status("other")], {}],
    ["the change was given up", [archive("new-thing", { abandoned: true })], {}],
    ["it went elsewhere", [archive("new-thing", { archivedTo: "/elsewhere" })], {}],
    ["the agent still works", [archive()], { status: "busy" }],
    ["prompts wait", [archive()], { queued: true }],
    [
      "it happened before spec mode began",
      [archive()],
      { entry: { directory: "/w", sessionID: "ses_1", epoch: "e", enteredAt: 25 } },
    ],
  ] as const)("not when %s", (_, parts, change) => {
    expect(detect(parts, change)).toBeUndefined();
  });

  test("once for each time it was entered", () => {
    testPage();
    const entries = createSpecEntryStore();
    const { epoch } = entries.mark("/w", "ses_1");
    expect(entries.consume("/w", "ses_1", "older", "r")).toBe(false);
    expect(entries.consume("/w", "ses_1", epoch, "r")).toBe(true);
    expect(createSpecEntryStore().consume("/w", "ses_1", epoch, "r")).toBe(false);
  });
});
