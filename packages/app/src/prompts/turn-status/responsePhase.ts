import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { splitReasoningText } from "../../thread/models/reasoningText";
import { isCompactionSummaryMessage, type PartsByMessage, partsOf } from "../../thread/models/records";
import { lastMeaningfulLine } from "../../util/text";

/** What the agent is doing now, in one word. */
export type ResponsePhase =
  | "stopping"
  | "question"
  | "approval"
  | "confirming"
  | "retrying"
  | "failed"
  | "stopped"
  | "thinking"
  | "tools"
  | "replying"
  | "waiting"
  | "completed"
  | "ended";

export const ACTIVE_RESPONSE_PHASES: ReadonlySet<ResponsePhase> = new Set([
  "thinking",
  "tools",
  "replying",
  "waiting",
  "retrying",
]);

/** The turn is over, and its answer says how. */
export const QUIET_RESPONSE_PHASES: ReadonlySet<ResponsePhase> = new Set(["stopped", "completed", "ended"]);

export interface ResponsePhaseInput {
  /** The turn runs. */
  readonly busy: boolean;
  readonly retry: boolean;
  readonly stopping: boolean;
  readonly question: boolean;
  readonly approval: boolean;
  /** How the turn has ended, or goes on. */
  readonly outcome: string;
  /** The latest prompt. */
  readonly turnID: string | undefined;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
}

function resolveResponsePhase(input: ResponsePhaseInput): ResponsePhase {
  const { busy, outcome } = input;
  if (input.stopping) return "stopping";
  if (input.question) return "question";
  if (input.approval) return "approval";
  if (outcome === "confirming") return "confirming";
  if (input.retry && busy) return "retrying";
  if (!busy && outcome === "failed") return "failed";
  if (!busy && outcome === "cancelled") return "stopped";
  const replies = repliesOfTurn(input);
  if (busy) return phaseOfOpenReplies(replies, input.parts);
  const [newest] = replies;
  const isComplete = newest?.finish === "stop" && !newest.error && Number.isFinite(newest.time.completed);
  return isComplete ? "completed" : "ended";
}

/** Newest first. */
function repliesOfTurn({ messages, turnID }: ResponsePhaseInput): readonly MessageInfo[] {
  const start = messages.findLastIndex(({ id }) => id === turnID);
  return messages
    .slice(start + 1)
    .filter(
      (message) => message.role === "assistant" && message.parentID === turnID && !isCompactionSummaryMessage(message),
    )
    .reverse();
}

function phaseOfOpenReplies(replies: readonly MessageInfo[], parts: PartsByMessage): ResponsePhase {
  let candidate: ResponsePhase | undefined;
  for (const part of openParts(replies, parts)) {
    if (part.type === "tool" && (part.state.status === "running" || part.state.status === "pending")) return "tools";
    candidate ??= phaseOfPart(part);
  }
  return candidate ?? "waiting";
}

/** Newest first, of replies that are still being written. */
function openParts(replies: readonly MessageInfo[], parts: PartsByMessage): readonly MessagePart[] {
  return replies
    .filter(({ time }) => time.completed === undefined)
    .flatMap(({ id }) => [...partsOf(parts, id)].reverse());
}

function phaseOfPart(part: MessagePart): ResponsePhase | undefined {
  const isOpen = (part.type === "reasoning" || part.type === "text") && part.time?.end === undefined;
  if (!isOpen || part.text.trim() === "") return undefined;
  if (part.type === "reasoning") return "thinking";
  const split = splitReasoningText(part.text);
  if (split?.text.trim() !== "") return "replying";
  return split.reasoning.trim() !== "" || split.unclosed ? "thinking" : undefined;
}

export interface ResponseStatus {
  readonly phase: ResponsePhase;
  /** While the agent thinks, its latest thought; "" where there is nothing to tell. */
  readonly detail?: string | undefined;
}

export function resolveResponseStatus(input: ResponsePhaseInput): ResponseStatus {
  const phase = resolveResponsePhase(input);
  // The prompt has arrived before its turn runs: nothing has ended.
  if (phase === "ended" && repliesOfTurn(input).length === 0) return { phase, detail: "" };
  if (phase !== "thinking") return { phase };
  for (const part of openParts(repliesOfTurn(input), input.parts)) {
    const isOpen = (part.type === "reasoning" || part.type === "text") && part.time?.end === undefined;
    if (!isOpen) continue;
    const thought = part.type === "reasoning" ? part.text : (splitReasoningText(part.text)?.reasoning ?? "");
    if (thought.trim() !== "") return { phase, detail: lastMeaningfulLine(thought) || undefined };
  }
  return { phase };
}
