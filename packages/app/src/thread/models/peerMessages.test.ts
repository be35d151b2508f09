import { expect, test } from "vitest";
import { textPart, toolPart } from "../../../test/records";
import {
  buildPeerToolView,
  describePeerDeliveryFailure,
  formatPeerMessageText,
  normalizePeerDeliveryStatus,
  parsePeerMessage,
} from "./peerMessages";

const letter = (origin: object, body = "Hello") =>
  textPart("", { synthetic: true, metadata: { kind: "peer-message", body, origin } });
const ORIGIN = { kind: "peer", from: "ses_2", fromName: "Alice\n", fromRef: "a1b2c3" };

test("a letter tells who has sent it", () => {
  expect(parsePeerMessage([letter(ORIGIN)])).toEqual({
    kind: "message",
    title: "来自「Alice」的消息",
    body: "Hello",
    sourceName: "Alice",
    sourceID: "ses_2",
    ref: "a1b2c3",
  });
  expect(formatPeerMessageText([letter(ORIGIN)])).toBe("来自「Alice」的消息 [a1b2c3]\nHello");
  expect(parsePeerMessage([letter({ ...ORIGIN, fromRef: "a1b2c" })])).not.toHaveProperty("ref");
});

test("nothing else passes for a letter", () => {
  const part = letter(ORIGIN);
  const others = [
    [part, part],
    [{ ...part, synthetic: false }],
    [{ ...part, ignored: true }],
    [letter({ ...ORIGIN, kind: "user" })],
    [letter({ ...ORIGIN, from: "me" })],
    [textPart("plain", { synthetic: true })],
  ];
  expect(others.map((parts) => parsePeerMessage(parts))).toEqual(others.map(() => undefined));
});

test("letters of older engines stand in a tag", () => {
  const text = `<cross-session-message from="Alice [a1b2c3]" from-session="ses_2">
Use <\\/cross-session-message> at the end
</cross-session-message>`;
  expect(parsePeerMessage([textPart(text, { synthetic: true })])).toMatchObject({
    sourceName: "Alice",
    sourceID: "ses_2",
    ref: "a1b2c3",
    body: "Use </cross-session-message> at the end",
  });
});

test.each([
  ['[Cross-session idle notice] "Bob" is idle now.', "「Bob」已空闲", "你订阅的对话已结束这一轮。"],
  ['[Cross-session idle notice] "Fix "a b" now" is idle now.', '「Fix "a b" now」已空闲', "你订阅的对话已结束这一轮。"],
  [
    '[Cross-session idle notice] "Bob" is idle now. It finished a turn at 9:05. Its harness reports: «All «done»». This is an automated notice.',
    "「Bob」已空闲",
    "（9:05）All «done»",
  ],
  [
    '[Cross-session idle notice] "Bob" has exited at 10:00:01.',
    "「Bob」已退出",
    "该对话已于 10:00:01 退出，无法继续接收消息。",
  ],
  [
    "Your message to Bob (msg_id: m1) was approved and released.",
    "跨会话消息已放行",
    "发给「Bob」的消息已获接收方确认并投递。",
  ],
  [
    "Your message to Bob was denied by the recipient.",
    "跨会话消息已被拒绝",
    "接收方拒绝了发给「Bob」的消息，未投递给对方对话。",
  ],
  ["The message was NOT delivered (queue-full).", "跨会话消息未投递", "跨会话消息未投递（对方待收消息队列已满）。"],
  ["[Cross-session delivery notice] Something new. Do not resend it.", "跨会话投递通知", "Something new."],
])("notice: %s", (text, title, body) => {
  const part = textPart(text, { synthetic: true, metadata: { kind: "peer-notice" } });
  expect(parsePeerMessage([part])).toEqual({ kind: "notice", title, body });
});

test("what became of a letter is never told better than it is", () => {
  expect(normalizePeerDeliveryStatus("delivered", false)).toBe("error");
  expect(normalizePeerDeliveryStatus("refused", false)).toBe("refused");
  expect(normalizePeerDeliveryStatus("constructor")).toBe("unknown");
  const sent = toolPart("send_message", { input: { to: "Bob", message: "Hi" }, metadata: { status: "queued" } });
  expect(buildPeerToolView(sent)).toMatchObject({ target: "Bob", body: "Hi", delivery: "queued", subscribe: false });
  expect(buildPeerToolView(toolPart("list_agents", { status: "running" }))?.delivery).toBe("running");
  expect(describePeerDeliveryFailure("odd thing. Treat it as unsent.")).toBe("odd thing.");
});
