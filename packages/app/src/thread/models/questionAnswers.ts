import type { MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { joinList } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { textField, toolFields } from "./records";
import { REDACTED } from "./redaction";

/**
 * The engine hands answers to the agent as a message in a fixed English frame. Here it is read back, so that the
 * conversation can show questions and answers.
 */
export interface QuestionAnswerMessage {
  /** In time, after the defaults were taken, or the defaults themselves. */
  readonly channel: "window" | "late" | "default";
  readonly items: readonly QuestionAnswerItem[];
}

interface QuestionAnswerItem {
  readonly question: string;
  readonly answers: readonly string[];
  /** Only of late answers: what was assumed before. */
  readonly previousDefaults?: readonly string[];
}

interface Framing {
  readonly channel: QuestionAnswerMessage["channel"];
  readonly source: "user" | "timeout_default";
  readonly opening: (questionID: string) => string;
  readonly closing: string;
}

const QUESTION_ANSWER_FRAMINGS: readonly Framing[] = [
  {
    channel: "window",
    source: "user",
    opening: (id) => `Answer to question ${id} (user replied within the response window):`,
    closing: "Adapt subsequent work to this user answer; do not assume prior external actions can be undone.",
  },
  {
    channel: "late",
    source: "user",
    opening: (id) => `Reply to question ${id}:`,
    closing: "Please adapt subsequent work to this user answer; do not assume prior external actions can be undone.",
  },
  {
    channel: "default",
    source: "timeout_default",
    opening: (id) => `SYSTEM timeout decision for question ${id}:`,
    closing:
      "Explicit defaults now apply; this is NOT a user answer or approval. Empty choices remain unanswered: keep dependent work pending, never invent facts, credentials or authorization. Continue applicable defaults without a second wait. The first user supplement supersedes these choices for subsequent work.",
  },
];

const ANSWER_PREFIX = "My answer: ";
const DEFAULT_PREFIX = "System timeout default: ";

/** Nothing unless the parts of a user message are exactly such a message. */
export function parseQuestionAnswerMessage(parts: readonly MessagePart[]): QuestionAnswerMessage | undefined {
  const [part, ...others] = parts;
  if (part?.type !== "text" || others.length > 0) return undefined;
  const { questionID, source } = asPlainRecord(part.metadata) ?? {};
  if (typeof questionID !== "string" || !/^\S+$/.test(questionID)) return undefined;
  const text = part.text.replaceAll("\r\n", "\n");
  for (const framing of QUESTION_ANSWER_FRAMINGS) {
    const opening = `${framing.opening(questionID)}\n`;
    const closing = `\n${framing.closing}`;
    const isFramed =
      text.length >= opening.length + closing.length && text.startsWith(opening) && text.endsWith(closing);
    if (framing.source !== source || !isFramed) continue;
    if (source === "user" && part.synthetic) return undefined;
    const items = readItems(text.slice(opening.length, -closing.length).split("\n"), framing.channel);
    return items && { channel: framing.channel, items };
  }
  return undefined;
}

function readItems(
  lines: readonly string[],
  channel: QuestionAnswerMessage["channel"],
): QuestionAnswerItem[] | undefined {
  const answerPrefix = channel === "default" ? DEFAULT_PREFIX : ANSWER_PREFIX;
  const items: QuestionAnswerItem[] = [];
  let questionLines: string[] = [];
  let previousDefaults: string[] | undefined;
  for (const line of lines) {
    if (channel === "late" && line.startsWith(DEFAULT_PREFIX)) {
      const defaults = readTextList(line.slice(DEFAULT_PREFIX.length));
      if (previousDefaults || !defaults) return undefined;
      previousDefaults = defaults;
    } else if (!line.startsWith(answerPrefix)) {
      if (previousDefaults) return undefined;
      questionLines.push(line);
    } else {
      const question = questionLines.join("\n").trim();
      const answers = readTextList(line.slice(answerPrefix.length));
      if (!answers || question === "" || (channel === "late" && !previousDefaults)) return undefined;
      items.push({ question, answers, ...(previousDefaults && { previousDefaults }) });
      questionLines = [];
      previousDefaults = undefined;
    }
  }
  return items.length > 0 && questionLines.length === 0 && !previousDefaults ? items : undefined;
}

function readTextList(text: string): string[] | undefined {
  try {
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) && list.every((each) => typeof each === "string") ? list : undefined;
  } catch {
    return undefined;
  }
}

interface AskedQuestion {
  readonly header?: string;
  readonly question?: string;
  /** Markdown; of a plan the plan itself. */
  readonly detail?: string;
  readonly answers?: readonly string[];
  readonly isSecret: boolean;
}

/** What a call has asked the user, with the answers as far as the call tells them. */
export function askedQuestions(part: ToolPart): readonly AskedQuestion[] {
  const { input, metadata } = toolFields(part);
  const given: readonly unknown[] = Array.isArray(metadata["answers"]) ? metadata["answers"] : [];
  const questions: readonly unknown[] = Array.isArray(input["questions"]) ? input["questions"] : [];
  return questions.map((each, index) => {
    const asked = asPlainRecord(each);
    const answers = given[index];
    const isSecret = asked?.["secret"] === true;
    const header = textField(asked, "header");
    const question = textField(asked, "question");
    const detail = textField(asked, "detail");
    return {
      ...(header && { header }),
      ...(question && { question }),
      ...(detail && { detail }),
      ...(Array.isArray(answers) && { answers: answers.map((each) => (isSecret ? REDACTED : String(each))) }),
      isSecret,
    };
  });
}

// In words

export function formatAnswerList(labels: readonly string[]): string {
  if (labels.length === 0) return translate("conversation.unanswered");
  return joinList(labels);
}

export function questionAnswerTitle({ channel, items }: QuestionAnswerMessage): string {
  const answered = items.filter(({ answers }) => answers.length > 0).length;
  if (channel === "default") {
    return translate(answered > 0 ? "conversation.defaultsApplied" : "conversation.questionsUnanswered");
  }
  const n = answered === items.length ? String(answered) : `${answered}/${items.length}`;
  return translate(channel === "late" ? "conversation.answersAdded" : "conversation.questionsAnswered", { n });
}

export function questionAnswerSummary(message: QuestionAnswerMessage): string {
  const isDefault = message.channel === "default";
  const title = questionAnswerTitle(message) + (isDefault ? translate("conversation.defaultCaption") : "");
  const answerKey = isDefault ? "conversation.defaultAnswer" : "conversation.userAnswer";
  const items = message.items.map(({ question, answers, previousDefaults }, index) =>
    [
      `${index + 1}. ${question}`,
      ...(previousDefaults
        ? [translate("conversation.previousDefault", { answer: formatAnswerList(previousDefaults) })]
        : []),
      translate(answerKey, { answer: formatAnswerList(answers) }),
    ].join("\n"),
  );
  return [title, ...items].join("\n\n");
}

export function questionAnswerSummaryText(parts: readonly MessagePart[]): string | undefined {
  const message = parseQuestionAnswerMessage(parts);
  return message && questionAnswerSummary(message);
}
