import type { SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { storedSessionKey } from "../../util/ids";
import { sessionsInDirectory } from "./activity";

/** Sessions as far as the tree of parents and children needs them. What has no id is left out. */
interface SessionRef {
  readonly id: string;
  readonly parentID: string | undefined;
}

function sessionRefOf(value: unknown): SessionRef | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { id, parentID } = value;
  if (typeof id !== "string" || id === "") return undefined;
  return { id, parentID: typeof parentID === "string" && parentID !== "" ? parentID : undefined };
}

function indexRefs(sessions: readonly unknown[]): ReadonlyMap<string, SessionRef> {
  const refs = new Map<string, SessionRef>();
  for (const session of sessions) {
    const ref = sessionRefOf(session);
    if (ref && !refs.has(ref.id)) refs.set(ref.id, ref);
  }
  return refs;
}

/** `valid` is false when a parent is missing or the parents run in a circle. */
function resolveSessionRoot(
  sessions: readonly unknown[],
  sessionID: string,
): { readonly rootID: string; readonly valid: boolean } {
  return findRoot(indexRefs(sessions), sessionID);
}

function findRoot(refs: ReadonlyMap<string, SessionRef>, sessionID: string) {
  const seen = new Set<string>();
  let at: string = sessionID;
  for (;;) {
    const ref = refs.get(at);
    if (!ref || seen.has(at)) return { rootID: sessionID, valid: false };
    if (ref.parentID === undefined) return { rootID: at, valid: true };
    seen.add(at);
    at = ref.parentID;
  }
}

export function sessionRootOrSelf(sessions: readonly unknown[], sessionID: string): string {
  return resolveSessionRoot(sessions, sessionID).rootID;
}

export function findRootSessionID(sessions: readonly unknown[], sessionID: string): string | undefined {
  const { rootID, valid } = resolveSessionRoot(sessions, sessionID);
  return valid ? rootID : undefined;
}

export function findRootSessionInDirectory(
  sessions: Parameters<typeof sessionsInDirectory>[0],
  directory: string,
  sessionID: string,
): string | undefined {
  return findRootSessionID(sessionsInDirectory(sessions, directory), sessionID);
}

/** The root of the session's tree and all below it. */
export function sessionSubtreeIds(sessions: readonly unknown[], sessionID: string): readonly string[] {
  const refs = indexRefs(sessions);
  const { rootID, valid } = findRoot(refs, sessionID);
  if (!valid) return [sessionID];
  const children = new Map<string, string[]>();
  for (const { id, parentID } of refs.values()) {
    if (parentID !== undefined) children.set(parentID, [...(children.get(parentID) ?? []), id]);
  }
  const found = new Set([rootID]);
  // The set grows while it is walked.
  for (const id of found) for (const child of children.get(id) ?? []) found.add(child);
  return [...found];
}

/** By project and conversation at the top (`storedSessionKey`): the ids of its whole tree. */
export function sessionSubtreeIndex(
  sources: readonly { readonly directory: string; readonly sessions: readonly SessionInfo[] }[],
): ReadonlyMap<string, readonly string[]> {
  const trees = new Map<string, string[]>();
  for (const { directory, sessions } of sources) {
    const parents = new Map(sessions.map(({ id, parentID }) => [id, parentID]));
    for (const { id } of sessions) {
      const seen = new Set([id]);
      let root = id;
      for (let above = parents.get(root); above && parents.has(above) && !seen.has(above); above = parents.get(root)) {
        seen.add(above);
        root = above;
      }
      const key = storedSessionKey(directory, root);
      const tree = trees.get(key);
      if (tree) tree.push(id);
      else trees.set(key, [id]);
    }
  }
  return trees;
}
