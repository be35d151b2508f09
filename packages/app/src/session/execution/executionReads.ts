import { type Timers, withTimeout } from "@ostrel/protocol/async";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineTransport } from "../../runtime/wire/transport";
import { type EngineRequestOptions, engineRequest, readBoundedJson } from "../../util/engineHttp";
import {
  type ExecutionScope,
  type ExecutionSnapshot,
  MAX_EXECUTION_IDS,
  MAX_EXECUTION_RESPONSE_BYTES,
  parseExecutionSnapshot,
} from "./executionRecords";

const TIMEOUT_MS = 8_000;
const CAPABILITY_MAX_BYTES = 8192;
const UNSUPPORTED: ReadonlySet<number> = new Set([404, 405, 501]);

interface Answer {
  readonly status: number;
  readonly body?: unknown;
}

/** What the engine tells of its executions. */
export function createExecutionReads(transport: EngineTransport, signal: AbortSignal, timers: Timers) {
  function request(path: string, maxBytes: number, options: EngineRequestOptions = {}): Promise<Answer> {
    return withTimeout<Answer>(
      async (limited) => {
        const response = await engineRequest(transport, path, { ...options, signal: limited });
        if (!response.ok) {
          // Only its status counts. That a broken body can't be cancelled doesn't matter.
          response.body?.cancel().catch(() => {});
          return { status: response.status };
        }
        if (!response.body) throw new Error("Empty execution response");
        return { status: response.status, body: await readBoundedJson(response, maxBytes, limited) };
      },
      { timeoutMs: TIMEOUT_MS, signal, timers, reason: () => new Error("Execution metadata request timed out") },
    );
  }

  return {
    /** Undefined: the engine couldn't say. */
    async readMode(): Promise<"v1" | "legacy" | undefined> {
      const { status, body } = await request("/session/execution/capabilities", CAPABILITY_MAX_BYTES);
      if (UNSUPPORTED.has(status)) return "legacy";
      const { protocolVersion, maxExecutionIDs, maxResponseBytes } = asPlainRecord(body) ?? {};
      const isKnown =
        status === 200 &&
        protocolVersion === 1 &&
        maxExecutionIDs === MAX_EXECUTION_IDS &&
        maxResponseBytes === MAX_EXECUTION_RESPONSE_BYTES;
      return isKnown ? "v1" : undefined;
    },
    /** Undefined: the list was too long for one answer. */
    async readSnapshot(scope: ExecutionScope, ids: readonly string[]): Promise<ExecutionSnapshot | undefined> {
      const { projectID, directory, sessionID } = scope;
      const query = new URLSearchParams({ projectID, directory });
      if (ids.length > 0) query.set("executionIDs", ids.join(","));
      const path = `/session/${encodeURIComponent(sessionID)}/execution?${query}`;
      const { status, body } = await request(path, MAX_EXECUTION_RESPONSE_BYTES, { directory });
      if (status === 413 && ids.length > 1) return undefined;
      if (status !== 200) throw new Error("Execution metadata unavailable or superseded");
      const snapshot = parseExecutionSnapshot(body, scope);
      if (!snapshot) throw new Error("Invalid execution snapshot");
      const isExpected = (id: string) => ids.includes(id) || id === snapshot.current?.executionID;
      if (!snapshot.executions.every(({ executionID }) => isExpected(executionID))) {
        throw new Error("Unexpected execution in snapshot");
      }
      return snapshot;
    },
  };
}
