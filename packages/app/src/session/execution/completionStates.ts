import type { EngineEvent, MessageInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { sessionOfEvent } from "../../runtime/store/eventEffects";
import { isVisibleTextPart, partsOf } from "../../thread/models/records";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import { backgroundTaskIdFromReminder } from "../../thread/models/tasks/reminders";
import { finalReplyOfLatestTurn, latestUserMessages } from "../lifecycle/latestTurn";
import { type DerivedSessionState, deriveSessionState, isDormant } from "../lifecycle/state";
import type { SessionContext, SessionWorkSnapshot } from "../lifecycle/workPartition";
import { findSession } from "../lists/metadataIndex";
import { noticeTitle } from "../titles/autoTitle";

/** The state of a session's latest turn, as far as it tells whether the turn has finished. */
export interface CompletionState {
  readonly key: string;
  readonly directory: string;
  readonly sessionID: string;
  readonly title: string;
  readonly running: boolean;
  /** Work that belongs to the turn goes on, such as a workflow run: the turn can't have finished. */
  readonly blocked: boolean;
  readonly completionConfirmed: boolean;
  /** Names the turn. */
  readonly completionID: string;
  /** Names its answer or failure. */
  readonly resultID: string | undefined;
  /** The result came with the event that is being applied. */
  readonly freshResult: boolean;
  readonly finalReply?: string;
  readonly failed: boolean;
  /** The turn only takes up the result of a task that the session has launched. */
  readonly silent: boolean;
  /** The session's end isn't reported by itself, such as that of a workflow's step. */
  readonly workflowChild: boolean;
}

export function lengthPrefixedPair(a: string, b: string): string {
  return `${a.length}:${a}|${b.length}:${b}`;
}

export interface CompletionTarget {
  readonly directory: string;
  readonly sessionID: string;
}

export interface CollectCompletionOptions {
  readonly sessionWork: (directory: string, sessionID: string) => SessionWorkSnapshot;
  /** Limits the states to this session and those above it. */
  readonly target?: CompletionTarget | undefined;
  readonly workflowChildSessionKeys?: ReadonlySet<string>;
  readonly includeFinalReply?: boolean;
  readonly event?: EngineEvent | undefined;
}

/** A state with the records that it was made from. */
export interface CollectedCompletion {
  readonly state: CompletionState;
  readonly context: SessionContext;
  readonly derived: DerivedSessionState;
  readonly reply: MessageInfo | undefined;
}

export function collectCompletionStates(
  state: EngineState,
  options: CollectCompletionOptions,
): ReadonlyMap<string, CollectedCompletion> {
  const { target } = options;
  const collected = new Map<string, CollectedCompletion>();
  for (const directory of target ? [target.directory] : Object.keys(state.instances)) {
    const instance = state.instances[directory];
    if (!instance) continue;
    for (const sessionID of target ? chainOf(instance, target.sessionID) : sessionIDsOf(instance)) {
      const session = findSession(instance, sessionID);
      if (!session && !instance.statuses[sessionID]) continue;
      const context = { instance, session, directory, ...options.sessionWork(directory, sessionID) };
      // A session without any work can't have a turn that finishes now.
      if (!target && isDormant(context)) continue;
      const completion = collectOne(instance, directory, sessionID, context, options);
      collected.set(completion.state.key, completion);
    }
  }
  return collected;
}

function sessionIDsOf({ sessions, statuses }: EngineInstance): Iterable<string> {
  return new Set([...sessions.map(({ id }) => id), ...Object.keys(statuses)]);
}

/** The session and all above it: a child's end may be its parent's. */
function chainOf(instance: EngineInstance, sessionID: string): Iterable<string> {
  const chain = new Set([sessionID]);
  // The set grows while it is walked.
  for (const id of chain) {
    const parentID = findSession(instance, id)?.parentID;
    if (parentID) chain.add(parentID);
  }
  return chain;
}

function collectOne(
  instance: EngineInstance,
  directory: string,
  sessionID: string,
  context: SessionContext,
  options: CollectCompletionOptions,
): CollectedCompletion {
  const { session } = context;
  const { event, workflowChildSessionKeys, includeFinalReply = true } = options;
  const derived = deriveSessionState(context);
  const reply = finalReplyOfLatestTurn(instance, session);
  const key = lengthPrefixedPair(directory, sessionID);
  const prompt = latestUserMessages(instance, sessionID).latest;
  const turn = prompt?.id ?? `updated-${session?.time.updated ?? session?.time.created ?? 0}`;
  const { foregroundFailureID } = derived;
  const text = includeFinalReply && session && reply ? visibleReplyText(instance, reply) : "";
  const state: CompletionState = {
    key,
    directory,
    sessionID,
    title: noticeTitle(instance, sessionID),
    running: derived.hasActiveWork,
    blocked: context.workflow !== undefined,
    completionConfirmed: derived.completionConfirmed,
    completionID: lengthPrefixedPair(directory, `${sessionID}:${turn}`),
    resultID: foregroundFailureID ?? (reply && `${reply.id}:${reply.time.completed}`),
    freshResult: isFresh(event, directory, sessionID, reply, foregroundFailureID !== undefined),
    ...(text !== "" && { finalReply: text }),
    failed: derived.hasCurrentError || derived.lifecycle === "cancelled",
    silent: isOwnTaskDelivery(instance, sessionID, prompt),
    workflowChild: workflowChildSessionKeys?.has(key) || sessionID.startsWith("ses_workflow_"),
  };
  return { state, context, derived, reply };
}

function isFresh(
  event: EngineEvent | undefined,
  directory: string,
  sessionID: string,
  reply: MessageInfo | undefined,
  hasFailed: boolean,
): boolean {
  if (event?.directory !== directory) return false;
  const { type, properties } = event.payload;
  if (type === "message.updated")
    return reply !== undefined && asPlainRecord(properties?.["info"])?.["id"] === reply.id;
  return hasFailed && type === "session.error" && sessionOfEvent(event) === sessionID;
}

function isOwnTaskDelivery(instance: EngineInstance, sessionID: string, prompt: MessageInfo | undefined): boolean {
  const taskIDs = partsOf(instance.parts, prompt?.id ?? "").map(backgroundTaskIdFromReminder);
  const taskID = taskIDs.find((id) => id !== undefined);
  if (taskID === undefined) return false;
  return (instance.messages[sessionID] ?? []).some(({ id }) =>
    partsOf(instance.parts, id).some((part) => backgroundTaskLaunchFromToolPart(part)?.taskId === taskID),
  );
}

function visibleReplyText({ parts }: EngineInstance, { id }: MessageInfo): string {
  const texts = partsOf(parts, id).filter(isVisibleTextPart);
  return texts
    .map(({ text }) => text)
    .join("\n")
    .trim();
}
