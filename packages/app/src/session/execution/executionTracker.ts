import { singleFlight, systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent, ExecutionReference, ProjectInfo, SessionStatus } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineState } from "../../runtime/store/engineStore";
import { sessionOfEvent } from "../../runtime/store/eventEffects";
import type { EngineTransport } from "../../runtime/wire/transport";
import { createConcurrencyLimiter } from "../../util/limiter";
import type { KeyValueStorage } from "../../util/storage";
import {
  type Admission,
  createExecutionLedger,
  type ExecutionCandidate,
  type ExecutionLedger,
} from "./executionLedger";
import { createExecutionReads } from "./executionReads";
import {
  type ExecutionScope,
  executionScopeKey,
  flattenExecutionReference,
  MAX_EXECUTION_IDS,
  parseExecutionRecord,
  parseExecutionReference,
} from "./executionRecords";
import { createSentRequests } from "./sentRequests";

/**
 * A new engine tells of each execution when it has truly finished, with all work that hangs on it. For an older one the
 * turn's end is read from its messages, and only turns that this window has started count.
 */

const REFRESH_MS = 5_000;
const MAX_READS = 4;

export interface ExecutionTrackerOptions {
  readonly transport: EngineTransport;
  readonly getState: () => EngineState;
  readonly getProject: (directory: string) => Promise<ProjectInfo>;
  /** The host has started the engine: its port changes with each start, and can't identify it. */
  readonly localEngine: boolean;
  readonly storage: KeyValueStorage | undefined;
  readonly applyReference: (directory: string, reference: ExecutionReference) => void;
}

/** Decides from the engine's records of its executions when a turn has truly finished. */
export interface ExecutionTracker {
  readonly ledger: ExecutionLedger;
  /** False keeps the event from the store. In a status event, the gate may replace the status. */
  gate(event: EngineEvent): boolean;
  refresh(directory?: string, sessionIDs?: readonly string[]): Promise<void>;
  scopeFor(directory: string, sessionID: string): ExecutionScope | undefined;
  mode(): "unknown" | "v1" | "legacy";
  statuses(
    directory: string,
    engineStatuses: Record<string, SessionStatus>,
    storeStatuses: Readonly<Record<string, SessionStatus | undefined>>,
  ): Promise<Record<string, SessionStatus>>;
  /** Notes that this window sends a prompt or command; the returned function takes it back. */
  beginRequest(directory: string, sessionID: string, messageID?: string): () => void;
  completeRequest(directory: string, sessionID: string): void;
  /** For an older engine: whether this window has started the session's latest turn. */
  legacyAllowed(directory: string, sessionID: string): boolean;
  reconnect(): void;
  dispose(): void;
}

const trackers = new WeakMap<EngineRuntime, ExecutionTracker>();

export function registerExecutionTracker(runtime: EngineRuntime, tracker: ExecutionTracker): void {
  trackers.set(runtime, tracker);
}

export function getExecutionTracker(runtime: EngineRuntime): ExecutionTracker | undefined {
  return trackers.get(runtime);
}

const PROTOCOL_FIELDS = [
  "protocolVersion",
  "executionID",
  "turnID",
  "ownerEpoch",
  "step",
  "sessionRevision",
  "phase",
  "source",
] as const;

