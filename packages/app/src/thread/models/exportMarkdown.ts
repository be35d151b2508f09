import type { FilePart, MessageInfo, MessagePart, PatchPart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, type PlainRecord } from "@ostrel/protocol/records";
import { htmlEscape } from "@ostrel/protocol/text";
import { stripAnsi } from "../../util/text";
import {
  cleanPeerNoticeText,
  formatPeerMessageText,
  normalizePeerDeliveryStatus,
  parsePeerMessage,
} from "./peerMessages";
import { askedQuestions, questionAnswerSummaryText } from "./questionAnswers";
import { splitReasoningText } from "./reasoningText";
import { isVisibleTextPart, textField } from "./records";
import { redactedHead, redactKnownSecrets } from "./redaction";
import { visibleMessagesAtRevert } from "./revertPoint";

/**
 * The conversation as one Markdown document. What people and agent wrote stays as it is; all else folds away in
 * `details` blocks, without secrets, since the document leaves the application.
 */
export interface ExportMessage extends Pick<MessageInfo, "id" | "role" | "summary" | "mode" | "agent"> {
  readonly time?: { readonly created?: number };
  readonly parts: readonly MessagePart[];
  /** Stands in place of a summary. */
  readonly compactionNotice?: string;
}

export interface ConversationExport {
  readonly title?: string;
  readonly messages: readonly ExportMessage[];
  readonly includeReasoning?: boolean;
  readonly maxToolOutputChars?: number;
  readonly revertMessageID?: string | undefined;
  readonly retractedMessageID?: string | undefined;
}

interface ExportOptions {
  readonly includeReasoning: boolean;
  readonly maxOutputChars: number;
}

const DEFAULT_OUTPUT_CHARS = 4000;
const MAX_LABEL_CHARS = 240;
const MAX_PATCH_FILES = 100;

export function exportConversationMarkdown(input: ConversationExport): string {
  const { messages, maxToolOutputChars: limit = DEFAULT_OUTPUT_CHARS, revertMessageID, retractedMessageID } = input;
  const options: ExportOptions = {
    includeReasoning: input.includeReasoning === true,
    maxOutputChars: Number.isFinite(limit) ? Math.max(0, Math.trunc(limit)) : DEFAULT_OUTPUT_CHARS,
  };
  const lines = [`# ${escapeTitle(input.title ?? "")}`, ""];
  for (const message of visibleMessagesAtRevert(messages, revertMessageID, retractedMessageID)) {
    const blocks = messageBlocks(message, options);
    if (blocks.length > 0) lines.push(`## ${messageHeading(message)}`, "", ...blocks.flatMap((block) => [block, ""]));
  }
  return lines.join("\n");
}

