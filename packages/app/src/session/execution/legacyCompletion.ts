import { LimitedMap } from "@ostrel/protocol/collections";
import type { CompletionState } from "./completionStates";

/** A turn that has finished, reported once. */
export interface CompletionNotice {
  readonly directory: string;
  readonly sessionID: string;
  readonly title: string;
  readonly completionID: string;
  readonly finalReply?: string;
  readonly failed?: true;
}

export interface CompletionTracker {
  /** `targeted`: these are only some of the sessions. */
  consume(states: Iterable<CompletionState>, targeted?: boolean): readonly CompletionNotice[];
}

const MAX_RETIRED = 512;
const MAX_TRACKED = 2048;

interface Tracked {
  /** The session was seen at work since the last report. */
  readonly isArmed: boolean;
  readonly lastCompletionID: string | undefined;
  /** The result that the session had before: it doesn't count as a new one. */
  readonly baselineResultID: string | undefined;
  /** The last result that was seen to come. */
  readonly observedResultID?: string | undefined;
}

/**
 * Finds from one look at the store to the next which turns have finished: a session must be seen at work, and then with
 * a new result that came while this window watched. A result that is only loaded later doesn't count.
 */
export function createCompletionTracker({ includeFailures = false } = {}): CompletionTracker {
  const tracked = new Map<string, Tracked>();
  /** Sessions whose end belongs to a workflow: they never report. */
  const retired = new LimitedMap<string, true>(MAX_RETIRED);

  const settled = ({ completionID, resultID }: CompletionState): Tracked => ({
    isArmed: false,
    lastCompletionID: completionID,
    baselineResultID: resultID,
  });

  function take(state: CompletionState): CompletionNotice | undefined {
    const { key, running, resultID, completionID, failed, completionConfirmed } = state;
    if (state.workflowChild) {
      retired.delete(key);
      retired.set(key, true);
    }
    const known = tracked.get(key);
    if (retired.has(key)) {
      tracked.set(key, settled(state));
      return undefined;
    }
    if (!known) {
      // A prompt may be here before its session is at work: without a result its turn isn't over either.
      const isOver = !running && resultID !== undefined;
      tracked.set(key, { ...settled(state), isArmed: running, ...(!isOver && { lastCompletionID: undefined }) });
      return undefined;
    }
    const isArmed = known.isArmed || running;
    const observedResultID = state.freshResult ? resultID : known.observedResultID;
    const isWaiting = (state.blocked || !completionConfirmed) && !failed;
    const isNew =
      resultID !== undefined &&
      resultID === observedResultID &&
      resultID !== known.baselineResultID &&
      completionID !== known.lastCompletionID;
    if (isWaiting || running || !isArmed || !isNew) {
      // A result that didn't come with an event was there before.
      const isOld = !isWaiting && resultID !== undefined && resultID !== observedResultID;
      tracked.set(key, { ...known, isArmed, observedResultID, ...(isOld && { baselineResultID: resultID }) });
      return undefined;
    }
    tracked.set(key, settled(state));
    if (state.silent || (failed && !(includeFailures && completionConfirmed))) return undefined;
    const { directory, sessionID, title, finalReply } = state;
    const notice = { directory, sessionID, title, completionID };
    if (failed) return { ...notice, failed: true };
    return { ...notice, ...(finalReply !== undefined && { finalReply }) };
  }

  return {
    consume(states, targeted = false) {
      const seen = new Set<string>();
      const notices: CompletionNotice[] = [];
      for (const state of states) {
        seen.add(state.key);
        const notice = take(state);
        if (notice) notices.push(notice);
      }
      for (const key of tracked.keys()) {
        if (tracked.size > MAX_TRACKED || (!targeted && !seen.has(key))) tracked.delete(key);
      }
      return notices;
    },
  };
}