export function createExecutionTracker(
  { transport, getState, getProject, localEngine, storage, applyReference }: ExecutionTrackerOptions,
  timers: Timers = systemTimers,
): ExecutionTracker {
  const controller = new AbortController();
  const reads = createExecutionReads(transport, controller.signal);
  const ledger = createExecutionLedger(serviceIdentity(transport.baseUrl, localEngine), storage);
  const projects = new Map<string, string>();
  const deletedScopes = new Set<string>();
  const requests = createSentRequests(
    (directory, sessionID) =>
      getState().instances[directory]?.messages[sessionID]?.findLast(({ role }) => role === "user")?.id,
  );
  const probing = singleFlight<"probe", void>();
  const readingProjects = singleFlight<string, void>();
  const refreshing = singleFlight<string, void>();
  const limit = createConcurrencyLimiter(MAX_READS);
  let mode: "unknown" | "v1" | "legacy" = "unknown";
  let stopTimer = () => {};

  const isDisposed = () => controller.signal.aborted;

  async function probe(): Promise<void> {
    if (mode !== "unknown" || isDisposed()) return;
    await probing("probe", async () => {
      // An engine that can't say is asked again at the next use.
      const found = await reads.readMode().catch(() => undefined);
      if (mode === "unknown" && found) mode = found;
    });
  }

  // Scopes

  function scopeFor(directory: string, sessionID: string): ExecutionScope | undefined {
    const instance = getState().instances[directory];
    const projectID =
      instance?.project?.id ??
      instance?.sessions.find(({ id }) => id === sessionID)?.projectID ??
      projects.get(directory);
    return projectID ? { projectID, directory, sessionID } : undefined;
  }

  function resolveProject(directory: string): Promise<void> {
    return readingProjects(directory, async () => {
      const project = await getProject(directory).catch(() => undefined);
      if (typeof project?.id === "string") projects.set(directory, project.id);
    });
  }

  async function refreshSession(directory: string, sessionID: string): Promise<void> {
    if (!scopeFor(directory, sessionID)) await resolveProject(directory);
    const scope = scopeFor(directory, sessionID);
    if (scope) await refreshScope(scope);
  }

  const isForeign = (scope: ExecutionScope) => {
    const known = scopeFor(scope.directory, scope.sessionID);
    return deletedScopes.has(executionScopeKey(scope)) || (known !== undefined && known.projectID !== scope.projectID);
  };

  function admitReference(scope: ExecutionScope, reference: ExecutionReference, replaceSameRevision = true): Admission {
    if (isForeign(scope)) return "conflict";
    const admission = ledger.admit(scope, reference, replaceSameRevision);
    if (admission === "accept") applyReference(scope.directory, reference);
    return admission;
  }

  // Reading

  function refreshScope(scope: ExecutionScope): Promise<void> {
    return refreshing(executionScopeKey(scope), async () => {
      const ids = ledger.observed(scope);
      await probe();
      if (mode !== "v1" || isDisposed()) return;
      await limit(async () => {
        try {
          for (let at = 0; at === 0 || at < ids.length; at += MAX_EXECUTION_IDS) {
            if (isDisposed()) return;
            await readChunk(scope, ids.slice(at, at + MAX_EXECUTION_IDS));
          }
        } catch {
          // The next round reads again; until then nothing is concluded from these.
          ledger.unknown(scope, ids);
        }
      });
    });
  }

  async function readChunk(scope: ExecutionScope, ids: readonly string[]): Promise<void> {
    const instance = getState().instances[scope.directory];
    const snapshot = await reads.readSnapshot(scope, ids);
    if (!snapshot) {
      const half = Math.ceil(ids.length / 2);
      await readChunk(scope, ids.slice(0, half));
      await readChunk(scope, ids.slice(half));
      return;
    }
    const isSuperseded =
      isDisposed() || deletedScopes.has(executionScopeKey(scope)) || getState().instances[scope.directory] !== instance;
    if (isSuperseded) throw new Error("Execution metadata unavailable or superseded");
    if (snapshot.current) admitReference(scope, snapshot.current);
    for (const record of snapshot.executions) ledger.ingest(scope, record);
    ledger.missing(scope, snapshot.missing);
    const listed = new Set(snapshot.executions.map(({ executionID }) => executionID));
    ledger.unknown(
      scope,
      ids.filter((id) => !listed.has(id)),
    );
  }

  async function refresh(directory?: string, sessionIDs: readonly string[] = []): Promise<void> {
    await probe();
    if (mode !== "v1" || isDisposed()) return;
    if (directory !== undefined && sessionIDs.some((id) => !scopeFor(directory, id))) await resolveProject(directory);
    const observed = ledger.scopes.filter(
      (scope) => (directory === undefined || scope.directory === directory) && ledger.observed(scope).length > 0,
    );
    const asked = directory === undefined ? [] : sessionIDs.flatMap((id) => scopeFor(directory, id) ?? []);
    const scopes = new Map([...observed, ...asked].map((scope) => [executionScopeKey(scope), scope]));
    await Promise.all([...scopes.values()].map(refreshScope));
  }

  // Events

  function gateExecution(directory: string, properties: PlainRecord): boolean {
    const execution = asPlainRecord(properties["execution"]);
    const { projectID, sessionID } = execution ?? {};
    const isOwn = execution?.["directory"] === directory && sessionID === properties["sessionID"];
    if (typeof projectID !== "string" || typeof sessionID !== "string" || !isOwn) return false;
    const scope = { projectID, directory, sessionID };
    if (isForeign(scope)) return false;
    const record = parseExecutionRecord(execution, scope);
    if (!record) {
      void refreshSession(directory, sessionID);
      return false;
    }
    mode = "v1";
    projects.set(directory, projectID);
    const current = parseExecutionReference(properties["current"]);
    const isRefused = current !== undefined && admitReference(scope, current, false) === "conflict";
    if (!ledger.ingest(scope, record) || isRefused) void refreshSession(directory, sessionID);
    return true;
  }

  function gateStatus(directory: string, sessionID: string, type: string, properties: PlainRecord): boolean {
    const scope = scopeFor(directory, sessionID);
    if (scope && deletedScopes.has(executionScopeKey(scope))) return false;
    if (type === "session.idle") return mode !== "v1";
    const status = asPlainRecord(properties["status"]) ?? {};
    const hasProtocol = properties["protocolVersion"] !== undefined || status["protocolVersion"] !== undefined;
    if (!hasProtocol) {
      if (mode !== "v1") return true;
      // A plain status never overrides what the executions say.
      void refreshSession(directory, sessionID);
      return false;
    }
    mode = "v1";
    const reference = parseExecutionReference({ ...status, ...properties, sessionID, status });
    if (reference && !scope) {
      void admitLater(directory, reference);
      return false;
    }
    const isContradictory = PROTOCOL_FIELDS.some(
      (key) => properties[key] !== undefined && status[key] !== undefined && properties[key] !== status[key],
    );
    if (!reference || !scope || isContradictory) {
      void refreshSession(directory, sessionID);
      return false;
    }
    const admission = ledger.admit(scope, reference);
    if (admission === "accept" || admission === "conflict") void refreshSession(directory, sessionID);
    if (admission !== "accept") return false;
    properties["status"] = flattenExecutionReference(reference);
    return true;
  }

  async function admitLater(directory: string, reference: ExecutionReference): Promise<void> {
    await resolveProject(directory);
    const scope = scopeFor(directory, reference.sessionID);
    if (!scope || isDisposed()) return;
    admitReference(scope, reference);
    await refreshScope(scope);
  }

  function gate(event: EngineEvent): boolean {
    const { directory = "", payload } = event;
    const { type, properties = {} } = payload;
    if (type === "session.execution.updated") return gateExecution(directory, properties);
    if (type === "session.deleted" || type === "session.created") {
      const sessionID = sessionOfEvent(event);
      const scope = sessionID === undefined ? undefined : scopeFor(directory, sessionID);
      if (scope && type === "session.created") deletedScopes.delete(executionScopeKey(scope));
      else if (scope) {
        deletedScopes.add(executionScopeKey(scope));
        ledger.remove(scope);
      }
      return true;
    }
    const { sessionID } = properties;
    if (typeof sessionID !== "string" || (type !== "session.status" && type !== "session.idle")) return true;
    return gateStatus(directory, sessionID, type, properties);
  }

  const tick = () => {
    stopTimer = timers.after(REFRESH_MS, tick);
    void refresh();
  };
  stopTimer = timers.after(REFRESH_MS, tick);

  return {
    ledger,
    gate,
    refresh,
    scopeFor,
    mode: () => mode,
    async statuses(directory, engineStatuses, storeStatuses) {
      for (const [sessionID, status] of Object.entries(engineStatuses)) {
        const fields = asPlainRecord(status);
        if (fields?.["protocolVersion"] !== 1) continue;
        const payload = { type: "session.status", properties: { ...fields, sessionID, status: fields } };
        const scope = gate({ directory, payload }) ? scopeFor(directory, sessionID) : undefined;
        const current = scope && ledger.current(scope);
        if (current) applyReference(directory, current);
      }
      await probe();
      if (mode !== "v1") return engineStatuses;
      const working = Object.entries(storeStatuses).filter(([, status]) => status && status.type !== "idle");
      await refresh(directory, [...Object.keys(engineStatuses), ...working.map(([sessionID]) => sessionID)]);
      const known = { ...getState().instances[directory]?.statuses, ...storeStatuses };
      const statuses = new Map<string, SessionStatus>();
      for (const [sessionID, status] of Object.entries(known)) if (status) statuses.set(sessionID, status);
      for (const scope of ledger.scopes) {
        const current = scope.directory === directory && !isForeign(scope) ? ledger.current(scope) : undefined;
        if (current) statuses.set(scope.sessionID, flattenExecutionReference(current));
      }
      return Object.fromEntries(statuses);
    },
    beginRequest(directory, sessionID, messageID) {
      void probe();
      return requests.begin(directory, sessionID, messageID);
    },
    completeRequest: requests.complete,
    legacyAllowed: (directory, sessionID) => mode === "legacy" && requests.isLatest(directory, sessionID),
    reconnect() {
      // The engine may have been replaced by a newer one: it is asked again what it can do.
      if (mode === "legacy") mode = "unknown";
      void refresh();
    },
    dispose() {
      stopTimer();
      controller.abort(new Error("Execution tracking disposed"));
    },
  };
}

