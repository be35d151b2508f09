import type { MessageInfo } from "@ostrel/protocol/engine";
import { isTerminalWorkflowStatus, type WorkflowRun, type WorkflowRunStatus } from "@ostrel/protocol/workflow";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import type { WorkflowRunAssociation } from "../../thread/models/outputs/workflowOwners";
import { latestSessionWorkflowRuns } from "../../thread/models/outputs/workflowRuns";
import type { PartsByMessage } from "../../thread/models/records";
import { compareText } from "../../util/text";
import type { WorkflowRunEvidence } from "../background/evidence";
import {
  type Reply,
  type ReportAcknowledgement,
  readWorkflowTranscript,
  type WorkflowTranscriptFacts,
} from "./transcriptFacts";

/**
 * Where the card of a workflow run stands: above the composer while the run is current, and beside the answer about its
 * results afterwards. Only what the conversation itself shows moves it there.
 */

export type WorkflowCardPhase =
  | Exclude<WorkflowRunStatus, "succeeded">
  | "summarizing"
  | "retrying"
  | "waiting-delivery"
  | "completed"
  | "unknown";

export interface WorkflowCardEntry {
  readonly run: WorkflowRun;
  readonly phase: WorkflowCardPhase;
  /** What the card says may be out of date. */
  readonly stale: boolean;
  /** The message that the card stands beside, once it has left the composer. */
  readonly messageID?: string | undefined;
  /** That message is the answer about the results. */
  readonly isSummarized?: boolean;
}

export interface WorkflowCardLifecycle {
  readonly dock: readonly WorkflowCardEntry[];
  readonly history: readonly WorkflowCardEntry[];
}

export interface WorkflowCardInput {
  readonly directory: string;
  readonly sessionID: string;
  readonly runs: readonly WorkflowRun[];
  readonly evidence: readonly WorkflowRunEvidence[];
  readonly transcript: WorkflowRunAssociation;
  readonly ownership: TurnOwnership;
  /** Oldest first. */
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly connection: string;
  readonly transcriptReady: boolean;
  readonly parentStatus: "idle" | "busy" | "retry";
  readonly activeTurnID: string | undefined;
  /** Runs whose card stood above the composer before. */
  readonly retainedDockRunIDs: ReadonlySet<string>;
}

const NO_CARDS: WorkflowCardLifecycle = Object.freeze({ dock: [], history: [] });

export function buildWorkflowCardLifecycle(input: WorkflowCardInput): WorkflowCardLifecycle {
  const { directory, sessionID } = input;
  const evidence = new Map(input.evidence.map((each) => [each.id, each]));
  const runs = latestSessionWorkflowRuns(input.runs, directory, sessionID).sort(
    (a, b) => b.createdAt - a.createdAt || compareText(a.id, b.id),
  );
  if (runs.length === 0) return NO_CARDS;
  const revisionOf = (run: WorkflowRun) => Math.max(run.revision, evidence.get(run.id)?.revision ?? 0);
  const facts = readWorkflowTranscript({
    ...input,
    runs: new Map(runs.map((run) => [run.id, { run, revision: revisionOf(run) }])),
  });
  const dock: WorkflowCardEntry[] = [];
  const history: WorkflowCardEntry[] = [];
  for (const run of runs) {
    const entry = placeCard(input, facts, describeRun(input, facts, run, evidence.get(run.id)));
    if (entry) (entry.messageID === undefined ? dock : history).push(entry);
  }
  return { dock, history };
}

interface RunKnowledge {
  readonly run: WorkflowRun;
  readonly revision: number;
  readonly status: WorkflowRunStatus | "unknown";
  readonly stale: boolean;
  /** All sources agree on the run as the page has it. */
  readonly isSure: boolean;
  readonly isOver: boolean;
  /** Whether results still wait, as far as the evidence isn't older than the run. */
  readonly pendingDelivery: boolean | undefined;
  /** The conversation has got the results. */
  readonly isDelivered: boolean;
  readonly acknowledgements: readonly ReportAcknowledgement[];
  /** The user message whose turn has started the run. */
  readonly owner: string | undefined;
}

function describeRun(
  { connection, ownership, transcript }: WorkflowCardInput,
  facts: WorkflowTranscriptFacts,
  run: WorkflowRun,
  evidence: WorkflowRunEvidence | undefined,
): RunKnowledge {
  const lead = evidence ? evidence.revision - run.revision : -1;
  const isConflict = lead === 0 && evidence?.status !== run.status;
  const isSure = lead <= 0 && !isConflict && !facts.reportedAhead.has(run.id);
  const stale = connection !== "synced" || !isSure || evidence?.nodesSyncing === true;
  return {
    run,
    revision: Math.max(run.revision, evidence?.revision ?? 0),
    status: isConflict ? "unknown" : lead > 0 && evidence ? evidence.status : run.status,
    stale,
    isSure,
    isOver: isTerminalWorkflowStatus(run.status),
    pendingDelivery: lead >= 0 ? evidence?.pendingDelivery : undefined,
    isDelivered: !stale && lead === 0 && evidence?.pendingDelivery === false,
    acknowledgements: facts.acknowledgements.get(run.id) ?? [],
    owner:
      ownership.workflowOwnerByRunID.get(run.id) ??
      transcript.byRunID.get(run.id)?.userMessageID ??
      run.originMessageID,
  };
}

