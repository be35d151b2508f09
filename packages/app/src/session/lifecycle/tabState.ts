import type { EngineInstance } from "../../runtime/store/engineStore";
import { isAtWork } from "../lists/overviewEvents";
import { deriveSessionState, hasOpenQuestion, isDormant, sessionWorkPhase, WAITING_LIFECYCLES } from "./state";
import type { SessionWorkSnapshot, UnreadOutcome } from "./workPartition";

/** All sessions of a project as one mark on its tab. */
export interface WorkspaceTabState {
  readonly state: "none" | "error" | "attention" | "working" | "done";
  readonly counts: { readonly running: number; readonly waiting: number; readonly failed: number };
}

/** Of a project that isn't open only the unread outcomes are known. */
export function unopenedTabState(unread: readonly UnreadOutcome[]): WorkspaceTabState {
  const failed = unread.filter((outcome) => outcome === "error").length;
  const state = failed > 0 ? "error" : unread.length > 0 ? "done" : "none";
  return { state, counts: Object.freeze({ running: 0, waiting: 0, failed }) };
}

const URGENCY = ["error", "attention", "working", "done", "none"] as const;

/** Two things that are known of one project, as one mark. */
export function joinTabStates(a: WorkspaceTabState, b: WorkspaceTabState): WorkspaceTabState {
  const state = URGENCY.find((each) => each === a.state || each === b.state) ?? "none";
  return { state, counts: { ...a.counts, failed: Math.max(a.counts.failed, b.counts.failed) } };
}

export function workspaceTabState(
  instance: EngineInstance | undefined,
  directory: string,
  work?: (sessionID: string) => SessionWorkSnapshot,
  unread?: (sessionID: string) => boolean,
): WorkspaceTabState {
  if (!instance) return unopenedTabState([]);
  const sessions = instance.sessions.filter((session) => session.directory === directory);
  const ids = new Set(sessions.map(({ id }) => id));
  const roots = sessions.filter(({ parentID }) => !parentID || !ids.has(parentID));
  if (!work) return plainTabState(instance, sessions, roots);

  const states = roots.flatMap((session) => {
    const context = { instance, session, directory, ...work(session.id) };
    if (isDormant(context)) return [];
    const derived = deriveSessionState(context);
    return { ...derived, id: session.id, phase: sessionWorkPhase(context, derived) };
  });
  const isUnread = ({ id }: { readonly id: string }) => unread?.(id) ?? true;
  const count = (test: (state: (typeof states)[number]) => boolean) => states.filter(test).length;
  const counts = Object.freeze({
    running: count(({ hasActiveWork }) => hasActiveWork),
    waiting: count(({ lifecycle, phase }) => WAITING_LIFECYCLES.has(lifecycle) || WAITING_LIFECYCLES.has(phase)),
    failed: count((state) => state.hasCurrentError && isUnread(state)),
  });
  const needsAttention = states.some(
    (state) =>
      WAITING_LIFECYCLES.has(state.lifecycle) || (unread && WAITING_LIFECYCLES.has(state.phase) && !isUnread(state)),
  );
  const isDone = unread
    ? states.some((state) => state.completionConfirmed && isUnread(state))
    : states.some(({ completionConfirmed }) => completionConfirmed) &&
      states.every(({ hasHistory, completionConfirmed }) => !hasHistory || completionConfirmed);
  if (counts.failed > 0) return { state: "error", counts };
  if (needsAttention) return { state: "attention", counts };
  if (counts.running > 0) return { state: "working", counts };
  return { state: isDone ? "done" : "none", counts };
}

/** Before the work outside the messages is known: from statuses and requests alone. */
function plainTabState(
  instance: EngineInstance,
  sessions: EngineInstance["sessions"],
  roots: EngineInstance["sessions"],
): WorkspaceTabState {
  const waits = (id: string) => (instance.permissions[id]?.length ?? 0) > 0 || hasOpenQuestion(instance, id);
  const children = new Map<string, string[]>();
  for (const { id, parentID } of sessions) {
    if (parentID) children.set(parentID, [...(children.get(parentID) ?? []), id]);
  }
  const families = roots.map(({ id }) => [id, ...(children.get(id) ?? [])]);
  const counts = Object.freeze({
    running: families.filter((family) => family.some((id) => isAtWork(instance.statuses[id]))).length,
    waiting: families.filter((family) => family.some(waits)).length,
    failed: 0,
  });
  if (sessions.some(({ id }) => instance.statuses[id]?.type === "retry" || waits(id)))
    return { state: "attention", counts };
  if (sessions.some(({ id }) => isAtWork(instance.statuses[id]))) return { state: "working", counts };
  return { state: instance.hydration === "ready" && sessions.length > 0 ? "done" : "none", counts };
}
