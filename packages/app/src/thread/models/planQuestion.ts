import type { QuestionRecord } from "@ostrel/protocol/engine";
import { markdownLineText, readMarkdownBlocks } from "./markdownText";
import { type PartsByMessage, partsOf } from "./records";

/** The plan that the agent shows before it begins, with the question how to go on. */
export interface PlanExitQuestion extends PlanText {
  /** The part of its tool call. */
  readonly partID: string;
  /** The whole plan as Markdown. */
  readonly detail: string;
  readonly protocol: "modern" | "legacy";
  readonly primaryLabel: string;
  readonly secondaryLabel: string;
  readonly continueLabel?: string;
}

export interface PlanText {
  readonly title?: string;
  readonly summary: readonly string[];
  readonly summaryMarkdown: string;
  readonly steps: readonly PlanStep[];
  readonly completed: number;
  readonly total: number;
  readonly raw: string;
}

export interface PlanStep {
  readonly title: string;
  readonly detail: string;
  readonly status: "completed" | "cancelled" | "in-progress" | "pending";
}

type Protocol = Pick<PlanExitQuestion, "protocol" | "primaryLabel" | "secondaryLabel" | "continueLabel">;

/** By the labels of the options. */
const PROTOCOLS: ReadonlyMap<string, Protocol> = new Map([
  [
    "Manual\nAuto\nContinue planning",
    { protocol: "modern", primaryLabel: "Manual", secondaryLabel: "Auto", continueLabel: "Continue planning" },
  ],
  ["Yes\nNo", { protocol: "legacy", primaryLabel: "Yes", secondaryLabel: "No" }],
]);

/** Nothing unless question and tool call have exactly this form. */
export function parsePlanExitQuestion(
  request: QuestionRecord,
  sessionID: string,
  partsByMessageID: PartsByMessage,
): PlanExitQuestion | undefined {
  const { tool, questions } = request;
  const [question, ...others] = questions;
  if (request.sessionID !== sessionID || !tool?.messageID || !tool.callID || !question || others.length > 0) {
    return undefined;
  }
  const calls = partsOf(partsByMessageID, tool.messageID).filter(
    (part) => part.type === "tool" && part.messageID === tool.messageID && part.callID === tool.callID,
  );
  const [call] = calls;
  const isPlanExit = call?.type === "tool" && call.tool === "plan_exit" && call.sessionID === sessionID;
  if (calls.length !== 1 || !isPlanExit || question.custom !== false || question.multiple) return undefined;
  const { detail = "", options } = question;
  const protocol = PROTOCOLS.get(options.map(({ label }) => label).join("\n"));
  return protocol && detail.trim() !== ""
    ? { ...parsePlanMarkdown(detail), partID: call.id, detail, ...protocol }
    : undefined;
}

const HEADING = /^ {0,3}#{1,6}(?:[ \t]+(.*))?$/;
const CHECKLIST_ITEM = /^[-+*][ \t]+\[([xX~ ])\][ \t]*(.*)$/;

interface OpenStep {
  readonly title: string;
  readonly status: PlanStep["status"];
  readonly lines: string[];
}

/** The first heading is the title, a checklist the steps; all else is the summary. */
export function parsePlanMarkdown(text: string): PlanText {
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const protectedLines = findProtectedLines(lines.join("\n"));
  const steps: OpenStep[] = [];
  const summary: string[] = [];
  const markdown: string[] = [];
  let title: string | undefined;
  let step: OpenStep | undefined;
  for (const [index, line] of lines.entries()) {
    const isProtected = protectedLines.has(index);
    if (!isProtected && step && /^(?: {2,}|\t+)\S/.test(line)) {
      step.lines.push(line.trim());
      continue;
    }
    step = undefined;
    const heading = isProtected || title !== undefined ? undefined : readHeading(line);
    const item = isProtected ? null : CHECKLIST_ITEM.exec(line);
    if (heading) title = markdownLineText(heading);
    else if (item) {
      const isFirstOpen = !steps.some((each) => each.status === "in-progress");
      step = {
        title: markdownLineText((item[2] ?? "").trim()),
        status: stepStatus(item[1] ?? "", isFirstOpen),
        lines: [],
      };
      steps.push(step);
    } else {
      markdown.push(line);
      if (line.trim() !== "") summary.push(line.trim());
    }
  }
  return {
    ...(title !== undefined && { title }),
    summary,
    summaryMarkdown: markdown.join("\n").trim(),
    steps: steps.map(({ lines: detail, ...each }) => ({ ...each, detail: detail.join("\n") })),
    completed: steps.filter(({ status }) => status === "completed").length,
    total: steps.length,
    raw: text,
  };
}

function readHeading(line: string): string | undefined {
  const text = HEADING.exec(line)?.[1]?.trim() ?? "";
  return text.replace(/(?:^|[ \t]+)#+$/, "") || undefined;
}

function stepStatus(mark: string, isFirstOpen: boolean): PlanStep["status"] {
  if (mark === "~") return "cancelled";
  if (mark !== " ") return "completed";
  return isFirstOpen ? "in-progress" : "pending";
}

/** Lines of code, HTML and link definitions: a checklist in them is no checklist. */
function findProtectedLines(text: string): ReadonlySet<number> {
  const lines = new Set<number>();
  let line = 0;
  for (const { type, raw } of readMarkdownBlocks(text)) {
    const count = raw.split("\n").length - 1;
    if (type === "code" || type === "html" || type === "def") {
      const last = raw.endsWith("\n") ? line + count - 1 : line + count;
      for (let index = line; index <= last; index += 1) lines.add(index);
    }
    line += count;
  }
  return lines;
}
