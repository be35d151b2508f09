import { systemTimers, type Timers, waitWithAbort, withTimeout } from "@ostrel/protocol/async";
import { asPlainRecord } from "@ostrel/protocol/records";
import { readFrameData } from "@ostrel/protocol/wire";
import {
  validateWorkflowActivitySummary,
  validateWorkflowArtifact,
  validateWorkflowRunSnapshot,
  validateWorkflowSnapshotEvent,
  validateWorkflowStreamEvent,
  type WorkflowActivitySummary,
  type WorkflowArtifact,
  WorkflowClientError,
  type WorkflowRun,
  type WorkflowSnapshotEvent,
  type WorkflowStreamEvent,
  type WorkflowWireCommand,
} from "@ostrel/protocol/workflow";
import type { EngineTransport } from "../../runtime/wire/transport";
import {
  ApiResponseError,
  callEngine,
  EngineError,
  type EngineRequestOptions,
  engineRequest,
  throwIfRefused,
} from "../../util/engineHttp";
import { parseRecords, spellFolder } from "../../util/engineRecords";

const REQUEST_TIMEOUT_MS = 15_000;
const ACTIVITY_PAGE_SIZE = 256;
const STREAM_BUFFER_MAX_CHARS = 4 * 1024 * 1024;
const MESSAGE_MAX_CHARS = 240;

/** Speaks the engine's workflow routes. What it returns is checked and frozen; nothing is tried again here. */
export interface WorkflowHttpClient {
  activity(directory: string, cursor?: string, signal?: AbortSignal): Promise<WorkflowActivitySummary>;
  list(directory: string, sessionID: string, signal?: AbortSignal): Promise<readonly WorkflowRun[]>;
  get(directory: string, runID: string, signal?: AbortSignal): Promise<WorkflowRun>;
  history(
    directory: string,
    runID: string,
    after?: number,
    signal?: AbortSignal,
  ): Promise<readonly WorkflowSnapshotEvent[]>;
  artifact(directory: string, runID: string, artifactID: string, signal?: AbortSignal): Promise<WorkflowArtifact>;
  command(directory: string, command: WorkflowWireCommand, signal?: AbortSignal): Promise<WorkflowRun>;
  sessionExists(directory: string, sessionID: string, signal?: AbortSignal): Promise<boolean>;
  /** Reads on only when the next event is asked for. */
  events(directory: string, runID: string, after: number, signal?: AbortSignal): AsyncGenerator<WorkflowStreamEvent>;
}

export function workflowAbortError(): DOMException {
  return new DOMException("Workflow request aborted", "AbortError");
}

export function invalidWorkflowResponse(message = "Invalid Workflow response."): WorkflowClientError {
  return new WorkflowClientError({ kind: "invalid-response", message });
}

function throwAsWorkflowError(error: unknown): never {
  if (error instanceof EngineError && error.reason === "unreadable") throw invalidWorkflowResponse();
  if (!(error instanceof ApiResponseError)) throw error;
  const { status, body } = error;
  const said = asPlainRecord(body)?.["message"];
  const message = typeof said === "string" ? said.slice(0, MESSAGE_MAX_CHARS) : "";
  throw new WorkflowClientError({
    kind: "http",
    status,
    message: message || `Workflow request returned HTTP ${status}.`,
  });
}

