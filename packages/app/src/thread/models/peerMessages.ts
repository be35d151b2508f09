import type { MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, isCount, type PlainRecord, sanitizeDisplayName, stringOrEmpty } from "@ostrel/protocol/records";
import { inLanguage, type TextPair } from "../../i18n/translate";
import { isSessionId } from "../../util/ids";
import { hasWordSequence, type WordSequence } from "../../util/patterns";
import { toolFields } from "./records";

/** Letters between conversations, and what the engine reports of them to the sender. */
export type PeerMessageView = PeerMessage | PeerNotice;

interface PeerMessage {
  readonly kind: "message";
  readonly title: string;
  readonly body: string;
  readonly summary?: string;
  /** The conversation that sent it. */
  readonly sourceID?: string;
  readonly sourceName: string;
  /** Six hexadecimal digits that tell conversations of the same name apart. */
  readonly ref?: string;
  readonly messageID?: string;
}

interface PeerNotice {
  readonly kind: "notice";
  readonly title: string;
  readonly body: string;
}

// A letter or notice in the conversation

/** Nothing when the parts of a user message are something else. */
export function parsePeerMessage(parts: readonly MessagePart[]): PeerMessageView | undefined {
  const [part, ...others] = parts;
  if (part?.type !== "text" || others.length > 0 || part.synthetic !== true || part.ignored) return undefined;
  const metadata = asPlainRecord(part.metadata);
  if (metadata?.["kind"] === "peer-notice") return readNotice(stringOrEmpty(metadata["display"]) || part.text);
  if (metadata?.["kind"] === "peer-message" || !metadata) return readLetter(metadata, part.text);
  return undefined;
}

function readLetter(metadata: PlainRecord | undefined, text: string): PeerMessage | undefined {
  const origin = asPlainRecord(metadata?.["origin"]);
  const hasOrigin = metadata?.["origin"] !== undefined;
  const from = isSessionId(origin?.["from"]) ? origin["from"] : undefined;
  if (hasOrigin && (origin?.["kind"] !== "peer" || !from)) return undefined;
  const tag = parseCrossSessionMessageTag(text);
  const body = stringOrEmpty(metadata?.["body"]) || tag?.body;
  if (!body) return undefined;
  const sourceID = from ?? tag?.sourceID;
  const sourceName =
    sanitizeDisplayName(origin?.["fromName"]) || tag?.sourceName || inLanguage("其他对话", "another conversation");
  const ref = stringOrEmpty(origin?.["fromRef"]) || tag?.ref;
  const summary = stringOrEmpty(metadata?.["summary"]).trim();
  const messageID = stringOrEmpty(origin?.["msgID"]);
  return {
    kind: "message",
    title: inLanguage(`来自「${sourceName}」的消息`, `Message from “${sourceName}”`),
    body,
    sourceName,
    ...(summary && { summary }),
    ...(sourceID && { sourceID }),
    ...(ref && /^[0-9a-f]{6}$/i.test(ref) && { ref }),
    ...(messageID && { messageID }),
  };
}

export interface CrossSessionMessageTag {
  readonly body: string;
  readonly sourceID?: string;
  readonly sourceName?: string;
  readonly ref?: string;
}

/** Letters of older engines stand as a tag in the text. */
export function parseCrossSessionMessageTag(text: string): CrossSessionMessageTag | undefined {
  const opening = /<cross-session-message\b([^>]*)(?:>|$)/i.exec(text);
  if (!opening) return undefined;
  const rest = text.slice(opening.index + opening[0].length);
  const end = rest.search(/<\/cross-session-message>/i);
  const body = rest
    .slice(0, Math.max(0, end))
    .replace(/<\\\/(cross-session-message)>/gi, "</$1>")
    .trim();
  if (body === "") return undefined;
  const attribute = (name: string) => new RegExp(`(?<![\\w-])${name}="([^"]*)"`, "i").exec(opening[1] ?? "")?.[1] ?? "";
  const from = attribute("from");
  const ref = /\[([0-9a-f]{6})\]\s*$/i.exec(from);
  const sourceName = sanitizeDisplayName(attribute("from-name") || (ref ? from.slice(0, ref.index) : from));
  const sourceID = [attribute("from-session"), from].find(isSessionId);
  return { body, ...(sourceID && { sourceID }), ...(sourceName && { sourceName }), ...(ref?.[1] && { ref: ref[1] }) };
}

