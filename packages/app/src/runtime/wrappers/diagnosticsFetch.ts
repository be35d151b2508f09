import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { ClientOperation, ClientResult } from "@ostrel/protocol/client-diagnostic-schema";
import { LimitedMap } from "@ostrel/protocol/collections";
import {
  type ClientDiagnosticRecord,
  currentDiagnosticOwner,
  refreshDiagnosticOwner,
  reportClientDiagnostic,
} from "../../util/diagnostics";
import type { EngineFetch } from "../wire/transport";

const SLOW_REQUEST_MS = 2000;
const MAX_DURATION_MS = 604_800_000;
const MAX_OPEN_FAILURES = 128;

interface OpenFailure {
  readonly id: string;
  readonly owner: string | null;
}

const openLoginStatusErrors = new LimitedMap<string, OpenFailure>(MAX_OPEN_FAILURES);

/** Reports when a workspace's sign-in status can't be read, and when it can again. */
export function recordLoginStatusDiagnostic(directory: string, status: string): void {
  const owner = currentDiagnosticOwner();
  const open = openLoginStatusErrors.get(directory);
  if (status === "network_error") {
    if (open?.owner === owner) return;
    const id = crypto.randomUUID();
    openLoginStatusErrors.delete(directory);
    openLoginStatusErrors.set(directory, { id, owner });
    const failure = { operation: "login.status", result: "error", code: "NETWORK_ERROR" } as const;
    reportClientDiagnostic({ id, occurredAt: Date.now(), ...failure });
    return;
  }
  openLoginStatusErrors.delete(directory);
  if (status !== "ready" || open?.owner !== owner) return;
  reportClientDiagnostic({
    id: crypto.randomUUID(),
    occurredAt: Date.now(),
    operation: "login.status",
    result: "recovered",
    code: "NONE",
    recoveryOf: open.id,
  });
}

const ANY_METHOD = /^/;
const OPERATIONS: readonly (readonly [method: RegExp, path: RegExp, operation: ClientOperation])[] = [
  [/^GET$/, /^\/auth\/status$/, "login.status"],
  [/^POST$/, /^\/auth\/login(?:\/.*)?$/, "login.submit"],
  [/^POST$/, /^\/session$/, "session.create"],
  [/^DELETE$/, /^\/session\/[^/]+$/, "session.delete"],
  [/^POST$/, /^\/session\/[^/]+\/abort$/, "session.abort"],
  [ANY_METHOD, /^\/session\/[^/]+\/ownership(?:\/release)?$/, "session.ownership"],
  [/^GET$/, /^\/session\/[^/]+\/(?:message\/page|history\/page|message)$/, "history.page"],
  [/^GET$/, /^\/session\/[^/]+\/history\/(?:content|parts)$/, "history.content"],
  [/^POST$/, /^\/session\/[^/]+\/(?:prompt_async|message|command|shell)$/, "session.send"],
];

/** The operation that a user would notice, if the request is one. */
export function classifyDiagnosticOperation(method: string, path: string): ClientOperation | undefined {
  return OPERATIONS.find(([methods, paths]) => methods.test(method.toUpperCase()) && paths.test(path))?.[2];
}

interface Outcome {
  readonly result: ClientResult | "success";
  readonly code: string;
  readonly status?: number;
}

const NETWORK_ERROR: Outcome = { result: "error", code: "NETWORK_ERROR" };

function abortOutcome(reason: unknown): Outcome {
  const isTimeout = reason instanceof Error && reason.name === "TimeoutError";
  return isTimeout ? { result: "timeout", code: "TIMEOUT" } : { result: "cancelled", code: "CANCELLED" };
}

/**
 * Reports how the requests end that matter to a user: failures, slow answers, and recoveries. The request itself, its
 * answer and its errors pass unchanged.
 */
