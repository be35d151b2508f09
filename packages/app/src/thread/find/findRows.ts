import type { MessageInfo, MessagePart, TextPart } from "@ostrel/protocol/engine";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { joinTextParts } from "../models/displayItems";
import { formatPeerMessageText } from "../models/peerMessages";
import { formatAnswerList, parseQuestionAnswerMessage, questionAnswerTitle } from "../models/questionAnswers";
import { stripReasoningMarkers } from "../models/reasoningText";
import {
  isCompactionRequestMessage,
  isCompactionSummaryMessage,
  type PartsByMessage,
  partsOf,
} from "../models/records";

/** The text of a message as the find bar searches it. */
export interface FindRow {
  readonly id: string;
  readonly role: MessageInfo["role"];
  readonly text: string;
}

/** Markdown as HTML. */
export type RenderMarkdown = (markdown: string) => string;

/**
 * Rows that the conversation has drawn already come in as `cached`: they needn't be rendered again. `showPrompt` gives
 * a user's words as they stand in the conversation, where a link may have a shorter name.
 */
export function conversationFindRows(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  cached: readonly FindRow[],
  render: RenderMarkdown,
  showPrompt: (text: string) => string = (text) => text,
): FindRow[] {
  const known = new Map(cached.map((row) => [row.id, row]));
  return messages.flatMap((message) => {
    const { id, role } = message;
    const row = known.get(id);
    if (row) return row;
    if (isCompactionSummaryMessage(message) || isCompactionRequestMessage(message, parts)) return [];
    const ownParts = partsOf(parts, id);
    const text = role === "user" ? promptText(ownParts, showPrompt) : answerText(ownParts, render);
    return text.trim() === "" ? [] : { id, role, text };
  });
}

function promptText(parts: readonly MessagePart[], showPrompt: (text: string) => string): string {
  return formatPeerMessageText(parts) ?? answerRecordText(parts) ?? showPrompt(joinTextParts(parts));
}

function answerRecordText(parts: readonly MessagePart[]): string | undefined {
  const reply = parseQuestionAnswerMessage(parts);
  if (!reply) return undefined;
  const items = reply.items.flatMap(({ question, previousDefaults, answers }) => [
    question,
    ...(previousDefaults
      ? [translate("conversation.previousDefault", { answer: formatAnswerList(previousDefaults) })]
      : []),
    formatAnswerList(answers),
  ]);
  return [questionAnswerTitle(reply), ...items].join("\n");
}

function answerText(parts: readonly MessagePart[], render: RenderMarkdown): string {
  return parts
    .flatMap((part) => (part.type === "text" ? renderedText(part, render) : []))
    .filter((text) => text !== "")
    .join("\n");
}

const renderedTexts = new WeakMap<TextPart, { readonly markdown: string; readonly text: string }>();

/** Kept for each part: else every streamed word would render the whole conversation again. */
function renderedText(part: TextPart, render: RenderMarkdown): string {
  const known = renderedTexts.get(part);
  // The store changes a growing part in place.
  if (known?.markdown === part.text) return known.text;
  const text = plainText(render(stripReasoningMarkers(part.text)));
  renderedTexts.set(part, { markdown: part.text, text });
  return text;
}

function plainText(html: string): string {
  // A parsed document loads no pictures and runs no scripts.
  return new DOMParser().parseFromString(html, "text/html").body.textContent ?? "";
}

/** A key for `useMemo`: rows with the same texts give the same one. */
export function findRowsFingerprint(rows: readonly FindRow[]): string {
  return rows.map(({ id, role, text }) => `${id.length}:${id}:${role}:${text.length}:${text}`).join("\u0001");
}

export interface FindMarkdownRenderer {
  readonly renderer?: RenderMarkdown;
  readonly error?: string;
}

/** Loads the renderer once somebody searches. `key` names the conversation: another one tries again. Keep `load` the same. */
export function useFindMarkdownRenderer(
  load: () => Promise<RenderMarkdown>,
  enabled: boolean,
  key: string,
): FindMarkdownRenderer {
  const [renderer, setRenderer] = useState<RenderMarkdown>();
  const [failedKey, setFailedKey] = useState<string>();
  const isWanted = enabled && renderer === undefined;
  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    setFailedKey(undefined);
    load().then(
      (loaded) => isCurrent && setRenderer(() => loaded),
      () => isCurrent && setFailedKey(key),
    );
    return () => {
      isCurrent = false;
    };
  }, [isWanted, key, load]);
  if (renderer) return { renderer };
  return failedKey === key ? { error: translate("wb.find.failed") } : {};
}
