import type { EngineEvent, SessionGoal } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { eventTouches } from "../../runtime/store/eventEffects";
import type { GoalCommand } from "../../runtime/wire/engineClient";
import { workObstacle } from "../../runtime/workspace/workObstacle";
import { directorySessionKey } from "../../util/ids";

/**
 * A session's standing goal changes by commands and by the engine itself, and an answer may come after something newer.
 * Two counters for each session tell: one moves with each command, one with each event.
 */

const OBJECTIVE_MAX_CHARS = 20_000;

export interface GoalToken {
  readonly key: string;
  readonly value: number;
}

function createGoalCounter() {
  const values = new Map<string, number>();
  const countOf = (key: string) => values.get(key) ?? 0;
  const token = (directory: string, sessionID: string): GoalToken => {
    const key = directorySessionKey(directory, sessionID);
    return { key, value: countOf(key) };
  };
  return {
    token,
    advance(directory: string, sessionID: string): GoalToken {
      const { key, value } = token(directory, sessionID);
      values.set(key, value + 1);
      return { key, value: value + 1 };
    },
    isCurrent: ({ key, value }: GoalToken) => countOf(key) === value,
  };
}

const requests = createGoalCounter();
const mutations = createGoalCounter();

export const currentGoalRequestToken: (directory: string, sessionID: string) => GoalToken = requests.token;
/** Makes older commands of the session stale. */
const beginGoalRequest: (directory: string, sessionID: string) => GoalToken = requests.advance;
export const isGoalRequestCurrent: (token: GoalToken) => boolean = requests.isCurrent;
export const goalMutationToken: (directory: string, sessionID: string) => GoalToken = mutations.token;
export const isGoalMutationCurrent: (token: GoalToken) => boolean = mutations.isCurrent;

export function bumpGoalMutation(directory: string, sessionID: string): void {
  mutations.advance(directory, sessionID);
}

type MaybeGoal = SessionGoal | null | undefined;

export function goalFingerprint(goal: MaybeGoal): string {
  if (!goal) return "none";
  return [goal.time.updated, goal.status, goal.turns, goal.maxTurns, goal.objective].join(":");
}

export function isGoalUnchangedSince(goal: MaybeGoal, fingerprint: string): boolean {
  return goalFingerprint(goal) === fingerprint;
}

/** Whether the answer of a command is newer than what the store has. */
function shouldApplyGoalAnswer(
  stored: MaybeGoal,
  answered: MaybeGoal,
  startedAt: number,
  hasObjective: boolean,
): boolean {
  if (stored) return stored.time.updated <= (answered ? answered.time.updated : startedAt);
  return !answered || hasObjective;
}

function isRequestedActiveGoal(goal: MaybeGoal, sessionID: string, objective: string): boolean {
  return (
    goal?.sessionID === sessionID &&
    goal.objective === objective &&
    goal.status === "active" &&
    Number.isFinite(goal.turns) &&
    goal.turns >= 0 &&
    Number.isFinite(goal.maxTurns) &&
    goal.maxTurns > 0 &&
    Number.isFinite(goal.time.created) &&
    Number.isFinite(goal.time.updated)
  );
}

export interface GoalEvent {
  readonly sessionID: string;
  readonly goal: SessionGoal | null;
}

export function readGoalEvent(event: EngineEvent): GoalEvent | null {
  const { sessionID, goal } = event.payload.properties ?? {};
  if (!eventTouches(event, "goal") || typeof sessionID !== "string") return null;
  return { sessionID, goal: isGoal(goal) ? goal : null };
}

function isGoal(value: unknown): value is SessionGoal {
  return asPlainRecord(value) !== undefined;
}

/** True when it stored the goal. */
export function applyGoalEvent(goals: EngineInstance["goals"], { sessionID, goal }: GoalEvent): boolean {
  if (goals[sessionID] === goal) return false;
  goals[sessionID] = goal;
  return true;
}

/** Sends the command and puts its answer into the store, unless something newer came in between. */
export async function submitGoalCommand(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  command: GoalCommand,
): Promise<{ readonly goal: SessionGoal | null }> {
  if (!sessionID) throw new Error("session required");
  const objective = "objective" in command ? command.objective.trim() : undefined;
  const isStatus = "action" in command && command.action === "status";
  const startsWork = objective !== undefined || ("action" in command && command.action === "resume");
  if (startsWork && workObstacle(runtime, directory) !== undefined) {
    throw new Error("Workspace is not ready for task execution");
  }
  if (objective !== undefined && (objective === "" || objective.length > OBJECTIVE_MAX_CHARS)) {
    throw new Error("goal objective must contain 1 to 20000 characters");
  }

  const storedGoal = () => runtime.store.get().instances[directory]?.goals[sessionID];
  const startedAt = Date.now();
  const fingerprint = goalFingerprint(storedGoal());
  const mutation = goalMutationToken(directory, sessionID);
  const request = isStatus ? currentGoalRequestToken(directory, sessionID) : beginGoalRequest(directory, sessionID);
  const answer = await runtime.api.goalCommand(directory, sessionID, objective === undefined ? command : { objective });
  if (objective !== undefined && !isRequestedActiveGoal(answer.goal, sessionID, objective)) {
    throw new Error("engine did not activate the requested goal");
  }

  const instance = runtime.store.get().instances[directory];
  const isCurrent = isGoalRequestCurrent(request) && isGoalMutationCurrent(mutation);
  const isNewer = isStatus
    ? isGoalUnchangedSince(storedGoal(), fingerprint)
    : shouldApplyGoalAnswer(storedGoal(), answer.goal, startedAt, objective !== undefined);
  if (instance && isCurrent && isNewer) {
    runtime.store.update(() => {
      instance.goals[sessionID] = answer.goal;
    });
  }
  if (objective !== undefined) {
    const isActive = isGoalRequestCurrent(request) && isRequestedActiveGoal(storedGoal(), sessionID, objective);
    if (!isActive) throw new Error("goal changed before submission completed");
  }
  return answer;
}