export function createWorkflowHttpClient(
  transport: EngineTransport,
  {
    requestTimeoutMs = REQUEST_TIMEOUT_MS,
    timers = systemTimers,
  }: { readonly requestTimeoutMs?: number; readonly timers?: Timers } = {},
): WorkflowHttpClient {
  async function limited<T>(signal: AbortSignal | undefined, run: (signal: AbortSignal) => Promise<T>): Promise<T> {
    if (signal?.aborted) throw workflowAbortError();
    return withTimeout(run, { timeoutMs: requestTimeoutMs, signal, timers, reason: workflowAbortError });
  }

  function request(path: string, options: EngineRequestOptions): Promise<unknown> {
    return limited(options.signal, (signal) =>
      callEngine(transport, path, { ...options, signal }).catch(throwAsWorkflowError),
    );
  }

  async function requestList<T>(
    path: string,
    key: string,
    validate: (value: unknown) => T,
    options: EngineRequestOptions,
  ): Promise<readonly T[]> {
    const list = asPlainRecord(await request(path, options))?.[key];
    if (!Array.isArray(list)) throw invalidWorkflowResponse();
    return Object.freeze(list.map(validate));
  }

  const run = (runID: string, route = "") => `/workflow/${encodeURIComponent(runID)}${route}`;

  return {
    async activity(directory, cursor, signal) {
      const after = cursor === undefined ? "" : `&after=${encodeURIComponent(cursor)}`;
      const path = `/workflow/activity?limit=${ACTIVITY_PAGE_SIZE}${after}`;
      return validateWorkflowActivitySummary(await request(path, { directory, signal }), directory);
    },
    list: (directory, sessionID, signal) =>
      requestList(`/workflow?sessionID=${encodeURIComponent(sessionID)}`, "runs", validateWorkflowRunSnapshot, {
        directory,
        signal,
      }),
    get: async (directory, runID, signal) =>
      validateWorkflowRunSnapshot(await request(run(runID), { directory, signal })),
    history: (directory, runID, after = 0, signal) =>
      requestList(run(runID, `/history?after=${after}`), "events", validateWorkflowSnapshotEvent, {
        directory,
        signal,
      }),
    async artifact(directory, runID, artifactID, signal) {
      const path = run(runID, `/artifact/${encodeURIComponent(artifactID)}`);
      return validateWorkflowArtifact(await request(path, { directory, signal }), runID, artifactID);
    },
    async command(directory, command, signal) {
      const options = { directory, signal, method: "POST", body: { command } } as const;
      return validateWorkflowRunSnapshot(await request(run(command.runID, "/command"), options));
    },
    async sessionExists(directory, sessionID, signal) {
      const path = `/session/${encodeURIComponent(sessionID)}`;
      return asPlainRecord(await request(path, { directory, signal }))?.["id"] === sessionID;
    },
    async *events(directory, runID, after, signal) {
      const left = new AbortController();
      const ended = signal ? AbortSignal.any([signal, left.signal]) : left.signal;
      try {
        const headers = { accept: "text/event-stream" };
        // Only the connection is limited in time: the stream itself is given up when it falls silent.
        const response = await limited(ended, async (limit) => {
          const path = run(runID, `/events?after=${after}`);
          const either = AbortSignal.any([limit, ended]);
          const opened = await engineRequest(transport, path, { directory, headers, signal: either });
          await throwIfRefused(opened).catch(throwAsWorkflowError);
          return opened;
        });
        if (!response.body) throw invalidWorkflowResponse("Workflow event stream is unavailable.");
        yield* readEvents(response.body, directory, ended);
      } finally {
        left.abort(workflowAbortError());
      }
    },
  };
}

async function* readEvents(
  body: ReadableStream<Uint8Array>,
  directory: string,
  signal: AbortSignal,
): AsyncGenerator<WorkflowStreamEvent> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let waiting = "";
  try {
    for (;;) {
      const { done, value } = await waitWithAbort(reader.read(), signal);
      if (done) return;
      const text = decoder.decode(value, { stream: true });
      waiting += text;
      if (waiting.length > STREAM_BUFFER_MAX_CHARS) {
        throw invalidWorkflowResponse("Workflow event frame exceeds the client limit.");
      }
      // A large frame comes in many pieces, and only one with a line break can end it.
      if (!text.includes("\n")) continue;
      const frames = waiting.split(/\n\r?\n/);
      waiting = frames.pop() ?? "";
      for (const frame of frames) {
        const data = readFrameData(frame, "\n");
        if (data !== "") yield validateWorkflowStreamEvent(parseEvent(data, directory));
      }
    }
  } finally {
    // The rest isn't needed. If the stream is broken, it can't be cancelled, which doesn't matter.
    reader.cancel().catch(() => {});
  }
}

function parseEvent(data: string, directory: string): unknown {
  try {
    const event = parseRecords(data);
    spellFolder(event, directory);
    return event;
  } catch {
    throw invalidWorkflowResponse("Invalid Workflow event JSON.");
  }
}
