import { randomUUID } from "node:crypto";
import path from "node:path";
import type { Timers } from "@ostrel/protocol/async";
import type { DiagnosticContext } from "@ostrel/protocol/bridge";
import { diagnosticEvent, validOwner } from "@ostrel/protocol/client-diagnostic-schema";
import { asPlainRecord } from "@ostrel/protocol/records";
import { engineFetch, loopbackOrigin, readLimited } from "../util/http";
import { quietTimers } from "../util/timers";
import {
  acceptedEntries,
  installationIdentity,
  isUploadable,
  MAX_RECEIPT_BYTES,
  postAnonymous,
  UPLOAD_TIMEOUT_MS,
} from "./diagnostic-anonymous";
import { createDiagnosticQueue, type QueuedRecord } from "./diagnostic-queue";

const INTERVAL_MS = 30_000;
const FLUSH_DELAY_MS = 5_000;
const WRITE_DELAY_MS = 250;
const BATCH_SIZE = 16;
const NOT_ACCEPTED_WAIT_MS = 60_000;
const FIRST_RETRY_MS = 5_000;
const MAX_RETRY_MS = 3_600_000;
const CONTEXT_TIMEOUT_MS = 2_000;
const MAX_CONTEXT_BYTES = 4_096;

/** What the engine says of diagnostics. */
interface ClientDiagnosticContext {
  readonly version: 1;
  readonly enabled: boolean;
  readonly owner: string | null;
  readonly engineVersion?: unknown;
  readonly engineRevision?: unknown;
  /** The engine has no route for this question: the host's own setting decides. */
  readonly unsupported?: true;
}

export interface EngineTarget {
  readonly url: string | null;
  readonly password: string | undefined;
  readonly owned: boolean;
}

export interface BuildFacts {
  readonly ostrelVersion: string;
  readonly ostrelRevision: string | undefined;
  readonly platform: string;
  readonly arch: string;
  readonly engineSource: string;
}

/** Records that something failed, was slow or recovered: metadata only. Its own failures are never thrown. */
export interface ClientDiagnostics {
  start(): Promise<void>;
  context(): Promise<DiagnosticContext>;
  /** True when the event was valid and will be queued. */
  record(input: unknown, observedOwner?: unknown): boolean;
  /** A failure that the host saw itself, or with `result` "recovered" its end. Gives the record's id. */
  native(operation: string, code: string, extra?: Readonly<Record<string, unknown>>): string | null;
  flush(): Promise<void>;
  refresh(force?: boolean): Promise<ClientDiagnosticContext | null>;
  stats(): { readonly accepted: number; readonly dropped: number; readonly failed: number; readonly pending: number };
  identity(): Promise<{ readonly installationID: string | null; readonly runID: string }>;
  dispose(): Promise<void>;
}

