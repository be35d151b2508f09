import type { MessagePart, PromptPart } from "@ostrel/protocol/engine";
import { beforeEach, expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import type { HistoricalDraft, HistoricalDraftStore } from "../../composer/drafts/draftStore";
import { buildHistoricalDraft } from "../../composer/drafts/historicalDraft";
import { HistoricalDraftError, PromptRetractError } from "../../composer/drafts/historicalDraftError";
import { createAttachmentPart, mentionFileParts } from "../../thread/models/attachments";
import { EngineError } from "../../util/engineHttp";
import { buildEditedRequest, isSameMessage, lastMessageEditMode, saveDraftAndMutate } from "./resend";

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
  const sent = { message: last, parts: [textPart("Count")] };
  expect(buildEditedRequest(sent, draft)).toEqual({
    agent: "build",
    model: { providerID: "lyra", modelID: "lyra-2" },
    parts: [{ type: "text", text: "Count again" }],
  });
  expect(() => buildEditedRequest(sent, { ...draft, text: " " })).toThrow("消息不能为空");
  expect(() => buildEditedRequest(sent, { ...draft, messageID: "msg_0" })).toThrow("消息归属已变化");
});

const attach = (path: string) => {
  const name = path.slice(path.lastIndexOf("/") + 1);
  return createAttachmentPart({ id: "", name, mime: "application/pdf", url: "", path });
};

test.each([
  ["See @docs/工资 表.xlsx and @a.ts", "See @a.ts, please", ["a.ts"]],
  ["See @a.ts and @a.ts.bak, and @a.ts again", "See @a.ts.bak", ["a.ts.bak"]],
  ["See @a.ts and @a.ts.bak, and @a.ts again", "See @a.ts again", ["a.ts"]],
  ["See @pay.pdf", "See", []],
])("%j becomes %j with the files that it still mentions, and with all attached ones", (before, after, named) => {
  const mentions = mentionFileParts(before, "/work", ["docs/工资 表.xlsx", "a.ts", "a.ts.bak", "pay.pdf"]);
  const picture: PromptPart = { type: "file", mime: "image/png", url: "data:image/png;base64,AA==", filename: "a.ts" };
  const attached = [picture, attach("/work/pay.pdf"), attach("/work/b.pdf")].filter((part) => part !== undefined);
  const edit = (parts: readonly PromptPart[], text: string) => {
    const stored = parts.map((part, index) => ({ ...textPart(""), ...part, id: `prt_${index}` }) as MessagePart);
    const sent = { ...buildHistoricalDraft("/work", "ses_1", "msg_u", stored), text };
    return buildEditedRequest({ message: last, parts: stored }, sent).parts;
  };
  const unchanged = edit([...attached, { type: "text", text: before }, ...mentions], before);
  // An edit that keeps the mentions doesn't attach their files.
  const edited = edit(unchanged, after);
  expect(edited).toEqual([...attached, { type: "text", text: after }, ...mentionFileParts(after, "/work", named)]);
});

test("a message is the same until something changes that is sent again", () => {
  const snapshot = { message: last, parts: [textPart("Count")] };
  const isSame = (message: object, text = "Count") =>
    isSameMessage(snapshot, [{ ...last, ...message }], { [last.id]: [textPart(text)] });
  expect(isSame({ summary: { diffs: [] }, time: { created: 2, completed: 3 } })).toBe(true);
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
