import type { MessageInfo, SessionInfo } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { joinTextParts } from "../../thread/models/displayItems";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { findSession } from "../lists/metadataIndex";

/** A conversation without a title of its own is named after its first prompt, once that is answered. */

const AUTO_TITLE_MAX_CHARS = 48;

const TIMED_TITLE = /^New session - \d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;

export function isDefaultSessionTitle(title: string): boolean {
  const trimmed = title.trim();
  return trimmed === "New session" || trimmed === "新会话" || TIMED_TITLE.test(trimmed);
}

/** The first line with words, up to the end of its first sentence, without marks of code, headings, lists or quotations. */
export function titleFromPrompt(text: string, max: number = AUTO_TITLE_MAX_CHARS): string | undefined {
  // Lists read it with each frame of the first answer, also where the prompt is a pasted file of one line.
  const line = /\S[^\n]{0,999}/.exec(text.replace(/^\s*```\w*\s*\n/, ""))?.[0].trim();
  const plain = (line ?? "")
    .replace(/^(?:#{1,6}\s+|[-*+]\s+|>\s+|\d+[.)、]\s*)/, "")
    .replace(/\s+/g, " ")
    .trim();
  const end = plain.search(/[。！？!?]/);
  const sentence = end >= 3 ? plain.slice(0, end + 1) : plain;
  const characters = [...sentence];
  if (characters.length <= max) return sentence || undefined;
  return `${characters.slice(0, max - 1).join("")}…`;
}

function firstPrompt(messages: readonly MessageInfo[], parts: PartsByMessage): MessageInfo | undefined {
  return messages.find(({ role, id }) => role === "user" && joinTextParts(partsOf(parts, id)).trim() !== "");
}

/** The title for lists. The engine's default titles hold only a time, so they are replaced. */
export function listedTitle({ id, title }: Pick<SessionInfo, "id" | "title">, untitled = id): string {
  return isDefaultSessionTitle(title) ? translate("session.new") : title.trim() || untitled;
}

export type ListedSession = Pick<SessionInfo, "id" | "directory" | "title">;

/** Until its first turn has ended, a conversation hasn't got its name yet: its first prompt tells it from others. */
export function rowTitle(instance: EngineInstance | undefined, session: ListedSession, untitled?: string): string {
  const { messages = {}, parts = {} } = instance ?? {};
  const prompt = isDefaultSessionTitle(session.title) && firstPrompt(messages[session.id] ?? [], parts);
  return (prompt && titleFromPrompt(joinTextParts(partsOf(parts, prompt.id)))) || listedTitle(session, untitled);
}

export function noticeTitle(
  instance: EngineInstance | undefined,
  sessionID: string,
  untitled = translate("shell.untitledTask"),
): string {
  const session = findSession(instance, sessionID);
  return session ? rowTitle(instance, session, untitled) : untitled;
}

export interface AutoTitleCandidate {
  readonly sessionID: string;
  readonly userMessageID: string;
  readonly title: string;
}

export function autoTitleCandidate(input: {
  readonly session: SessionInfo | undefined;
  readonly hydrated: boolean | undefined;
  /** The type of the session's status. */
  readonly status: string | undefined;
  readonly messages: readonly MessageInfo[] | undefined;
  readonly parts: PartsByMessage;
}): AutoTitleCandidate | undefined {
  const { session, hydrated, status, messages = [], parts } = input;
  if (!session || session.parentID || !hydrated || status === "busy" || status === "retry") return undefined;
  if (!isDefaultSessionTitle(session.title)) return undefined;
  const prompt = firstPrompt(messages, parts);
  const isAnswered = messages.some(
    ({ role, parentID, summary }) => role === "assistant" && parentID === prompt?.id && summary !== true,
  );
  const title = prompt && isAnswered ? titleFromPrompt(joinTextParts(partsOf(parts, prompt.id))) : undefined;
  return prompt && title ? { sessionID: session.id, userMessageID: prompt.id, title } : undefined;
}