export function createClientDiagnostics(options: {
  readonly file: string;
  readonly server: () => EngineTarget;
  readonly build: () => BuildFacts;
  /** With it, events go to the anonymous collector; without it, to the engine under the account's pseudonym. */
  readonly anonymous?: { readonly endpoint: string | null; readonly enabled: () => boolean };
  readonly fetch?: typeof fetch;
  readonly timers?: Timers;
}): ClientDiagnostics {
  const { file, server, build, anonymous, timers = quietTimers } = options;
  const now = () => timers.now();
  const fetcher = options.fetch ?? fetch;
  const runID = randomUUID();
  const queue = createDiagnosticQueue(file, now);
  const loaded = queue.load();
  const installation = anonymous
    ? installationIdentity(path.join(path.dirname(file), "installation-id"))
    : Promise.resolve(null);

  let owner: string | null = null;
  let enabled = true;
  let context: ClientDiagnosticContext | null = null;
  let contextStamp = "";
  let contextAt = 0;
  let closed = false;
  let started = false;
  let accepted = 0;
  let failed = 0;
  let refreshing: Promise<ClientDiagnosticContext | null> | null = null;
  let flushing: Promise<void> | null = null;
  let disposing: Promise<void> | null = null;

  const isAllowed = () => enabled && (!anonymous || anonymous.enabled());

  /** One timer at a time; a second request while it runs changes nothing. */
  const delayed = (delayMs: number, run: () => void) => {
    let cancel: (() => void) | null = null;
    return {
      ask() {
        if (closed || cancel) return;
        cancel = timers.after(delayMs, () => {
          cancel = null;
          run();
        });
      },
      cancel() {
        cancel?.();
        cancel = null;
      },
    };
  };
  const writeSoon = delayed(WRITE_DELAY_MS, () => void queue.write());
  const flushSoon = delayed(FLUSH_DELAY_MS, () => void flush());
  const interval = delayed(INTERVAL_MS, () => {
    void refresh();
    flushSoon.ask();
    interval.ask();
  });

  const engineTarget = () => {
    const { url, password, owned } = server();
    const origin = owned && password ? loopbackOrigin(url) : null;
    return origin === null ? null : { url: origin, password, stamp: `${url}\0${password}` };
  };

  const fetchContext = async (target: NonNullable<ReturnType<typeof engineTarget>>) => {
    const take = (next: ClientDiagnosticContext) => {
      if (closed || engineTarget()?.stamp !== target.stamp) return null; // another engine by now
      context = next;
      contextStamp = target.stamp;
      contextAt = now();
      enabled = next.enabled;
      owner = next.enabled ? next.owner : null;
      return next;
    };
    try {
      const response = await engineFetch(target, "/global/diagnostics/context", {
        headers: { "content-type": "application/json" },
        timeoutMs: CONTEXT_TIMEOUT_MS,
        fetch: fetcher,
      });
      if (!response.ok) {
        await response.body?.cancel();
        if (response.status !== 404 && response.status !== 501) return null;
        return take({ version: 1, enabled: anonymous?.enabled() ?? false, owner: null, unsupported: true });
      }
      const reply = asPlainRecord(JSON.parse((await readLimited(response, MAX_CONTEXT_BYTES)).toString("utf8")));
      const valid = reply?.version === 1 && typeof reply.enabled === "boolean";
      if (!valid || !(reply.owner === null || validOwner(reply.owner))) return null;
      const { engineVersion, engineRevision } = reply;
      return take({ version: 1, enabled: reply.enabled === true, owner: reply.owner, engineVersion, engineRevision });
    } catch {
      return null; // no answer changes nothing
    }
  };

  const refresh = async (force = false): Promise<ClientDiagnosticContext | null> => {
    const target = closed ? null : engineTarget();
    if (!target) return null;
    const fresh = context?.unsupported || now() - contextAt < INTERVAL_MS;
    if (!force && context && contextStamp === target.stamp && fresh) return context;
    refreshing ??= fetchContext(target).finally(() => {
      refreshing = null;
    });
    return refreshing;
  };

  const uploadable = (scope: string | null) => (record: QueuedRecord) =>
    record.owner === scope && isUploadable(record.event);

  /** The accepted ids; "stale" when the engine knows another account by now; null for a failure. */
  const upload = async (scope: string | null, batch: readonly QueuedRecord[]) => {
    const events = batch.map(({ event }) => event);
    if (scope === null) {
      return postAnonymous({
        endpoint: anonymous?.endpoint ?? null,
        installationID: await installation,
        events: events.map((event) => ({ ...event, runID: event.runID ?? runID })),
        fetch: fetcher,
      });
    }
    const target = engineTarget();
    if (!target) return null;
    try {
      const response = await engineFetch(target, "/global/diagnostics/events", {
        method: "POST",
        body: { owner: scope, events },
        timeoutMs: UPLOAD_TIMEOUT_MS,
        fetch: fetcher,
      });
      if (response.status === 202) {
        return acceptedEntries(await readLimited(response, MAX_RECEIPT_BYTES), new Set(events.map(({ id }) => id)));
      }
      await response.body?.cancel();
      return response.status === 409 ? "stale" : null;
    } catch {
      return null;
    }
  };

  const flushOnce = async () => {
    await loaded;
    if (!anonymous) await refresh();
    if (!isAllowed()) return;
    queue.trim();
    const endpoint = anonymous?.endpoint ?? null;
    const isDue = (record: QueuedRecord) => record.next <= now();
    const ownerIsDue =
      owner !== null && engineTarget() !== null && queue.records.some((r) => uploadable(owner)(r) && isDue(r));
    const scope = ownerIsDue ? owner : null;
    if (scope === null && endpoint === null) return;
    const batch = queue.records
      .filter((record) => uploadable(scope)(record) && isDue(record))
      .filter((record) => scope !== null || record.destination === endpoint)
      .slice(0, BATCH_SIZE);
    if (batch.length === 0) return;

    queue.setUploading(new Set(batch.map(({ event }) => event.id)));
    const receipt = await upload(scope, batch);
    if (receipt === "stale") {
      owner = null;
      contextAt = 0;
      context = null;
    } else if (receipt === null) {
      failed += 1;
      for (const record of batch) {
        record.attempts += 1;
        record.next = now() + Math.min(MAX_RETRY_MS, FIRST_RETRY_MS * 2 ** Math.min(record.attempts - 1, 10));
      }
    } else {
      const taken = new Set(receipt.map(({ id }) => id));
      const done = batch.filter(({ event }) => taken.has(event.id));
      accepted += done.length;
      queue.remove(new Set(done));
      for (const record of batch) {
        if (taken.has(record.event.id)) continue;
        record.attempts += 1;
        record.next = now() + NOT_ACCEPTED_WAIT_MS;
      }
    }
    queue.setUploading(new Set());
    await queue.write();
  };

  const flush = (): Promise<void> => {
    if (closed) return Promise.resolve();
    flushing ??= flushOnce().finally(() => {
      flushing = null;
      const waits = queue.records.some(
        (r) => (owner !== null && uploadable(owner)(r)) || (anonymous?.endpoint && uploadable(null)(r)),
      );
      if (waits) flushSoon.ask();
    });
    return flushing;
  };

  const record = (input: unknown, ...observed: readonly unknown[]): boolean => {
    if (closed || !isAllowed()) return false;
    const current = validOwner(owner) ? owner : null;
    // An event that was seen under another account is never sent under this one.
    const matches = observed.length === 0 || observed[0] === current;
    const captured = !anonymous && matches ? current : null;
    const event = diagnosticEvent(
      {
        ...asPlainRecord(input),
        runID,
        ...build(),
        engineVersion: context?.engineVersion,
        engineRevision: context?.engineRevision,
      },
      now(),
    );
    if (!event) return false;
    void loaded.then(() => {
      queue.add(event, captured, captured === null ? (anonymous?.endpoint ?? null) : null);
      writeSoon.ask();
      flushSoon.ask();
    });
    return true;
  };

  const dispose = async () => {
    closed = true;
    for (const timer of [writeSoon, flushSoon, interval]) timer.cancel();
    await loaded;
    await queue.write(); // before the network is waited for: an offline quit keeps the newest events
    await flushing;
    await queue.write();
  };

  return {
    async start() {
      await loaded;
      if (closed || started) return;
      started = true;
      interval.ask();
      flushSoon.ask();
      await refresh();
    },
    async context() {
      await refresh(!context?.unsupported);
      return { owner: validOwner(owner) ? owner : null, enabled };
    },
    record,
    native(operation, code, extra = {}) {
      const id = randomUUID();
      const event = { id, occurredAt: now(), source: "desktop", operation, code, result: "error", ...extra };
      return record(event, owner) ? id : null;
    },
    flush,
    refresh,
    stats: () => ({
      accepted,
      dropped: queue.dropped,
      failed: failed + queue.failedWrites,
      pending: queue.records.length,
    }),
    identity: async () => ({ installationID: await installation, runID }),
    dispose() {
      disposing ??= dispose();
      return disposing;
    },
  };
}

/** Records what a page reports. Crashes and the engine's end are reported by the host alone. */
export function reportFromPage(diagnostics: ClientDiagnostics, input: unknown): boolean {
  const event = asPlainRecord(input);
  if (!event) return false;
  const operation = String(event.operation);
  if (operation.startsWith("engine.") || operation === "renderer.crash" || operation === "renderer.unresponsive")
    return false;
  return diagnostics.record({ ...event, source: "ostrel" }, event.owner);
}
