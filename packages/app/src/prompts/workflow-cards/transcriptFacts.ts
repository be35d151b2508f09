import type { MessageInfo, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { isTerminalWorkflowStatus, type WorkflowRun } from "@ostrel/protocol/workflow";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import {
  isCompactionSummaryMessage,
  isFinalAnswerMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  toolFields,
  toolOutputRecord,
} from "../../thread/models/records";
import { isSyntheticDeliveryMessage } from "../../thread/models/tasks/reminders";
import { parseWorkflowReport } from "../background/turnContext";

/** What the conversation has taken up of its workflow runs, read from its messages. */

/** At this point the conversation has seen the run at this revision. */
export interface ReportAcknowledgement {
  readonly turnMessageID: string;
  readonly index: number;
  readonly revision: number;
  /** The agent may not have got the result yet. */
  readonly needsAck: boolean;
}

export interface Reply {
  readonly message: MessageInfo;
  readonly index: number;
  readonly isFinal: boolean;
}

export interface WorkflowTranscriptFacts {
  readonly latestUserID: string | undefined;
  /** The turn of the user's last request. */
  readonly latestIntentTurn: string | undefined;
  /** Runs of which the conversation has seen a newer revision than the page. */
  readonly reportedAhead: ReadonlySet<string>;
  /** By run, in the order in which they came. */
  readonly acknowledgements: ReadonlyMap<string, readonly ReportAcknowledgement[]>;
  /** By user message. */
  readonly latestReplies: ReadonlyMap<string, Reply>;
  /** Nothing that the message says contradicts the run at this revision. */
  isConsistent(userMessageID: string, runID: string, revision: number): boolean;
}

export interface FactsInput {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly ownership: TurnOwnership;
  /** The session's runs with the newest revision that any source knows. */
  readonly runs: ReadonlyMap<string, { readonly run: WorkflowRun; readonly revision: number }>;
}

export function readWorkflowTranscript(input: FactsInput): WorkflowTranscriptFacts {
  const { sessionID, messages, parts, ownership, runs } = input;
  const userIDs = new Set<string>();
  /** By user message: the runs that its turn names, with the revision where there is one. */
  const mentions = new Map<string, Map<string, number | undefined>>();
  const reportedAhead = new Set<string>();
  const acknowledgements = new Map<string, ReportAcknowledgement[]>();
  const latestReplies = new Map<string, Reply>();
  let latestUserID: string | undefined;
  let latestIntentTurn: string | undefined;

  function mention(userMessageID: string, runID: string, revision?: number): void {
    const own = mentions.get(userMessageID) ?? new Map<string, number | undefined>();
    mentions.set(userMessageID, own.set(runID, revision ?? own.get(runID)));
  }

  function acknowledge(runID: string, next: ReportAcknowledgement): void {
    const known = acknowledgements.get(runID) ?? [];
    const earlier = known.find(({ turnMessageID }) => turnMessageID === next.turnMessageID);
    const isSure = earlier?.revision === next.revision && !earlier.needsAck;
    const others = known.filter((each) => each !== earlier);
    acknowledgements.set(runID, [...others, isSure ? { ...next, needsAck: false } : next]);
  }

  function readReports(message: MessageInfo, index: number): void {
    for (const part of partsOf(parts, message.id)) {
      const report = part.type === "text" ? parseWorkflowReport(part.text) : undefined;
      if (!report || !Number.isSafeInteger(report.revision)) continue;
      const { runID, revision } = report;
      mention(message.id, runID, revision);
      const known = runs.get(runID);
      if (known && revision > known.revision) reportedAhead.add(runID);
      if (revision !== known?.revision) continue;
      acknowledge(runID, { turnMessageID: message.id, index, revision, needsAck: false });
    }
  }

  function readToolCall(part: ToolPart, turnMessageID: string, index: number): void {
    const { status, input: toolInput, metadata, output } = toolFields(part);
    const record = status === "completed" ? toolOutputRecord(output) : {};
    const reported = asPlainRecord(record["workflow"]) ?? record;
    for (const id of [toolInput["runID"], metadata["workflowID"], reported["runID"]]) {
      if (isNonBlankText(id) && id.length <= 256) mention(turnMessageID, id);
    }
    const known = typeof reported["runID"] === "string" ? runs.get(reported["runID"]) : undefined;
    if (!known) return;
    const { run, revision } = known;
    const toolRevision = workflowStatusToolRevision(part, run, record);
    const reportedRevision = toolRevision ?? readRevision(reported["revision"]);
    if (reportedRevision !== undefined) mention(turnMessageID, run.id, reportedRevision);
    const isConfirmed = confirmsTerminalRunStatus(part, run, revision, reported);
    if (!isConfirmed && toolRevision !== revision) return;
    acknowledge(run.id, { turnMessageID, index, revision, needsAck: !isConfirmed });
  }

  for (const [index, message] of messages.entries()) {
    if (message.sessionID !== sessionID) continue;
    const { id, role, parentID } = message;
    const ownParts = partsOf(parts, id);
    if (role === "user") {
      userIDs.add(id);
      latestUserID = id;
      if (isSyntheticDeliveryMessage(message, ownParts, sessionID)) readReports(message, index);
      else if (message.turn !== "control") latestIntentTurn = ownership.turnIDByUserID.get(id) ?? id;
    } else if (parentID !== undefined && !isCompactionSummaryMessage(message)) {
      const isFinal = isFinalAnswerMessage(message, ownParts) && (message.time.completed ?? 0) > 0;
      latestReplies.set(parentID, { message, index, isFinal });
      for (const part of ownParts) {
        const isReport = part.type === "tool" && (part.tool === "workflow_status" || part.tool === "workflow_report");
        if (isReport && isOwnPart(part, message)) readToolCall(part, parentID, index);
      }
    }
  }
  return {
    latestUserID,
    latestIntentTurn,
    reportedAhead,
    acknowledgements,
    latestReplies,
    isConsistent(userMessageID, runID, revision) {
      const own = mentions.get(userMessageID);
      if (!userIDs.has(userMessageID) || (own && !own.has(runID))) return false;
      return (own?.get(runID) ?? revision) === revision;
    },
  };
}

function readRevision(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined;
}

/** The call names no other run. */
function toolPartTargetsRun(part: ToolPart, runID: string): boolean {
  const { input, metadata } = toolFields(part);
  return [input["runID"], metadata["workflowID"]].every((id) => id === undefined || id === runID);
}

/** The newest revision among the messages that a status call has read. */
function workflowStatusToolRevision(
  part: ToolPart,
  run: Pick<WorkflowRun, "id" | "planVersion">,
  output: PlainRecord,
): number | undefined {
  const { messages } = output;
  const isRead = part.tool === "workflow_status" && toolFields(part).status === "completed";
  if (!isRead || !toolPartTargetsRun(part, run.id) || output["runID"] !== run.id || !Array.isArray(messages)) {
    return undefined;
  }
  const revisions = messages.filter(isPlainRecord).flatMap(({ runID, revision, planVersion }) => {
    const isOwn = runID === run.id && (planVersion === undefined || planVersion === run.planVersion);
    return (isOwn ? readRevision(revision) : undefined) ?? [];
  });
  return revisions.length > 0 ? Math.max(...revisions) : undefined;
}

/** The agent has read that the run is over, exactly as the page knows it. */
function confirmsTerminalRunStatus(
  part: ToolPart,
  run: Pick<WorkflowRun, "id" | "status" | "sessionID" | "directory">,
  knownRevision: number,
  reported: PlainRecord,
): boolean {
  const { runID, revision, status, sessionID = run.sessionID, directory = run.directory } = reported;
  return (
    toolFields(part).status === "completed" &&
    toolPartTargetsRun(part, run.id) &&
    runID === run.id &&
    revision === knownRevision &&
    status === run.status &&
    isTerminalWorkflowStatus(run.status) &&
    sessionID === run.sessionID &&
    directory === run.directory
  );
}
