import { beforeEach, expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import type { HistoricalDraft, HistoricalDraftStore } from "../../composer/drafts/draftStore";
import { HistoricalDraftError, PromptRetractError } from "../../composer/drafts/historicalDraftError";
import { EngineError } from "../../util/engineHttp";
import { buildEditedRequest, isSameMessage, lastMessageEditMode, saveDraftAndMutate, withMeantFiles } from "./resend";

const last = userMessage("msg_u", 2, { agent: "build", model: { providerID: "lyra", modelID: "lyra-2" } });
const draft: HistoricalDraft = {
  directory: "/work",
  sessionID: "ses_1",
  messageID: "msg_u",
  text: "Count again",
  attachments: [],
};

const facts = {
  messageID: "msg_u",
  sessionID: "ses_1",
  messages: [userMessage("msg_0", 1), last],
  parts: partsIn("msg_u", textPart("Count")),
  status: "idle",
  ready: true,
  blocked: false,
};
const begun = {
  messages: [...facts.messages, answerMessage("msg_a", 3)],
  parts: { ...facts.parts, ...partsIn("msg_a", toolPart("read")) },
};

test.each([
  ["idle: the conversation goes back", {}, "revert"],
  ["busy: the prompt still waits", { status: "busy" }, "retract"],
  ["busy, and the model has begun", { status: "busy", ...begun }, undefined],
  ["over, with an answer", begun, "revert"],
  ["an earlier prompt", { messageID: "msg_0" }, undefined],
  ["something else waits", { blocked: true }, undefined],
  ["a text of the system", { parts: partsIn("msg_u", textPart("x", { synthetic: true })) }, undefined],
])("the last message can be edited: %s", (_, change, mode) => {
  expect(lastMessageEditMode({ ...facts, ...change })).toBe(mode);
});

test("the edited prompt goes out as the first one did", () => {
  expect(buildEditedRequest(last, draft)).toEqual({
    agent: "build",
    model: { providerID: "lyra", modelID: "lyra-2" },
    parts: [{ type: "text", text: "Count again" }],
  });
  expect(() => buildEditedRequest(last, { ...draft, text: " " })).toThrow("消息不能为空");
  expect(() => buildEditedRequest(last, { ...draft, messageID: "msg_0" })).toThrow("消息归属已变化");
});

test("a file that the edited prompt no longer names stays behind, attached ones go along", () => {
  const attachments = ["pay.xlsx", "a.ts", "b.pdf"].map((name) => ({ id: name, name, mime: "", url: "" }));
  const parts = [textPart("See @pay.xlsx and @a.ts")];
  const edited = withMeantFiles({ parts }, { ...draft, text: "See @a.ts, please", attachments });
  expect(edited.attachments.map(({ name }) => name)).toEqual(["a.ts", "b.pdf"]);
});

test("the end of a turn leaves its message the same", () => {
  const snapshot = { message: last, parts: [textPart("Count")] };
  const isSame = (message: object, text = "Count") =>
    isSameMessage(snapshot, [{ ...last, ...message }], { [last.id]: [textPart(text)] });
  expect(isSame({ summary: { diffs: [] } })).toBe(true);
  expect([isSame({ agent: "plan" }), isSame({}, "Count on")]).toEqual([false, false]);
});

let stored: HistoricalDraft | undefined;
const store: HistoricalDraftStore = {
  read: async () => stored,
  save: async (next) => {
    stored = next;
  },
  remove: async () => {
    stored = undefined;
  },
};
const nothing = async () => {};
const run = (parts: Partial<Parameters<typeof saveDraftAndMutate>[0]>) =>
  saveDraftAndMutate({ draft, store, validate: () => {}, mutate: nothing, enqueue: () => true, ...parts });
beforeEach(() => {
  stored = undefined;
});

test("the new text is kept until it is on its way", async () => {
  await expect(run({ enqueue: () => false })).resolves.toBe("retained");
  expect(stored).toEqual(draft);
  await expect(run({})).rejects.toEqual(new HistoricalDraftError("pending"));
  stored = undefined;
  await expect(run({})).resolves.toBe("queued");
  expect(stored).toBeUndefined();
});

test("after a failure the text stays, unless the message surely does", async () => {
  const fail = (error: Error) => run({ mutate: () => Promise.reject(error) }).catch(() => {});
  for (const refusal of [new PromptRetractError("conflict"), new EngineError("refused", "", { status: 409 })]) {
    await fail(refusal);
    expect(stored).toBeUndefined();
  }
  for (const unclear of [new PromptRetractError("unknown"), new EngineError("timeout", "")]) {
    stored = undefined;
    await fail(unclear);
    expect(stored).toEqual(draft);
  }
});
