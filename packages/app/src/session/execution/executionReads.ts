import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineTransport } from "../../runtime/wire/transport";
import { callEngine, EngineError } from "../../util/engineHttp";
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

const statusOf = (error: unknown) => (error instanceof EngineError ? error.status : undefined);

/** What the engine tells of its executions. */
export function createExecutionReads(transport: EngineTransport, signal: AbortSignal) {
  const read = (path: string, maxBytes: number, directory?: string): Promise<unknown> =>
    callEngine(transport, path, { directory, maxBytes, signal, timeoutMs: TIMEOUT_MS });

  return {
    /** Undefined: the engine couldn't say. */
    async readMode(): Promise<"v1" | "legacy" | undefined> {
      let body: unknown;
      try {
        body = await read("/session/execution/capabilities", CAPABILITY_MAX_BYTES);
      } catch (error) {
        const status = statusOf(error);
        if (status === undefined) throw error;
        return UNSUPPORTED.has(status) ? "legacy" : undefined;
      }
      const { protocolVersion, maxExecutionIDs, maxResponseBytes } = asPlainRecord(body) ?? {};
      const isKnown =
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
      let body: unknown;
      try {
        body = await read(path, MAX_EXECUTION_RESPONSE_BYTES, directory);
      } catch (error) {
        if (statusOf(error) === 413 && ids.length > 1) return undefined;
        // The session was deleted while no window was open.
        if (statusOf(error) === 404) return { current: undefined, executions: [], missing: ids };
        throw error;
      }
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
