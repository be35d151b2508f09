import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { asPlainRecord, isCount, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { inLanguage } from "../../i18n/translate";
import type { EngineTransport } from "../../runtime/wire/transport";
import { ApiResponseError, callEngineWithHeaders } from "../../util/engineHttp";

/** What the engine remembers of earlier conversations, and its switch. Every answer is checked before it is shown. */

const MEMORY_REQUEST_TIMEOUT_MS = 8_000;
export const MEMORY_SOURCE_PAGE_LINES = 120;
const MAX_QUERY_CHARS = 500;

type Transport = Pick<EngineTransport, "baseUrl" | "fetch">;
type FeatureSupport = Awaited<ReturnType<NonNullable<OstrelBridge["memorySupport"]>>>;

interface Request {
  readonly transport: Transport;
  readonly directory: string;
  readonly signal?: AbortSignal | undefined;
}

const send = ({ transport, directory, signal }: Request, path: string, body?: unknown) =>
  callEngineWithHeaders(transport, path, {
    directory,
    signal,
    timeoutMs: MEMORY_REQUEST_TIMEOUT_MS,
    ...(body !== undefined && { method: "PATCH", body }),
  });

const statusOf = (error: unknown) => (error instanceof ApiResponseError ? error.status : undefined);
const isUnsupported = (error: unknown) => statusOf(error) === 404 || statusOf(error) === 501;
const isDisabled = (error: unknown) =>
  error instanceof ApiResponseError && error.status === 403 && error.detail === "memory_disabled";

export interface MemorySwitchState {
  readonly support: "ready" | "blocked" | "unsupported";
  readonly enabled: boolean;
}

const isOptionalFlag = (value: unknown): value is boolean | undefined =>
  value === undefined || typeof value === "boolean";
const isOptionalRecord = (value: unknown): value is PlainRecord | undefined =>
  value === undefined || isPlainRecord(value);

function readConfiguredSwitch(body: unknown, defaultOn: boolean): boolean {
  const refuse = (): never => {
    throw new Error("记忆状态格式异常");
  };
  if (!isPlainRecord(body)) return refuse();
  const { memory } = body;
  if (!isOptionalRecord(memory)) return refuse();
  const { enabled, beta } = memory ?? {};
  if (!isOptionalFlag(enabled) || !isOptionalRecord(beta)) return refuse();
  const own = beta?.["enabled"];
  if (!isOptionalFlag(own)) return refuse();
  return own ?? (enabled === false ? false : defaultOn);
}

/** `fallback` asks the host where this page can't read the engine's headers. */
export async function readMemorySwitch(
  request: Request,
  fallback?: () => Promise<FeatureSupport>,
): Promise<MemorySwitchState> {
  const { body, headers } = await send(request, "/config").catch(() => {
    request.signal?.throwIfAborted();
    throw new Error("无法读取记忆状态");
  });
  const header = headers.get("x-orvane-memory-beta-control");
  const given = header === null ? await fallback?.() : undefined;
  request.signal?.throwIfAborted();
  const support = given ? given.support : header;
  if (support !== "ready" && support !== "blocked") return { support: "unsupported", enabled: false };
  const defaultOn = given ? given.defaultOn : headers.get("x-orvane-memory-beta-default") === "on";
  const isOn = readConfiguredSwitch(body, defaultOn);
  return { support, enabled: support === "ready" && isOn };
}

/** Resolves only once the engine confirms the new value. Nothing is tried twice. */
export async function writeMemorySwitch(
  request: Request,
  enabled: boolean,
  fallback?: () => Promise<FeatureSupport>,
): Promise<MemorySwitchState> {
  const { support } = await readMemorySwitch(request, fallback);
  if (support !== "ready") throw new Error(support === "blocked" ? "Engine 已禁用记忆" : "当前 Engine 不支持记忆开关");
  const isWritten = await send(request, "/config", { memory: { beta: { enabled } } }).then(
    () => true,
    () => false, // the check below reports it
  );
  const state = isWritten ? await readMemorySwitch(request, fallback) : undefined;
  if (state?.support !== "ready" || state.enabled !== enabled) throw new Error("记忆设置未确认生效，请刷新状态");
  return state;
}

export interface PersonalMemory {
  readonly summary: string;
  readonly sourceCount?: number;
  readonly enabled: boolean;
}

/** Nothing when the engine has no personal memory. */
export async function readPersonalMemory(request: Request): Promise<PersonalMemory | undefined> {
  let body: unknown;
  try {
    ({ body } = await send(request, "/memory/personal"));
  } catch (error) {
    if (isUnsupported(error)) return undefined;
    if (isDisabled(error)) return { summary: "", enabled: false };
    throw error;
  }
  const { scope, summary, state } = asPlainRecord(body) ?? {};
  if (scope !== "personal" || typeof summary !== "string" || !isPlainRecord(state)) {
    throw new Error("Invalid personal memory");
  }
  if (!Object.values(state).every((value) => typeof value === "boolean" || Number.isFinite(value))) {
    throw new Error("Invalid personal memory state");
  }
  const { sourceCount, enabled, use } = state;
  if (sourceCount !== undefined && !isCount(sourceCount)) throw new Error("Invalid memory source count");
  return {
    summary,
    ...(sourceCount !== undefined && { sourceCount }),
    enabled: enabled !== 0 && enabled !== false && use !== false,
  };
}

class MemorySourceError extends Error {
  override readonly name = "MemorySourceError";
  readonly kind: "unsupported" | "disabled" | "unavailable" | "invalid";

  constructor(kind: MemorySourceError["kind"]) {
    super(`Memory sources: ${kind}`);
    this.kind = kind;
  }
}

export function memorySourceErrorText(error: unknown): string {
  const kind = error instanceof MemorySourceError ? error.kind : undefined;
  if (kind === "unsupported")
    return inLanguage("当前 Engine 尚不支持查看记忆来源。", "This Engine can't show memory sources yet.");
  return kind === "disabled"
    ? inLanguage("个人记忆已关闭。", "Personal memory is off.")
    : inLanguage("读取记忆来源失败，请重试。", "Could not read the memory sources. Please retry.");
}

async function readMemoryResource(request: Request, path: string): Promise<unknown> {
  try {
    return (await send(request, `/memory/personal/${path}`)).body;
  } catch (error) {
    request.signal?.throwIfAborted();
    throw new MemorySourceError(isUnsupported(error) ? "unsupported" : isDisabled(error) ? "disabled" : "unavailable");
  }
}

/** A summary of an earlier task that the memory was made from. */
export interface MemorySource {
  readonly filename: string;
  readonly title: string;
  readonly directory?: string;
  readonly projectID?: string;
  readonly sessionID?: string;
  readonly updated?: number;
  readonly revision?: string;
  readonly lineStart?: number;
  readonly excerpt?: string;
}

const FOLDER = "rollout_summaries/";

function isMemorySourceFilename(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= 200 &&
    /^rollout_summaries\/[a-zA-Z0-9_.-]+\.md$/.test(value) &&
    !value.includes("..")
  );
}