/** Names the engine, so that its executions are known again. The host's own gets another port at each start. */
export function serviceIdentity(baseUrl: string, localEngine: boolean): string {
  try {
    const { protocol, hostname, origin, pathname } = new URL(baseUrl);
    const path = pathname.replace(/\/+$/, "");
    const isLoopback = /^(?:127\.0\.0\.1|localhost|\[::1\])$/.test(hostname);
    return localEngine && isLoopback && /^https?:$/.test(protocol) ? `desktop:local-engine${path}` : origin + path;
  } catch {
    return baseUrl;
  }
}

const MAX_REPLY_CHARS = 2000;

/** The answer with which a ready execution ended, as far as a notice shows it. */
export function extractExecutionFinalReply(
  state: EngineState,
  { scope, record }: ExecutionCandidate,
): string | undefined {
  const instance = state.instances[scope.directory];
  const message = instance?.messages[scope.sessionID]?.find(({ id }) => id === record.result?.messageID);
  const isAnswer =
    message?.role === "assistant" &&
    message.parentID === record.result?.parentID &&
    !message.error &&
    message.finish === "stop";
  if (!isAnswer) return undefined;
  const marker: unknown = Reflect.get(message, "execution");
  if (isPlainRecord(marker)) {
    const { executionID, ownerEpoch, step = 0 } = marker;
    if (executionID !== record.executionID || ownerEpoch !== record.ownerEpoch || step !== record.step)
      return undefined;
  }
  const text = (instance?.parts[message.id] ?? []).findLast((part) => part.type === "text" && part.text.trim() !== "");
  return text?.type === "text" ? text.text.slice(0, MAX_REPLY_CHARS).trim() : undefined;
}
