import { createEmitter } from "@ostrel/protocol/collections";
import type { ExecutionRecord, ExecutionReference } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { canonicalJson } from "../../runtime/revision/canonicalJson";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import type { KeyValueStorage } from "../../util/storage";
import {
  type ExecutionScope,
  executionReadiness,
  executionScopeKey,
  isBehind,
  isExecutionId,
  parseExecutionRecord,
  parseExecutionReference,
} from "./executionRecords";

const MAX_HANDLED = 2048;
const MAX_UNOBSERVED = 32;
/** After so many answers in a row that don't know an execution, nothing more is expected of it. */
const MAX_ABSENCES = 10;
const KEY_PREFIX = "ostrel.execution.v1:";

export type Admission = "accept" | "duplicate" | "stale" | "conflict";

export interface ExecutionCandidate {
  readonly key: string;
  readonly scope: ExecutionScope;
  readonly record: ExecutionRecord;
}

/** Remembers the executions that this client saw at work, across restarts, and hands each completion on once. */
export interface ExecutionLedger {
  readonly scopes: readonly ExecutionScope[];
  key(scope: ExecutionScope, executionID: string): string;
  subscribe(listener: () => void): () => void;
  current(scope: ExecutionScope): ExecutionReference | undefined;
  /** Executions of which the end is awaited. */
  observed(scope: ExecutionScope): readonly string[];
  /** Takes over the execution that a session is at now. */
  admit(scope: ExecutionScope, reference: ExecutionReference, replaceSameRevision?: boolean): Admission;
  /** False when the record is older than, or contradicts, what is known. */
  ingest(scope: ExecutionScope, record: ExecutionRecord): boolean;
  /** What is known of these can't be trusted until the engine confirms it. */
  unknown(scope: ExecutionScope, executionIDs: readonly string[]): void;
  /** The engine doesn't know these. After a while nothing more is expected of them. */
  missing(scope: ExecutionScope, executionIDs: readonly string[]): void;
  ready(): readonly ExecutionCandidate[];
  candidate(key: string): ExecutionCandidate | undefined;
  /** Marks a completion as reported. False when it isn't on the list any more. */
  handledCandidate(key: string): boolean;
  remove(scope: ExecutionScope): void;
}

interface Entry {
  readonly record: ExecutionRecord;
  observed: boolean;
  unknown: boolean;
}

interface ScopeState {
  readonly scope: ExecutionScope;
  current?: ExecutionReference;
  readonly seen: Set<string>;
  readonly observations: Map<string, ExecutionReference>;
  readonly entries: Map<string, Entry>;
  readonly absences: Map<string, number>;
}

interface StoredLedger {
  readonly pending: readonly { readonly scope: ExecutionScope; readonly record: ExecutionRecord }[];
  readonly observations: readonly { readonly scope: ExecutionScope; readonly reference: ExecutionReference }[];
  readonly handled: readonly string[];
}

const EMPTY_LEDGER: StoredLedger = { pending: [], observations: [], handled: [] };