function parseSource(value: unknown): MemorySource {
  if (!isPlainRecord(value)) throw new MemorySourceError("invalid");
  const { filename, title, directory, projectID, sessionID, updated, revision, lineStart, excerpt } = value;
  if (!isMemorySourceFilename(filename) || (title !== undefined && typeof title !== "string")) {
    throw new MemorySourceError("invalid");
  }
  const isLine = typeof lineStart === "number" && Number.isSafeInteger(lineStart) && lineStart > 0;
  return {
    filename,
    title: title?.slice(0, 500) ?? filename.slice(FOLDER.length),
    ...(typeof directory === "string" && { directory: directory.slice(0, 4096) }),
    ...(typeof projectID === "string" && { projectID }),
    ...(typeof sessionID === "string" && /^ses_[a-zA-Z0-9_-]+$/.test(sessionID) && { sessionID }),
    ...(typeof updated === "number" && Number.isFinite(updated) && { updated }),
    ...(typeof revision === "string" && { revision }),
    ...(isLine && { lineStart }),
    ...(typeof excerpt === "string" && { excerpt: excerpt.slice(0, 800) }),
  };
}

/** The newest first. */
export async function listMemorySources(request: Request, query: string): Promise<MemorySource[]> {
  if (query.length > MAX_QUERY_CHARS) throw new MemorySourceError("invalid");
  const wanted = query.trim();
  const body = await readMemoryResource(request, `sources${wanted ? `?query=${encodeURIComponent(wanted)}` : ""}`);
  const items = asPlainRecord(body)?.["items"];
  if (!Array.isArray(items)) throw new MemorySourceError("invalid");
  const sources = new Map(items.map(parseSource).map((source) => [source.filename, source]));
  return [...sources.values()].sort((a, b) => (b.updated ?? 0) - (a.updated ?? 0));
}

export interface MemorySourcePage {
  readonly lineStart: number;
  /** Nothing when the source is gone or was written anew. */
  readonly text: string | null;
}

export async function readMemorySourcePage(
  request: Request,
  filename: string,
  offset: number,
): Promise<MemorySourcePage> {
  if (!isMemorySourceFilename(filename) || !Number.isSafeInteger(offset) || offset < 0) {
    throw new MemorySourceError("invalid");
  }
  const query = new URLSearchParams({
    path: filename,
    offset: String(offset),
    limit: String(MEMORY_SOURCE_PAGE_LINES),
  });
  const { path, lineStart, text = null } = asPlainRecord(await readMemoryResource(request, `source?${query}`)) ?? {};
  if (path !== filename || lineStart !== offset + 1 || (typeof text !== "string" && text !== null)) {
    throw new MemorySourceError("invalid");
  }
  return { lineStart, text };
}