function placeCard(
  input: WorkflowCardInput,
  facts: WorkflowTranscriptFacts,
  known: RunKnowledge,
): WorkflowCardEntry | undefined {
  const { run, status, stale, isOver, pendingDelivery } = known;
  const summary = findSummary(input, facts, known);
  if (summary) {
    const phase = run.status === "succeeded" ? "completed" : run.status;
    return { run, phase, stale, messageID: summary.message.id, isSummarized: true };
  }
  const isSummarizing = isBeingSummarized(input, facts, known);
  const phase = findPhase(input, known, isSummarizing);
  const isStillRunning = !isOver || (status !== "unknown" && !isTerminalWorkflowStatus(status));
  const isKept = input.retainedDockRunIDs.has(run.id) && stale && pendingDelivery === undefined;
  const isCurrent =
    isStillRunning || pendingDelivery === true || isSummarizing || isReportCurrent(input, facts, known) || isKept;
  if (isCurrent) return { run, phase, stale };
  const startedBy = input.transcript.byRunID.get(run.id)?.messageID;
  const isLoaded = startedBy !== undefined && input.messages.some(({ id }) => id === startedBy);
  return isLoaded ? { run, phase: "unknown", stale, messageID: startedBy } : undefined;
}

function findPhase(
  { parentStatus }: WorkflowCardInput,
  { run, status, stale, pendingDelivery }: RunKnowledge,
  isSummarizing: boolean,
): WorkflowCardPhase {
  if (stale || status === "unknown") return "unknown";
  if (isSummarizing) return parentStatus === "retry" ? "retrying" : "summarizing";
  if (status !== "succeeded") return status;
  return run.status === "succeeded" && pendingDelivery === true ? "waiting-delivery" : "unknown";
}

/** The last report that the conversation has seen is the newest one. */
function currentAcknowledgement(facts: WorkflowTranscriptFacts, { run, revision, isOver, ...known }: RunKnowledge) {
  const last = known.acknowledgements.at(-1);
  const isNewest = last?.revision === revision && !facts.reportedAhead.has(run.id);
  return isOver && isNewest ? last : undefined;
}

function isReportCurrent(input: WorkflowCardInput, facts: WorkflowTranscriptFacts, known: RunKnowledge): boolean {
  const turnMessageID = currentAcknowledgement(facts, known)?.turnMessageID;
  if (turnMessageID === undefined) return false;
  const turnID = input.ownership.turnIDByUserID.get(turnMessageID) ?? turnMessageID;
  return turnMessageID === facts.latestUserID || (input.transcriptReady && turnID === facts.latestIntentTurn);
}

/** The answer about the run's results. */
function findSummary(
  { ownership }: WorkflowCardInput,
  facts: WorkflowTranscriptFacts,
  known: RunKnowledge,
): Reply | undefined {
  const { run, revision, isSure, isOver, isDelivered, owner } = known;
  const { latestReplies, isConsistent } = facts;
  const byPlace = (a: Reply, b: Reply) => a.index - b.index;
  const answers = known.acknowledgements.flatMap((ack) => {
    const reply = latestReplies.get(ack.turnMessageID);
    const isAnswer = reply?.isFinal === true && reply.index > ack.index && (!ack.needsAck || isDelivered);
    return isAnswer && ack.revision === revision ? [reply] : [];
  });
  const completion = isSure && isOver ? answers.sort(byPlace)[0] : undefined;

  const turnOf = (userMessageID: string) => ownership.turnIDByUserID.get(userMessageID);
  const ownerTurn = isDelivered && isOver && owner !== undefined ? turnOf(owner) : undefined;
  const ownerReply = [...latestReplies]
    .filter(([userMessageID, { message, isFinal }]) => {
      const { created, completed = Number.NaN } = message.time;
      const isInTurn = ownerTurn !== undefined && turnOf(userMessageID) === ownerTurn;
      const isLater = created > run.updatedAt && completed >= created;
      return isInTurn && isLater && isFinal && isConsistent(userMessageID, run.id, revision);
    })
    .map(([, reply]) => reply)
    .sort(byPlace)[0];
  return completion && !(ownerReply && completion.index > ownerReply.index) ? completion : ownerReply;
}

/** The agent works on the answer about the results right now. */
function isBeingSummarized(input: WorkflowCardInput, facts: WorkflowTranscriptFacts, known: RunKnowledge): boolean {
  const { ownership, parentStatus, transcriptReady } = input;
  const { run, revision, isOver, isDelivered, owner } = known;
  const { latestUserID, latestIntentTurn } = facts;
  if (parentStatus === "idle" || !isOver || latestUserID === undefined) return false;
  const currentTurn = input.activeTurnID ?? latestUserID;
  const isCurrentOrOwner = currentTurn === latestUserID || ownership.turnIDByUserID.get(latestUserID) === currentTurn;
  if (currentAcknowledgement(facts, known)?.turnMessageID === latestUserID && isCurrentOrOwner) return true;
  return (
    transcriptReady &&
    isDelivered &&
    owner !== undefined &&
    owner === latestIntentTurn &&
    facts.isConsistent(latestUserID, run.id, revision) &&
    (currentTurn === latestUserID || currentTurn === owner || ownership.turnIDByUserID.get(currentTurn) === owner)
  );
}
