import type { IncomingMessage } from "node:http";
import { StringDecoder } from "node:string_decoder";
import type { CloudStreamFrame } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import { createSseFrameSplitter, readFrameData } from "@ostrel/protocol/wire";
import { CloudRemoteError } from "./cloud-error";
import type { CloudRestRequest } from "./remote-operation";
import { type CloudCredentials, openRemoteRequest, scrub } from "./remote-request";

const IDLE_TIMEOUT_MS = 45_000;
const MAX_FRAME_BYTES = 8 * 1024 * 1024;

export interface StreamOptions {
  readonly signal: AbortSignal;
  /** Before each frame, heartbeats too: throws when the stream must end. */
  readonly onActivity: () => Promise<void>;
  readonly onFrame: (frame: CloudStreamFrame) => Promise<void>;
}

const interrupted = () => new CloudRemoteError("request", "云端实时连接中断");
const tooLarge = () =>
  new CloudRemoteError("frame_too_large", "实时记录超过读取上限，已停止自动重连；请在 Web 查看或手动刷新");

/** Follows a task's record until the service ends it, the signal aborts or something fails. */
export async function streamRemote(
  credentials: CloudCredentials,
  operation: CloudRestRequest,
  options: StreamOptions,
): Promise<void> {
  const { signal } = options;
  if (signal.aborted) return;
  try {
    const response = await connect(credentials, operation, signal);
    try {
      await read(response, options);
    } finally {
      response.destroy();
    }
  } catch (error) {
    if (signal.aborted) return;
    throw error instanceof CloudRemoteError ? error : interrupted();
  }
}

function connect(
  credentials: CloudCredentials,
  operation: CloudRestRequest,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const headers = { accept: "text/event-stream" };
    const request = openRemoteRequest(credentials, operation, headers, resolve, IDLE_TIMEOUT_MS);
    const stop = () => request.destroy(interrupted());
    signal.addEventListener("abort", stop, { once: true });
    request.on("error", reject);
    request.on("close", () => signal.removeEventListener("abort", stop));
    request.on("timeout", stop);
    request.end();
  });
}

async function read(response: IncomingMessage, options: StreamOptions): Promise<void> {
  const { signal, onActivity, onFrame } = options;
  requireEventStream(response);
  await onActivity();
  await onFrame({ event: "connection", connected: true });
  const decoder = new StringDecoder("utf8");
  const splitter = createSseFrameSplitter(MAX_FRAME_BYTES, () => {
    throw tooLarge();
  });
  let unfinishedBytes = 0;
  for await (const chunk of response) {
    if (signal.aborted) return;
    const frames: string[] = [];
    splitter.push(decoder.write(chunk), (frame) => frames.push(frame));
    unfinishedBytes = frames.length > 0 ? chunk.length : unfinishedBytes + chunk.length;
    for (const frame of frames) {
      await onActivity();
      const event = readFrame(frame);
      if (event) await onFrame(event);
      if (signal.aborted) return;
    }
    if (unfinishedBytes > MAX_FRAME_BYTES) throw tooLarge();
  }
}

function requireEventStream({ statusCode = 500, headers }: IncomingMessage): void {
  if (statusCode === 404 || statusCode === 410) {
    throw new CloudRemoteError("request", "此云端任务已不存在，已停止实时同步", statusCode);
  }
  if (statusCode !== 200) {
    const code = statusCode === 401 || statusCode === 403 ? "pairing" : "request";
    throw new CloudRemoteError(code, `云端实时连接未就绪（HTTP ${statusCode}）`, statusCode);
  }
  if (!headers["content-type"]?.includes("text/event-stream")) {
    throw new CloudRemoteError("stream_protocol", "云端未返回实时记录流，正在重新连接");
  }
}

/** The event of a frame; nothing for heartbeats and for what isn't well formed. */
function readFrame(frame: string): CloudStreamFrame | undefined {
  const event = /^event:\s*(.*?)\s*$/m.exec(frame)?.[1] ?? "trace";
  if (event !== "trace" && event !== "signals") return undefined;
  const text = readFrameData(frame, "\n");
  if (text === "" || text === "{}") return undefined;
  let data: unknown;
  try {
    data = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isPlainRecord(data)) return undefined;
  const { id, cursor } = data;
  const isEntry = typeof id === "string" && typeof cursor === "number" && Number.isSafeInteger(cursor) && cursor >= 0;
  return event === "signals" || isEntry ? { event, data: scrub(data) } : undefined;
}