function escapeTitle(title: string): string {
  const text = title
    .replace(/[\u0000-\u001f\u007f]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return htmlEscape((text || "Conversation").replace(/[\\`*_[\]{}()#+.!|-]/g, "\\$&"));
}

function messageHeading({ role, parts }: ExportMessage): string {
  if (role === "assistant") return "Assistant";
  const peer = parsePeerMessage(parts);
  if (!peer) return "User";
  return peer.kind === "notice" ? "Cross-session notice" : "Cross-session message";
}

function messageBlocks(message: ExportMessage, options: ExportOptions): string[] {
  const { role, parts, summary, mode, agent } = message;
  if (role === "user") {
    const text = formatPeerMessageText(parts) ?? questionAnswerSummaryText(parts);
    return text === undefined ? partBlocks(message, options) : [text];
  }
  const isSummary = summary === true || mode === "compaction" || agent === "compaction";
  return isSummary ? [message.compactionNotice?.trim() || "Context compacted"] : partBlocks(message, options);
}

function partBlocks({ role, parts }: ExportMessage, options: ExportOptions): string[] {
  const blocks: string[] = [];
  let text = "";
  const endText = () => {
    if (text !== "") blocks.push(text);
    text = "";
  };
  const addText = (more: string) => {
    text = text === "" ? more : `${text}\n${more}`;
  };
  for (const part of parts) {
    if (part.type !== "text") {
      endText();
      const block = partBlock(part, options);
      if (block) blocks.push(block);
    } else if (role === "user") {
      if (!part.synthetic) addText(part.text);
    } else if (isVisibleTextPart(part)) {
      const split = splitReasoningText(part.text);
      if (split && split.reasoning !== "" && options.includeReasoning) {
        endText();
        blocks.push(details("Reasoning", "", htmlEscape(split.reasoning), ""));
      }
      if (!split) addText(part.text);
      else if (split.text.trim() !== "") addText(split.text);
    }
  }
  endText();
  return blocks;
}

// Parts that fold away

function details(summary: string, ...lines: readonly string[]): string {
  return ["<details>", `<summary>${summary}</summary>`, ...lines, "</details>"].join("\n");
}

function partBlock(part: MessagePart, options: ExportOptions): string | undefined {
  switch (part.type) {
    case "reasoning":
      return options.includeReasoning && part.text ? details("Reasoning", "", htmlEscape(part.text), "") : undefined;
    case "tool":
      return toolBlock(part, options);
    case "patch":
      return patchBlock(part);
    case "file":
      return fileBlock(part);
    default:
      return undefined;
  }
}

function patchBlock({ files }: PatchPart): string | undefined {
  const names = Array.isArray(files) ? files.filter((file) => typeof file === "string") : [];
  if (names.length === 0) return undefined;
  const items = names.slice(0, MAX_PATCH_FILES).map((name) => `<li><code>${htmlEscape(name)}</code></li>`);
  const hidden = names.length - items.length;
  return details("Patch", `<ul>${items.join("")}</ul>${hidden > 0 ? `<p>… ${hidden} more files</p>` : ""}`);
}

function fileBlock({ filename, url }: FilePart): string | undefined {
  // A picture without a name has its whole content as address.
  const name = filename || (url.startsWith("data:") ? "" : url);
  return name ? details("Attachment", "", `<code>${escapeInline(name)}</code>`, "") : undefined;
}

/** HTML inside Markdown: the signs of both lose their meaning. */
function escapeInline(text: string): string {
  return htmlEscape(text).replace(/[[\]()_`*]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

function clipLabel(text: string): string {
  return text.length > MAX_LABEL_CHARS ? `${text.slice(0, MAX_LABEL_CHARS - 1)}…` : text;
}

function fact(name: string, value: string): string[] {
  return ["", `<p><strong>${name}:</strong> <code>${escapeInline(value)}</code></p>`];
}

function preformatted(text: string, { maxOutputChars }: ExportOptions): string[] {
  return text === "" ? [] : ["", `<pre>${htmlEscape(clipOutput(text, maxOutputChars))}</pre>`];
}

/** An engine may write a password that it has asked for anywhere: such a call keeps its questions and other answers. */
function exportedState(part: ToolPart): PlainRecord {
  const state = asPlainRecord(part.state) ?? {};
  const asked = askedQuestions(part);
  if (!asked.some(({ isSecret }) => isSecret)) return state;
  const lines = asked.map(({ question = "", answers = [] }) => `${question} ${answers.join(", ")}`);
  return { status: state["status"], output: lines.join("\n") };
}

function toolBlock(part: ToolPart, options: ExportOptions): string {
  const state = exportedState(part);
  const input = asPlainRecord(state["input"]) ?? {};
  const metadata = asPlainRecord(state["metadata"]) ?? {};
  const label = clipLabel(part.tool || "tool");
  const status = clipLabel(textField(state, "status") ?? "");
  const result = [state["output"], metadata["output"], state["error"]].find((each) => typeof each === "string");
  const output = stripAnsi(String(result ?? ""));
  const subtitle = toolSubtitle(state, input);
  const body =
    part.tool === "send_message"
      ? letterLines({ input, metadata, status, output }, options)
      : [...(status ? fact("Status", status) : []), ...preformatted(output, options)];
  const addressee = part.tool === "send_message" ? (textField(input, "to") ?? "").trim() : "";
  const title = subtitle || (addressee && `to ${clipLabel(addressee)}`);
  return details(htmlEscape(title ? `${label} — ${title}` : label), ...body, "");
}

function toolSubtitle(state: PlainRecord, input: PlainRecord): string {
  const command = textField(input, "command");
  const subtitle =
    textField(state, "title") ||
    (command && `$ ${command}`) ||
    textField(input, "filePath") ||
    textField(input, "path") ||
    "";
  return clipLabel(redactedHead(subtitle, MAX_LABEL_CHARS + 1, redactKnownSecrets));
}

interface SentLetter {
  readonly input: PlainRecord;
  readonly metadata: PlainRecord;
  readonly status: string;
  readonly output: string;
}

/** A message to another conversation: to whom, what became of it, and what it said. */
function letterLines({ input, metadata, status, output }: SentLetter, options: ExportOptions): string[] {
  const to = (textField(input, "to") ?? "").trim();
  const sessionID = (textField(metadata, "targetSessionID") ?? "").trim();
  const target = [to, ...(sessionID && sessionID !== to ? [`(${sessionID})`] : [])].filter(Boolean).join(" ");
  const isReported = status === "completed" || metadata["status"] !== undefined;
  const delivery = isReported
    ? normalizePeerDeliveryStatus(metadata["status"], metadata["success"])
    : status || "unknown";
  const message = isNonBlankText(input["message"]) ? input["message"] : "";
  const reason = delivery === "error" ? cleanPeerNoticeText(output) : "";
  return [
    ...(target ? fact("Target", clipLabel(target)) : []),
    ...fact("Delivery", delivery),
    ...(status ? fact("Status", status) : []),
    ...(input["notify_when_idle"] === true ? fact("Subscribe", "notify_when_idle") : []),
    ...preformatted(message, options),
    ...preformatted(reason === message.trim() ? "" : reason, options),
  ];
}

const OUTPUT_SUFFIX = "\n… [output truncated]";

/** Without secrets, and never longer than the limit. */
function clipOutput(output: string, limit: number): string {
  // One more than the limit tells whether anything is cut.
  const text = redactedHead(output, limit + 1, redactKnownSecrets);
  if (text.length <= limit && output.length <= limit) return text;
  if (limit <= OUTPUT_SUFFIX.length) return text.slice(0, limit);
  const head = text.slice(0, limit - OUTPUT_SUFFIX.length);
  const isHalfPair = /[\ud800-\udbff]$/.test(head);
  return (isHalfPair ? head.slice(0, -1) : head) + OUTPUT_SUFFIX;
}
