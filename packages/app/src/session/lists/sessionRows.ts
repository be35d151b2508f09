import type { SessionInfo } from "@ostrel/protocol/engine";
import { deepFreeze, isPlainRecord } from "@ostrel/protocol/records";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { compareText } from "../../util/text";

/** A session as lists show it: frozen, and the same object until one of its fields changes. */
export type SessionMetadata = Readonly<SessionInfo>;

/** For each field of a session's record: whether lists need it. */
const FIELDS = {
  id: true,
  slug: true,
  projectID: true,
  directory: true,
  parentID: true,
  title: true,
  version: true,
  time: true,
  summary: true,
  autoMode: true,
  ultraMode: false,
  permission: true,
  revert: true,
  share: true,
  cloud: true,
} as const satisfies Record<keyof SessionInfo, boolean>;

const keptFields = Object.entries(FIELDS).flatMap(([key, isKept]) => (isKept ? key : []));

function isSameSessionMetadata(a: SessionInfo, b: SessionInfo): boolean {
  return keptFields.every((key) => isSameValue(Reflect.get(a, key), Reflect.get(b, key)));
}

function isSameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((each, index) => isSameValue(each, b[index]));
  }
  if (!isPlainRecord(a) || !isPlainRecord(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length && keys.every((key) => Object.hasOwn(b, key) && isSameValue(a[key], b[key]))
  );
}

function snapshotSessionMetadata(record: SessionInfo): SessionMetadata {
  const copy = structuredClone({ ...record });
  for (const key of Object.keys(copy)) {
    if (!keptFields.includes(key)) Reflect.deleteProperty(copy, key);
  }
  return deepFreeze(copy);
}

export interface SessionRows {
  /** Rises whenever a row changes. */
  readonly revision: number;
  list(): readonly SessionMetadata[];
  get(sessionID: string): SessionMetadata | undefined;
  childrenOf(parentID: string): readonly SessionMetadata[];
  /** Takes over one session as the workspace has it now, or that it is gone. */
  updateOne(sessionID: string, record: SessionInfo | undefined): void;
  updateAll(sessions: EngineInstance["sessions"]): void;
}

const NO_SESSIONS: readonly SessionMetadata[] = Object.freeze([]);

export function createSessionRows(): SessionRows {
  const rows = new Map<string, SessionMetadata>();
  let children = new Map<string, readonly SessionMetadata[]>();
  let values: readonly SessionMetadata[] | undefined = NO_SESSIONS;
  let revision = 0;

  function addChild(row: SessionMetadata): void {
    if (row.parentID) children.set(row.parentID, [...(children.get(row.parentID) ?? []), row]);
  }

  return {
    get revision() {
      return revision;
    },
    list() {
      values ??= [...rows.values()].sort((a, b) => compareText(a.id, b.id));
      return values;
    },
    get: (sessionID) => rows.get(sessionID),
    childrenOf: (parentID) => children.get(parentID) ?? NO_SESSIONS,
    updateOne(sessionID, record) {
      const row = rows.get(sessionID);
      if (row ? record && isSameSessionMetadata(row, record) : !record) return;
      if (row?.parentID) {
        const others = (children.get(row.parentID) ?? []).filter((child) => child !== row);
        if (others.length > 0) children.set(row.parentID, others);
        else children.delete(row.parentID);
      }
      if (record) {
        const next = snapshotSessionMetadata(record);
        rows.set(sessionID, next);
        addChild(next);
      } else rows.delete(sessionID);
      values = undefined;
      revision += 1;
    },
    updateAll(sessions) {
      let hasChange = false;
      const listed = new Set<string>();
      for (const record of sessions) {
        listed.add(record.id);
        const row = rows.get(record.id);
        if (row && isSameSessionMetadata(row, record)) continue;
        rows.set(record.id, snapshotSessionMetadata(record));
        hasChange = true;
      }
      for (const id of rows.keys()) {
        if (listed.has(id)) continue;
        rows.delete(id);
        hasChange = true;
      }
      if (!hasChange) return;
      values = sessions.flatMap(({ id }) => rows.get(id) ?? []);
      children = new Map();
      for (const row of values) addChild(row);
      revision += 1;
    },
  };
}