export function createExecutionLedger(service: string, storage: KeyValueStorage | undefined): ExecutionLedger {
  const changes = createEmitter();
  const states = new Map<string, ScopeState>();
  const handled = new Set<string>();
  /** Sessions and executions that this window no longer waits for. Another one may still have stored them. */
  const dropped = new Set<string>();
  const storageKey = KEY_PREFIX + service;

  const keyOf = (scope: ExecutionScope, executionID: string) =>
    JSON.stringify([service, executionScopeKey(scope), executionID]);

  const restored = readStored();
  for (const key of restored.handled) handled.add(key);
  for (const { scope, reference } of restored.observations) {
    stateOf(scope).observations.set(reference.executionID, reference);
  }
  // The execution may have gone on meanwhile: the engine must confirm it.
  for (const { scope, record } of restored.pending) {
    stateOf(scope).entries.set(record.executionID, { record, observed: true, unknown: true });
  }

  function stateOf(scope: ExecutionScope): ScopeState {
    const key = executionScopeKey(scope);
    const known = states.get(key) ?? {
      scope,
      seen: new Set(),
      observations: new Map(),
      entries: new Map(),
      absences: new Map(),
    };
    states.set(key, known);
    return known;
  }

  /** What can't be read counts as empty: then only completions from now on are reported. */
  function readStored(): StoredLedger {
    const { version, service: owner, ...lists } = asPlainRecord(readStoredJson(storageKey, storage)) ?? {};
    const { pending, observations, handled: keys } = lists;
    if (version !== 1 || owner !== service || !Array.isArray(pending) || !Array.isArray(keys)) return EMPTY_LEDGER;
    return {
      handled: keys.filter((key) => typeof key === "string").slice(-MAX_HANDLED),
      observations: (Array.isArray(observations) ? observations : []).flatMap((item) => {
        const scope = parseScope(asPlainRecord(item)?.["scope"]);
        const reference = parseExecutionReference(asPlainRecord(item)?.["reference"]);
        return scope && reference ? [{ scope, reference }] : [];
      }),
      pending: pending.flatMap((item) => {
        const scope = parseScope(item);
        const record = scope && parseExecutionRecord(item, scope);
        return record ? [{ scope, record }] : [];
      }),
    };
  }

  /** What only other windows wait for. What they have reported counts as reported here, too. */
  function readOthers(): StoredLedger {
    const stored = readStored();
    for (const key of stored.handled) markHandled(key);
    const isTheirs = (scope: ExecutionScope, executionID: string) => {
      const own = states.get(executionScopeKey(scope));
      return !own?.entries.has(executionID) && !own?.observations.has(executionID);
    };
    return {
      handled: [],
      pending: stored.pending.filter(({ scope, record }) => isTheirs(scope, record.executionID)),
      observations: stored.observations.filter(({ scope, reference }) => isTheirs(scope, reference.executionID)),
    };
  }

  function persist(): void {
    const others = readOthers();
    const own = [...states.values()];
    const isOpen = (scope: ExecutionScope, executionID: string) => {
      const key = keyOf(scope, executionID);
      return !handled.has(key) && !dropped.has(key) && !dropped.has(executionScopeKey(scope));
    };
    const pending = own.flatMap(({ scope, entries }) =>
      [...entries.values()].flatMap(({ observed, record }) => (observed ? [{ scope, record }] : [])),
    );
    const observations = own.flatMap(({ scope, observations: found }) =>
      [...found.values()].map((reference) => ({ scope, reference })),
    );
    const document = {
      version: 1,
      service,
      pending: [...others.pending, ...pending].flatMap(({ scope, record }) =>
        isOpen(scope, record.executionID) ? record : [],
      ),
      observations: [...others.observations, ...observations].filter(({ scope, reference }) =>
        isOpen(scope, reference.executionID),
      ),
      handled: [...handled],
    };
    // If the storage refuses, the ledger lasts until the window closes.
    writeStoredJson(storageKey, document, storage);
  }

  function markHandled(key: string): void {
    handled.add(key);
    for (const oldest of handled) {
      if (handled.size <= MAX_HANDLED) break;
      handled.delete(oldest);
    }
  }

  function changed(): void {
    persist();
    changes.emit();
  }

  function handOff(state: ScopeState, executionID: string): void {
    const entry = state.entries.get(executionID);
    if (entry) entry.observed = false;
    state.observations.delete(executionID);
    markHandled(keyOf(state.scope, executionID));
  }

  function dropOldEntries({ entries, seen, current }: ScopeState): void {
    const unobserved = [...entries].filter(([, { observed }]) => !observed).map(([executionID]) => executionID);
    for (const executionID of unobserved.slice(0, -MAX_UNOBSERVED)) {
      entries.delete(executionID);
      if (executionID !== current?.executionID) seen.delete(executionID);
    }
  }

  function ready(): readonly ExecutionCandidate[] {
    return [...states.values()].flatMap(({ scope, entries }) =>
      [...entries.values()].flatMap(({ record, observed, unknown }) =>
        observed && !unknown && executionReadiness(record) === "ready" && !handled.has(keyOf(scope, record.executionID))
          ? { key: keyOf(scope, record.executionID), scope, record }
          : [],
      ),
    );
  }

  const candidate = (key: string) => ready().find((each) => each.key === key);

  return {
    get scopes() {
      return [...states.values()].map(({ scope }) => scope);
    },
    key: keyOf,
    subscribe: changes.on,
    current: (scope) => states.get(executionScopeKey(scope))?.current,
    observed(scope) {
      const state = states.get(executionScopeKey(scope));
      if (!state) return [];
      const entries = [...state.entries].filter(([, { observed }]) => observed).map(([executionID]) => executionID);
      return [...new Set([...state.observations.keys(), ...entries])];
    },
    admit(scope, reference, replaceSameRevision = false) {
      const { executionID } = reference;
      if (reference.sessionID !== scope.sessionID) return "conflict";
      const state = stateOf(scope);
      const { current } = state;
      if (current) {
        const isSame = current.executionID === executionID;
        if (reference.sessionRevision < current.sessionRevision) return "stale";
        if (isSame && isBehind(reference, current)) return "conflict";
        if (reference.sessionRevision === current.sessionRevision) {
          if (canonicalJson(reference) === canonicalJson(current)) return "duplicate";
          if (!replaceSameRevision) return "conflict";
        }
        // A session doesn't go back to an execution that it has left.
        if (!isSame && state.seen.has(executionID)) return "conflict";
      }
      state.current = structuredClone(reference);
      state.seen.add(executionID);
      const entry = state.entries.get(executionID);
      if (entry && isBehind(entry.record, reference)) entry.unknown = true;
      const isObserved = state.observations.has(executionID) || entry?.observed;
      if (!handled.has(keyOf(scope, executionID)) && (reference.status.type !== "idle" || isObserved)) {
        state.observations.set(executionID, state.current);
      }
      persist();
      return "accept";
    },
    ingest(scope, record) {
      const { executionID } = record;
      const state = stateOf(scope);
      const { current, observations, entries } = state;
      state.absences.delete(executionID);
      const isCurrent = current?.executionID === executionID;
      const reference = observations.get(executionID) ?? (isCurrent ? current : undefined);
      if (reference && isBehind(record, reference)) return false;
      const known = entries.get(executionID);
      if (known) {
        const { record: before } = known;
        if (record.revision < before.revision || isBehind(record, before)) return false;
        if (before.inputID !== undefined && record.inputID !== before.inputID) return false;
        const isAltered = record.revision === before.revision && canonicalJson(record) !== canonicalJson(before);
        const isRevoked =
          before.outcome !== undefined &&
          (record.outcome !== before.outcome || record.completionID !== before.completionID);
        if (isAltered || isRevoked) {
          known.unknown = true;
          return false;
        }
      }
      const isRunningHere = record.outcome === undefined && isCurrent && current?.ownerEpoch === record.ownerEpoch;
      const isObserved = known?.observed || observations.has(executionID) || isRunningHere;
      const entry: Entry = {
        record: structuredClone(record),
        observed: Boolean(isObserved) && !handled.has(keyOf(scope, executionID)),
        unknown: false,
      };
      entries.set(executionID, entry);
      if (entry.observed && executionReadiness(record) === "silent") handOff(state, executionID);
      dropOldEntries(state);
      changed();
      return true;
    },
    unknown(scope, executionIDs) {
      const entries = states.get(executionScopeKey(scope))?.entries;
      for (const executionID of executionIDs) {
        const entry = entries?.get(executionID);
        if (entry) entry.unknown = true;
      }
    },
    missing(scope, executionIDs) {
      const state = states.get(executionScopeKey(scope));
      if (!state) return;
      const { absences, entries, observations } = state;
      for (const executionID of executionIDs) {
        const count = (absences.get(executionID) ?? 0) + 1;
        absences.set(executionID, count);
        if (count < MAX_ABSENCES) continue;
        for (const records of [absences, entries, observations]) records.delete(executionID);
        dropped.add(keyOf(scope, executionID));
        changed();
      }
    },
    ready,
    candidate,
    handledCandidate(key) {
      const found = candidate(key);
      const state = found && states.get(executionScopeKey(found.scope));
      if (!found || !state) return false;
      handOff(state, found.record.executionID);
      changed();
      return true;
    },
    remove(scope) {
      dropped.add(executionScopeKey(scope));
      if (states.delete(executionScopeKey(scope))) changed();
    },
  };
}

function parseScope(value: unknown): ExecutionScope | undefined {
  const { projectID, directory, sessionID } = asPlainRecord(value) ?? {};
  if (!isExecutionId(projectID) || !isExecutionId(sessionID) || typeof directory !== "string") return undefined;
  return { projectID, directory, sessionID };
}
