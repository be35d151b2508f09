import type { QuestionRecord, SessionInfo } from "@ostrel/protocol/engine";
import type { EngineState } from "../../runtime/store/engineStore";

/**
 * The same session may be listed in two workspaces, and its question with it. All views must agree on whose it is, and
 * which copy counts.
 */

export type FindOwner = (
  state: EngineState,
  sessionID: string,
  sessions?: readonly SessionInfo[],
) => string | undefined;
export type IsResolved = (sessionID: string, questionID: string) => boolean;

export function sessionsWithId(state: EngineState, sessionID: string): readonly SessionInfo[] {
  return Object.values(state.instances).flatMap(
    (instance) => instance?.sessions.filter((session) => session.id === sessionID && session.directory) ?? [],
  );
}

/** The workspace that all records name, or that of the newest one. Nothing while that can't be decided. */
export function directoryOfNewestSession(sessions: readonly SessionInfo[]): string | undefined {
  const directories = new Set(sessions.map(({ directory }) => directory));
  if (directories.size <= 1) return sessions[0]?.directory;
  const times = sessions.map(({ time }) => time?.updated);
  if (!times.every((time) => Number.isFinite(time))) return undefined;
  const latest = Math.max(...times);
  const newest = new Set(sessions.filter(({ time }) => time.updated === latest).map(({ directory }) => directory));
  return newest.size === 1 ? [...newest][0] : undefined;
}

export const resolveQuestionOwner: FindOwner = (state, sessionID, sessions = sessionsWithId(state, sessionID)) =>
  directoryOfNewestSession(sessions);

/** Equal texts: the same question in the same state. Only the engine's clock may differ. */
export function questionText({ serverTime: _clock, ...question }: QuestionRecord): string {
  return JSON.stringify(question);
}

/** The copy that counts. Nothing when it is settled, or when two copies contradict each other. */
export function pickCurrentQuestionRevision(records: readonly QuestionRecord[]): QuestionRecord | undefined {
  const revisions = records.map(({ revision }) => revision ?? Number.NaN);
  const latest = revisions.every(Number.isFinite) ? Math.max(...revisions) : undefined;
  const current = latest === undefined ? records : records.filter(({ revision }) => revision === latest);
  const [first, ...others] = current;
  if (!first || current.some(({ status }) => status === "answered" || status === "cancelled")) return undefined;
  return others.every((other) => questionText(other) === questionText(first)) ? first : undefined;
}

function findCopies(state: EngineState, sessionID: string, questionID: string): readonly QuestionRecord[] {
  return Object.values(state.instances).flatMap(
    (instance) =>
      instance?.questions[sessionID]?.filter((each) => each.id === questionID && each.sessionID === sessionID) ?? [],
  );
}

export function findLiveQuestion(
  state: EngineState,
  sessionID: string,
  questionID: string,
  resolved: IsResolved = () => false,
): QuestionRecord | undefined {
  if (resolved(sessionID, questionID)) return undefined;
  return pickCurrentQuestionRevision(findCopies(state, sessionID, questionID));
}

export interface QuestionLookup {
  owner(sessionID: string): string | undefined;
  question(sessionID: string, questionID: string): QuestionRecord | undefined;
}

/** For one look at the state: remembers what it has found. */
export function createQuestionLookup(
  state: EngineState,
  findOwner: FindOwner = resolveQuestionOwner,
  resolved: IsResolved = () => false,
): QuestionLookup {
  const owners = new Map<string, string | undefined>();
  const questions = new Map<string, QuestionRecord | undefined>();
  const remember = <T>(known: Map<string, T | undefined>, key: string, find: () => T | undefined): T | undefined => {
    if (!known.has(key)) known.set(key, find());
    return known.get(key);
  };
  return {
    owner: (sessionID) => remember(owners, sessionID, () => findOwner(state, sessionID)),
    question: (sessionID, questionID) =>
      remember(questions, JSON.stringify([sessionID, questionID]), () =>
        findLiveQuestion(state, sessionID, questionID, resolved),
      ),
  };
}