/** A phrase with the blanks before it. They count only from their first one, or a long run would take quadratic time. */
function spacedPhrase(phrase: RegExp): RegExp {
  return new RegExp(`(?:(?<!\\s)\\s+)?${phrase.source}`, "gi");
}

const AUTOMATED_REMARK = spacedPhrase(/This is an automated notice[\s\S]*/);
const TIME = "(\\d{1,2}:\\d{2}(?::\\d{2})?)";
const ANY_TIME = new RegExp(`\\bat ${TIME}`, "i");
const TURN_END_TIME = new RegExp(`finished a turn at ${TIME}`, "i");

/** The English name of a letter in a sentence. */
const messageTo = (name: string) => (name ? `the message to “${name}”` : "the message to another conversation");

function readNotice(text: string): PeerNotice | undefined {
  if (text === "") return undefined;
  const notice = (title: string, body: string): PeerNotice => ({ kind: "notice", title, body });
  const presence = readPresenceNotice(text.replace(AUTOMATED_REMARK, "").trim());
  if (presence) return notice(presence.title, presence.body);
  const approved = readAddressee(text, /was approved and released/i);
  if (approved !== undefined) {
    return notice(
      inLanguage("跨会话消息已放行", "Message approved"),
      inLanguage(
        `${approved ? `发给「${approved}」的消息` : "跨会话消息"}已获接收方确认并投递。`,
        `The recipient approved ${messageTo(approved)}, and it was delivered.`,
      ),
    );
  }
  const denied = readAddressee(text, /was denied by the recipient/i);
  if (denied !== undefined) {
    return notice(
      inLanguage("跨会话消息已被拒绝", "Message refused"),
      inLanguage(
        `接收方拒绝了${denied ? `发给「${denied}」的消息` : "该跨会话消息"}，未投递给对方对话。`,
        `The recipient refused ${messageTo(denied)}, so it was not delivered.`,
      ),
    );
  }
  if (/\bdropped\b|\bnot delivered\b/i.test(text)) {
    return notice(inLanguage("跨会话消息未投递", "Message not delivered"), describeUndelivered(text));
  }
  return notice(
    inLanguage("跨会话投递通知", "Delivery notice"),
    cleanPeerNoticeText(text) ||
      inLanguage("收到一条跨会话投递通知。", "A notice about a message between conversations."),
  );
}