export function createRequestDiagnostics(
  baseUrl: string,
  report: (record: ClientDiagnosticRecord, owner: string | null) => void = reportClientDiagnostic,
  { now }: Pick<Timers, "now"> = systemTimers,
): { readonly wrap: (next: EngineFetch) => EngineFetch; readonly dispose: () => void } {
  const openFailures = new LimitedMap<string, OpenFailure>(MAX_OPEN_FAILURES);
  const base = new URL(baseUrl);
  let isDisposed = false;

  function classify(input: string | URL, init: RequestInit | undefined) {
    if (!URL.canParse(input.toString(), base)) return undefined;
    const url = new URL(input, base);
    const method = (init?.method ?? "GET").toUpperCase();
    const operation = url.origin === base.origin ? classifyDiagnosticOperation(method, url.pathname) : undefined;
    return operation && { url, method, operation };
  }

  const wrap =
    (next: EngineFetch): EngineFetch =>
    async (input, init) => {
      const request = classify(input, init);
      if (!request) return next(input, init);
      const { url, method, operation } = request;
      let requestID: string = crypto.randomUUID();
      const headers = new Headers(init?.headers);
      headers.set("x-orvane-request-id", requestID);
      const sessionID = /^\/session\/(ses_[A-Za-z0-9_-]{1,120})(?:\/|$)/.exec(url.pathname)?.[1];
      const directory = headers.get("x-orvane-directory") ?? url.searchParams.get("directory") ?? "";
      const failureKey = `${method}:${url.pathname}:${directory}`;
      const owner = currentDiagnosticOwner();
      const startedAt = now();
      const signal = init?.signal ?? undefined;
      let isSettled = false;

      function settle({ result, code, status }: Outcome): void {
        if (isSettled || isDisposed) return;
        isSettled = true;
        signal?.removeEventListener("abort", onAbort);
        const durationMs = Math.min(MAX_DURATION_MS, Math.max(0, Math.round(now() - startedAt)));
        const open = openFailures.get(failureKey);
        const recovered = open?.owner === owner ? open : undefined;
        if (open && !recovered) openFailures.delete(failureKey);
        if (operation === "login.submit" || (operation === "login.status" && !owner)) void refreshDiagnosticOwner();
        const isSuccess = result === "success";
        if (isSuccess && !recovered && durationMs < SLOW_REQUEST_MS) return;
        const id = crypto.randomUUID();
        if (isSuccess && recovered) openFailures.delete(failureKey);
        if ((result === "error" || result === "timeout") && !recovered) openFailures.set(failureKey, { id, owner });
        const record: ClientDiagnosticRecord = {
          id,
          occurredAt: now(),
          operation,
          result: isSuccess ? (recovered ? "recovered" : "slow") : result,
          code,
          durationMs,
          requestID,
          ...(status !== undefined && { status }),
          ...(sessionID && { sessionID }),
          ...(isSuccess && recovered && { recoveryOf: recovered.id }),
        };
        try {
          report(record, owner);
        } catch {
          // A report must never disturb what it reports about.
        }
        if (operation.startsWith("login.")) void refreshDiagnosticOwner();
      }

      const onAbort = () => settle(abortOutcome(signal?.reason));
      const settleFailure = () => settle(signal?.aborted ? abortOutcome(signal.reason) : NETWORK_ERROR);
      if (signal?.aborted) onAbort();
      else signal?.addEventListener("abort", onAbort, { once: true });

      let response: Response;
      try {
        response = await next(input, { ...init, headers });
      } catch (error) {
        settleFailure();
        throw error;
      }
      requestID = response.headers.get("x-orvane-request-id") ?? requestID;
      const { status, statusText } = response;
      if (!response.ok) {
        settle({ result: "error", code: response.headers.get("x-orvane-error-code") ?? "HTTP_ERROR", status });
        return response;
      }
      const success: Outcome = { result: "success", code: "NONE", status };
      if (method === "HEAD" || status === 204 || status === 205 || !response.body) {
        settle(success);
        return response;
      }
      const body = watchBody(response.body, {
        onEnd: () => settle(success),
        onError: settleFailure,
        onCancel: () => settle({ result: "cancelled", code: "CANCELLED" }),
      });
      return new Response(body, { status, statusText, headers: response.headers });
    };

  return {
    wrap,
    dispose() {
      isDisposed = true;
      openFailures.clear();
    },
  };
}

interface BodyWatcher {
  readonly onEnd: () => void;
  readonly onError: () => void;
  readonly onCancel: () => void;
}

/** The same body; tells when it has been read to its end, broke off or isn't wanted any more. */
function watchBody(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
  { onEnd, onError, onCancel }: BodyWatcher,
): ReadableStream<Uint8Array<ArrayBuffer>> {
  const reader = body.getReader();
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read();
        if (!done) {
          controller.enqueue(value);
          return;
        }
        controller.close();
        onEnd();
      } catch (error) {
        onError();
        controller.error(error);
      }
    },
    async cancel(reason) {
      onCancel();
      await reader.cancel(reason);
    },
  });
}
