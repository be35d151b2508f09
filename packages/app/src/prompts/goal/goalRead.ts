import type { SessionGoal } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import {
  currentGoalRequestToken,
  goalFingerprint,
  goalMutationToken,
  isGoalMutationCurrent,
  isGoalRequestCurrent,
  isGoalUnchangedSince,
} from "../../session/actions/goal";
import { callEngine, type RequestTransport } from "../../util/engineHttp";

export type GoalReadPhase = "loading" | "ready" | "empty" | "error";

const GOAL_READ_TIMEOUT_MS = 10_000;

const GOAL_STATUSES = ["active", "paused", "done"];

function isSessionGoal(value: unknown, sessionID: string): value is SessionGoal {
  const goal = asPlainRecord(value);
  const time = asPlainRecord(goal?.["time"]);
  const { turns, maxTurns, status } = goal ?? {};
  return (
    goal?.["sessionID"] === sessionID &&
    typeof goal["objective"] === "string" &&
    GOAL_STATUSES.some((known) => known === status) &&
    Number.isFinite(turns) &&
    Number(turns) >= 0 &&
    Number.isFinite(maxTurns) &&
    Number(maxTurns) > 0 &&
    Number.isFinite(time?.["created"]) &&
    Number.isFinite(time?.["updated"])
  );
}

function validateGoalResponse(body: unknown, sessionID: string): SessionGoal | null {
  if (body === null || isSessionGoal(body, sessionID)) return body;
  throw new Error("Invalid goal response");
}

async function readSessionGoal(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  signal: AbortSignal,
): Promise<SessionGoal | null> {
  const path = `/goal?sessionID=${encodeURIComponent(sessionID)}`;
  const reply = await callEngine(transport, path, { directory, signal, timeoutMs: GOAL_READ_TIMEOUT_MS });
  return validateGoalResponse(reply, sessionID);
}

export interface GoalReadOptions {
  readonly runtime: Pick<EngineRuntime, "store" | "transport">;
  readonly directory: string;
  readonly sessionID: string;
  readonly onPhase: (phase: GoalReadPhase) => void;
  readonly onGoal: (goal: SessionGoal | null) => void;
}

/** Reads the goal once. If it changes meanwhile, the change is newer, and the result of the read is dropped. */
export function startGoalRead({ runtime, directory, sessionID, onPhase, onGoal }: GoalReadOptions): () => void {
  const { store } = runtime;
  const readInstance = () => store.get().instances[directory];
  const storedGoal = () => readInstance()?.goals[sessionID];
  const fingerprint = goalFingerprint(storedGoal());
  const request = currentGoalRequestToken(directory, sessionID);
  const mutation = goalMutationToken(directory, sessionID);
  const isCurrent = () =>
    readInstance() !== undefined &&
    isGoalRequestCurrent(request) &&
    isGoalMutationCurrent(mutation) &&
    isGoalUnchangedSince(storedGoal(), fingerprint);

  const controller = new AbortController();
  let isPending = true;
  let isOver = false;

  function end(): void {
    isPending = false;
    isOver = true;
    stopWatching();
    controller.abort();
  }
  function giveWay(): void {
    if (isOver) return;
    end();
    onPhase(storedGoal() ? "ready" : "empty");
  }
  function fail(): void {
    if (!isPending) return;
    if (!isCurrent()) {
      giveWay();
      return;
    }
    // The store is still watched: an event or a command may bring the goal after all.
    isPending = false;
    onPhase("error");
  }
  function accept(goal: SessionGoal | null): void {
    if (!isPending) return;
    if (!isCurrent()) {
      giveWay();
      return;
    }
    end();
    let isWritten = false;
    store.update((state) => {
      const instance = state.instances[directory];
      if (!instance || !isCurrent()) return;
      instance.goals[sessionID] = goal;
      isWritten = true;
    });
    if (isWritten) onGoal(goal);
    onPhase((isWritten ? goal : storedGoal()) ? "ready" : "empty");
  }

  onPhase("loading");
  const stopWatching = store.subscribe(() => {
    if (!isCurrent()) giveWay();
  });
  readSessionGoal(runtime.transport, directory, sessionID, controller.signal).then(accept, fail);
  return () => {
    if (!isOver) end();
  };
}

/** Why a goal stands still; the engine says it in English. */
export function describeGoalPauseReason(goal: Pick<SessionGoal, "status" | "reason">): string | undefined {
  const reason = goal.reason?.trim();
  if (goal.status !== "paused" || !reason) return undefined;
  const failures = /^Goal paused - the supervisor failed (\d+) times in a row\. Use \/goal resume to continue\.$/.exec(
    reason,
  )?.[1];
  if (failures !== undefined) return translate("goal.pauseReason.supervisor", { n: failures });
  const [, n, max] = /^Goal paused - (\d+)\/(\d+) turns used\. Use \/goal resume to continue\.$/.exec(reason) ?? [];
  if (n !== undefined && max !== undefined) return translate("goal.pauseReason.budget", { n, max });
  return reason === "Goal paused by user." ? translate("goal.pauseReason.user") : reason;
}