/** The conversation that was watched is idle or gone. */
function readPresenceNotice(text: string): { title: string; body: string } | undefined {
  // A name may hold quotation marks itself.
  const [, quotedName, state] =
    /^\[Cross-session idle notice\] "(.*?)"(?: [^"\n]*)? (has exited|is idle now)\b/i.exec(text) ?? [];
  if (quotedName === undefined) return undefined;
  const hasExited = state?.toLowerCase() === "has exited";
  const name = sanitizeDisplayName(quotedName);
  const title = hasExited
    ? inLanguage(`「${name}」已退出`, `“${name}” has exited`)
    : inLanguage(`「${name}」已空闲`, `“${name}” is idle`);
  const time = ((!hasExited && TURN_END_TIME.exec(text)) || ANY_TIME.exec(text))?.[1];
  const quoted = /Its harness reports:\s*«([\s\S]*)/i.exec(text)?.[1] ?? "";
  const report = /^([\s\S]*)»(?:\.\s|\.?$)/.exec(quoted)?.[1];
  if (report !== undefined) {
    return { title, body: time ? inLanguage(`（${time}）${report}`, `(${time}) ${report}`) : report };
  }
  const when = time ? `于 ${time} ` : "";
  const at = time ? ` at ${time}` : "";
  return {
    title,
    body: hasExited
      ? inLanguage(
          `该对话已${when}退出，无法继续接收消息。`,
          `The conversation exited${at} and can't receive messages any more.`,
        )
      : inLanguage(`你订阅的对话已${when}结束这一轮。`, `The conversation that you follow ended its turn${at}.`),
  };
}

/** The name in "Your message to …". Nothing when no such line has this outcome; empty when it names nobody. */
function readAddressee(text: string, outcome: RegExp): string | undefined {
  for (const [, line = ""] of text.matchAll(/Your message to (.*)/gi)) {
    const end = line.search(outcome);
    if (end !== -1) return sanitizeDisplayName(line.slice(0, end).split(/\(msg_id:/i, 1)[0]);
  }
  return undefined;
}

function describeUndelivered(text: string): string {
  const name = sanitizeDisplayName(
    /another session\s*\(([^)]{0,500})\)/i.exec(text)?.[1] ?? readAddressee(text, /was (?:refused|dropped|held)/i),
  );
  const isHeld = hasWordSequence(text, [/was held\b/i, /approval/i]);
  const reason = describePeerDeliveryFailure(
    /not delivered\s*\(([^)]{0,500})\)/i.exec(text)?.[1] ??
      /\bdropped\b[^(\r\n]{0,500}\(([^)]{0,500})\)/i.exec(text)?.[1] ??
      /was refused:\s*([^.\r\n]*)/i.exec(text)?.[1] ??
      (isHeld ? inLanguage("正等待接收方确认", "waiting for the recipient's approval") : ""),
  );
  if (!name && !reason) {
    return (
      cleanPeerNoticeText(text) ||
      inLanguage("跨会话消息未能投递。", "A message between conversations was not delivered.")
    );
  }
  return inLanguage(
    `${name ? `发给「${name}」的消息` : "跨会话消息"}未投递${reason && `（${reason}）`}。`,
    `Not delivered: ${messageTo(name)}${reason && ` (${reason})`}.`,
  );
}

/** What the engine adds for the agent, and no reader needs. Removed in this order. */
const NOTICE_BOILERPLATE: readonly RegExp[] = [
  /^\[Cross-session (?:delivery|idle) notice\]\s*/i,
  /^Do not resend now:\s*/i,
  AUTOMATED_REMARK,
  spacedPhrase(/Not delivered to that session's agent\.?/),
  spacedPhrase(/NOT delivered yet: its agent has not seen it\.?/),
  spacedPhrase(/Do not (?:report it as delivered|wait for a reply|resend)[^.\r\n]*\.?/),
  spacedPhrase(/Treat it as unsent\.?/),
  spacedPhrase(/If the content still matters[^.\r\n]*\.?/),
  spacedPhrase(/(?:;\s*)?never retry in a loop\.?/),
  spacedPhrase(/Use list_agents to see everyone you can message\.?/),
];

export function cleanPeerNoticeText(text: string): string {
  return NOTICE_BOILERPLATE.reduce((rest, pattern) => rest.replace(pattern, ""), text)
    .replace(/\s{2,}/g, " ")
    .trim();
}

/** The first whose words stand in one line decides. */
const FAILURE_REASONS: readonly (readonly [label: TextPair, ...WordSequence[]])[] = [
  [["发送频率过快", "sent too fast"], [/faster than/i, /accepts/i], [/rate-limited/i]],
  [["与上一条消息重复", "same as the message before"], [/repeated/i, /previous/i], [/duplicate/i]],
  [["触发跨会话循环转发保护", "stopped by the protection against message loops"], [/relay loop|hop-loop|hop-runaway/i]],
  [
    ["对方待收消息队列已满", "its queue of messages is full"],
    [/queue/i, /full/i],
  ],
  [
    ["对方当前不接受跨会话消息", "it accepts no messages from other conversations right now"],
    [/not accepting cross-session messages|refused/i],
  ],
];

/** The engine's reason in a few words. */
export function describePeerDeliveryFailure(reason: string): string {
  const text = reason.trim();
  const lines = text.split(/[\r\n]+/);
  const isSaid = (words: WordSequence) => lines.some((line) => hasWordSequence(line, words));
  const known = FAILURE_REASONS.find(([, ...sequences]) => sequences.some(isSaid));
  return known ? inLanguage(...known[0]) : cleanPeerNoticeText(text);
}

export function peerMessageHeading(view: PeerMessageView): string {
  return view.kind === "message" && view.ref ? `${view.title} [${view.ref}]` : view.title;
}

/** The letter as plain text, for export and search. */
export function formatPeerMessageText(parts: readonly MessagePart[]): string | undefined {
  const view = parsePeerMessage(parts);
  return view && `${peerMessageHeading(view)}\n${view.body}`;
}

// The tools that write letters

export interface PeerDelivery {
  readonly label: string;
  readonly detail: string;
  readonly tone: "good" | "normal" | "attention" | "bad";
}

interface DeliveryTexts {
  readonly label: TextPair;
  readonly detail?: TextPair;
  readonly tone: PeerDelivery["tone"];
}

const DELIVERIES = {
  delivered: {
    label: ["已投递", "Delivered"],
    detail: [
      "消息已交给目标对话，尚不代表对方已回复。",
      "The message reached the conversation. It has not answered yet.",
    ],
    tone: "good",
  },
  queued: {
    label: ["排队中", "Queued"],
    detail: [
      "对方正在工作，将在下一次工具轮次接收。",
      "The other side is working and gets it with its next tool call.",
    ],
    tone: "normal",
  },
  held: {
    label: ["待接收方确认", "Waiting for the recipient"],
    detail: [
      "对方 Agent 尚未收到消息，请等待接收方处理。",
      "The other agent has not got the message yet. Wait for the recipient.",
    ],
    tone: "attention",
  },
  refused: {
    label: ["已拒绝", "Refused"],
    detail: ["目标对话当前不接受跨会话消息。", "The conversation accepts no messages from others right now."],
    tone: "bad",
  },
  dropped: {
    label: ["未投递", "Not delivered"],
    detail: ["消息被接收端拦下，请查看详情。", "The receiving side stopped the message. See the details."],
    tone: "bad",
  },
  subscribed: {
    label: ["已订阅空闲通知", "Notification requested"],
    detail: [
      "对方下一次空闲或退出时，会通知当前对话。",
      "This conversation hears of it when the other one is idle or exits.",
    ],
    tone: "good",
  },
  error: {
    label: ["发送失败", "Sending failed"],
    detail: ["消息未成功发送，请查看详情。", "The message was not sent. See the details."],
    tone: "bad",
  },
  unknown: {
    label: ["结果待确认", "Unconfirmed"],
    detail: ["尚未收到明确投递结果，可打开目标对话核对。", "No clear result yet. Open the conversation to check."],
    tone: "attention",
  },
  running: { label: ["正在发送", "Sending"], tone: "normal" },
  pending: { label: ["等待发送", "Waiting to send"], tone: "normal" },
} as const satisfies Record<string, DeliveryTexts>;

export type PeerDeliveryStatus = keyof typeof DELIVERIES;

/** What became of a letter, in the language of the page. */
export function describePeerDelivery(status: PeerDeliveryStatus): PeerDelivery {
  const { label, detail, tone }: DeliveryTexts = DELIVERIES[status];
  return { label: inLanguage(...label), detail: detail ? inLanguage(...detail) : "", tone };
}

const HOPEFUL_STATUSES: ReadonlySet<PeerDeliveryStatus> = new Set([
  "delivered",
  "queued",
  "held",
  "subscribed",
  "unknown",
]);

function isPeerDeliveryStatus(value: unknown): value is PeerDeliveryStatus {
  return typeof value === "string" && Object.hasOwn(DELIVERIES, value);
}

export function normalizePeerDeliveryStatus(status: unknown, success?: unknown): PeerDeliveryStatus {
  const known = isPeerDeliveryStatus(status) ? status : "unknown";
  return success === false && HOPEFUL_STATUSES.has(known) ? "error" : known;
}

export interface PeerToolView {
  readonly type: "send_message" | "list_agents";
  /** Name of the addressee. */
  readonly target: string;
  readonly summary: string;
  readonly body: string;
  /** What a list was searched for. */
  readonly query: string;
  readonly targetID?: string;
  readonly delivery: PeerDeliveryStatus;
  readonly output: string;
  readonly counts?: { readonly subagents: number; readonly peers: number };
  /** The sender wants to hear when the addressee is idle. */
  readonly subscribe: boolean;
}

export function buildPeerToolView(part: MessagePart): PeerToolView | undefined {
  if (part.type !== "tool" || (part.tool !== "send_message" && part.tool !== "list_agents")) return undefined;
  const { status, input, metadata } = toolFields(part);
  const state = asPlainRecord(part.state) ?? {};
  const { targetSessionID, subagentCount, peerCount } = metadata;
  const delivery =
    status === "completed"
      ? normalizePeerDeliveryStatus(metadata["status"], metadata["success"])
      : normalizePeerDeliveryStatus(status);
  return {
    type: part.tool,
    target: sanitizeDisplayName(input["to"]),
    summary: stringOrEmpty(input["summary"]),
    body: stringOrEmpty(input["message"]),
    query: stringOrEmpty(input["q"]),
    delivery,
    output: stringOrEmpty("output" in state ? state["output"] : state["error"]),
    subscribe: input["notify_when_idle"] === true,
    ...(isSessionId(targetSessionID) && { targetID: targetSessionID }),
    ...(isCount(subagentCount) && isCount(peerCount) && { counts: { subagents: subagentCount, peers: peerCount } }),
  };
}
