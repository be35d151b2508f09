import type { MessagePart } from "@ostrel/protocol/engine";
import { beforeEach, describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { SESSION, stateOf, testInstance } from "../../../test/sessionRecords";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { type ComposerAttachment, createAttachmentPart, mentionFileParts } from "../../thread/models/attachments";
import { EngineError } from "../../util/engineHttp";
import { chosenFilesOf, readComposerDraft, writeComposerDraft } from "./composerDraft";
import { withHistoricalDraftLock } from "./draftLock";
import type { HistoricalDraft, HistoricalDraftStore } from "./draftStore";
import {
  buildHistoricalDraft,
  findRetractableUserMessage,
  mergeDraftIntoComposer,
  readRecoverableDraft,
  restoreHistoricalDraft,
  retractWithDraftSaved,
  revertWithDraftSaved,
} from "./historicalDraft";
import { HistoricalDraftError, PromptRetractError } from "./historicalDraftError";

const DRAFT: HistoricalDraft = { directory: "/w", sessionID: "s", messageID: "msg_u", text: "hello", attachments: [] };

function createDraftStore(draft?: HistoricalDraft): HistoricalDraftStore & { content: HistoricalDraft | undefined } {
  const store = {
    content: draft,
    read: async () => store.content,
    save: async (next: HistoricalDraft) => {
      store.content = next;
    },
    remove: async () => {
      store.content = undefined;
    },
  };
  return store;
}

function picture(id: string, url: string): MessagePart {
  return { id, sessionID: "s", messageID: "msg_u", type: "file", mime: "image/png", url, filename: "a.png" };
}

beforeEach(() => {
  testPage();
});

describe("a prompt that is taken back", () => {
  /** The composer on show, empty unless the test says otherwise. */
  const shown = (text = "", revision = 1) => ({ text, attachments: [], pending: false, revision });

  test("is saved before the engine is asked, and gone once it stands in the composer", async () => {
    const store = createDraftStore();
    const outcome = await retractWithDraftSaved({
      draft: DRAFT,
      store,
      capture: () => shown(),
      isCurrent: () => true,
      retract: async () => {
        expect(store.content).toEqual(DRAFT);
        return { ...DRAFT, text: "hello, as the engine has it" };
      },
    });
    expect([outcome, store.content, readComposerDraft("/w", "s")]).toEqual([
      "restored",
      undefined,
      "hello, as the engine has it",
    ]);
  });

  test.each([
    ["the user has typed something", [shown(), shown("new", 2)], true],
    ["the user has typed and deleted something", [shown(), shown("", 3)], true],
    ["another conversation is on show", [shown(), shown()], false],
  ])("stays saved when %s", async (_, captures, isCurrent) => {
    const store = createDraftStore();
    const outcome = await retractWithDraftSaved({
      draft: DRAFT,
      store,
      capture: () => captures.shift() ?? shown(),
      isCurrent: () => isCurrent,
      retract: async () => DRAFT,
    });
    expect([outcome, store.content, readComposerDraft("/w", "s")]).toEqual(["retained", DRAFT, ""]);
  });

  test.each([
    ["conflict", undefined],
    ["not_found", DRAFT],
    ["remove_failed", DRAFT],
    ["unknown", DRAFT],
  ] as const)("and answered with %s is kept unless the engine still has the message", async (reason, kept) => {
    const store = createDraftStore();
    const retract = () => Promise.reject(new PromptRetractError(reason));
    const result = retractWithDraftSaved({
      draft: DRAFT,
      store,
      capture: () => shown(),
      isCurrent: () => true,
      retract,
    });
    await expect(result).rejects.toThrow(PromptRetractError);
    expect(store.content).toEqual(kept);
  });

  test("never replaces one that is still held", async () => {
    const held = { ...DRAFT, messageID: "msg_0" };
    const store = createDraftStore(held);
    const never = () => Promise.reject(new Error("asked"));
    const pending = new HistoricalDraftError("pending");
    const options = { draft: DRAFT, store, capture: () => shown(), isCurrent: () => true };
    await expect(retractWithDraftSaved({ ...options, retract: never })).rejects.toEqual(pending);
    await expect(revertWithDraftSaved({ ...options, revert: never })).rejects.toEqual(pending);
    expect(store.content).toBe(held);
  });

  test.each([
    ["refused", new EngineError("refused", "busy", { status: 409 }), undefined],
    ["not answered", new EngineError("timeout", ""), DRAFT],
  ])("is kept when going back was %s only if it may have happened", async (_, failure, kept) => {
    const store = createDraftStore();
    const revert = () => Promise.reject(failure);
    await expect(revertWithDraftSaved({ draft: DRAFT, store, capture: () => shown(), revert })).rejects.toBe(failure);
    expect(store.content).toEqual(kept);
  });

  test("waits for no other: a second operation is refused", async () => {
    const first = withHistoricalDraftLock("/w", "s", () => new Promise<void>((resolve) => setTimeout(resolve, 5)));
    await expect(restoreHistoricalDraft("/w", "s", { store: createDraftStore() })).rejects.toThrow("busy");
    await first;
  });
});

test("a held draft goes behind what the composer holds, once", async () => {
  writeComposerDraft("/w", "s", "typed");
  const store = createDraftStore(DRAFT);
  await restoreHistoricalDraft("/w", "s", { store });
  expect([readComposerDraft("/w", "s"), store.content]).toEqual(["typed\n\nhello", undefined]);
  const snapshot = { text: "typed\n\nhello", attachments: [], pending: false };
  expect(mergeDraftIntoComposer(snapshot, DRAFT).text).toBe("typed\n\nhello");
  expect(() => mergeDraftIntoComposer({ ...snapshot, pending: true }, DRAFT)).toThrow("busy");
  const files = (count: number, prefix: string) =>
    Array.from(
      { length: count },
      (_, index): ComposerAttachment => ({
        id: `${prefix}${index}`,
        name: "a.txt",
        mime: "text/plain",
        url: `file:///${prefix}${index}`,
        path: `/${prefix}${index}`,
      }),
    );
  expect(() =>
    mergeDraftIntoComposer({ ...snapshot, attachments: files(20, "a") }, { text: "", attachments: files(20, "b") }),
  ).toThrow("limit");
});

test.each([
  ["still in its place", "hello", undefined, false],
  ["taken back", "hello", "msg_u", true],
  ["still there with other words", "hell", undefined, true],
  ["gone", undefined, undefined, true],
])("the saved draft of a message that is %s after a restart", async (_, text, messageID, isOffered) => {
  const draft = { ...DRAFT, sessionID: SESSION };
  const parts = text === undefined ? {} : { msg_u: [textPart(text)] };
  const instance = testInstance({ parts, session: messageID ? { revert: { messageID } } : {} });
  const runtime = { store: { get: () => stateOf(instance, "/w") } } as EngineRuntime;
  const store = createDraftStore(draft);
  const offered = await readRecoverableDraft(runtime, "/w", SESSION, store);
  expect([offered, store.content]).toEqual(isOffered ? [draft, draft] : [undefined, undefined]);
});

describe("a message becomes a draft", () => {
  test("with its pictures and their sizes", () => {
    const { text, attachments } = buildHistoricalDraft("/w", "s", "msg_u", [
      textPart("look"),
      picture("p1", "data:image/png;base64,QUJD"),
      picture("p2", "data:image/png;base64,QUI="),
      picture("p3", "data:image/svg+xml,%3Csvg%3E"),
    ]);
    expect([text, attachments.map(({ size }) => size)]).toEqual(["look", [3, 2, 5]]);
  });

  test("with the files that it mentions as mentions", () => {
    const parts = [textPart("See @a.ts"), ...mentionFileParts("@a.ts", "/w", ["a.ts"])].map(
      (part, index) => ({ ...textPart(""), ...part, id: `p${index}` }) as MessagePart,
    );
    expect(buildHistoricalDraft("/w", "s", "msg_u", parts).attachments).toEqual([]);
    expect([...chosenFilesOf("/w")]).toEqual(["a.ts"]);
  });

  test("with files that its text doesn't name, and can be sent again", () => {
    const paths = ["docs/todo.md", "表.csv", "a.pdf", "a.docx", "page.html", "a.txt", "a.ts", "ebb.png", "Makefile"];
    const mentions = mentionFileParts(paths.map((path) => `@${path}`).join(" "), "/w", paths);
    const parts = mentions.map(
      (part, index): MessagePart => ({ ...textPart(""), ...part, id: `p${index}` }) as MessagePart,
    );
    const { attachments } = buildHistoricalDraft("/w", "s", "msg_u", parts);
    expect(attachments.map(({ name }) => name)).toEqual(paths);
    expect(attachments.filter((attachment) => !createAttachmentPart(attachment))).toEqual([]);
  });

  test("or not at all", () => {
    const broken = [picture("p1", "data:image/png;base64")];
    expect(() => buildHistoricalDraft("/w", "s", "msg_u", broken)).toThrow("attachment");
  });
});

describe("the last prompt can be taken back", () => {
  const prompt = userMessage("msg_u", 1);
  const { finish: _, ...reply } = answerMessage("msg_a", 2, { time: { created: 2 } });
  const find = (options: object = {}) =>
    findRetractableUserMessage({
      busy: true,
      blocked: false,
      messages: [prompt, reply],
      parts: partsIn("msg_u", textPart("hello")),
      sessionID: "ses_1",
      ...options,
    })?.id;

  test("until the model says or does something", () => {
    expect(find()).toBe("msg_u");
    const begun = { ...partsIn("msg_u", textPart("hello")), ...partsIn("msg_a", toolPart("bash")) };
    expect(find({ parts: begun })).toBeUndefined();
    expect(find({ messages: [prompt, { ...reply, finish: "stop" }] })).toBeUndefined();
    expect(find({ busy: false })).toBeUndefined();
    expect(find({ blocked: true })).toBeUndefined();
  });

  test("if all of it can go back into the composer", () => {
    const answer = textPart("yes", { metadata: { questionID: "q" } });
    expect(find({ parts: partsIn("msg_u", answer) })).toBeUndefined();
    expect(find({ parts: partsIn("msg_u", textPart("rule", { synthetic: true })) })).toBeUndefined();
    expect(find({ parts: {} })).toBeUndefined();
  });
});
