import { createEmitter } from "@ostrel/protocol/collections";
import type { SessionInfo } from "@ostrel/protocol/engine";
import { isEquivalentPath } from "../../util/paths";
import { compareText } from "../../util/text";

/**
 * When each session was last used here. The engine's own times also move when nobody uses a session, and lists would
 * jump: so they only give the start, and from then on what the user does counts.
 */

export interface SessionActivity {
  readonly directory: string;
  readonly sessionID: string;
  readonly at: number;
}

const times = new Map<string, Map<string, number>>();
const changes = createEmitter<SessionActivity>();

function timesOf(directory: string): Map<string, number> {
  const known = times.get(directory) ?? new Map<string, number>();
  times.set(directory, known);
  return known;
}

export function sessionActivityTime(directory: string, session: Pick<SessionInfo, "id" | "time">): number {
  const known = timesOf(directory);
  const time = known.get(session.id) ?? firstTime(session.time?.updated, session.time?.created);
  known.set(session.id, time);
  return time;
}

function firstTime(...values: readonly unknown[]): number {
  return values.find((value): value is number => typeof value === "number" && Number.isFinite(value)) ?? 0;
}

export function markSessionActivity(directory: string, sessionID: string, at: number = Date.now()): void {
  const known = timesOf(directory);
  if (at <= (known.get(sessionID) ?? Number.NEGATIVE_INFINITY)) return;
  known.set(sessionID, at);
  changes.emit({ directory, sessionID, at });
}

export const subscribeSessionActivity: (listener: (activity: SessionActivity) => void) => () => void = changes.on;

// Order

/** The sessions of a workspace, with its path as the window spells it. The engine may spell it in another way. */
export function sessionsInDirectory<T extends { readonly directory: string }>(
  sessions: readonly T[],
  directory: string,
): readonly T[] {
  return sessions.flatMap((session) => {
    if (session.directory === directory) return session;
    return isEquivalentPath(session.directory, directory) ? { ...session, directory } : [];
  });
}

const ordersByDirectory = new Map<string, { readonly signature: string; readonly ids: readonly string[] }>();

/** The sessions without a parent, the last used first. */
export function orderRootSessions<T extends Pick<SessionInfo, "id" | "parentID" | "time">>(
  sessions: readonly T[],
  directory: string,
): readonly T[] {
  const roots = sessions.filter(({ parentID }) => !parentID);
  const keys = roots.map((session) => ({
    id: session.id,
    created: firstTime(session.time?.created),
    activity: sessionActivityTime(directory, session),
  }));
  const signature = JSON.stringify(keys.map(({ id, created, activity }) => [id, created, activity]));
  const known = ordersByDirectory.get(directory);
  const ids = known?.signature === signature ? known.ids : keys.sort(compareActivity).map(({ id }) => id);
  if (known?.ids !== ids) ordersByDirectory.set(directory, { signature, ids });
  const byID = new Map(roots.map((session) => [session.id, session]));
  return ids.flatMap((id) => byID.get(id) ?? []);
}

/** The last used first, then the newest, then by id. */
export function compareActivity(
  a: { readonly id: string; readonly created: number; readonly activity: number },
  b: { readonly id: string; readonly created: number; readonly activity: number },
): number {
  return b.activity - a.activity || b.created - a.created || compareText(b.id, a.id);
}

/** Changes when a list of these sessions would look different. */
export function rootSessionListSignature(sessions: readonly SessionInfo[], directory: string): string {
  return JSON.stringify(
    sessionsInDirectory(sessions, directory)
      .filter(({ parentID }) => !parentID)
      .map((session) => [
        session.id,
        session.title,
        session.time?.created,
        session.time?.archived,
        sessionActivityTime(directory, session),
      ]),
  );
}

/** For tests: the times belong to the page and outlive a runtime. */
export function resetSessionActivityTimes(): void {
  times.clear();
  ordersByDirectory.clear();
}
