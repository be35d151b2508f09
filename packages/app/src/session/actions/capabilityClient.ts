import type { SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import type { EngineTransport } from "../../runtime/wire/transport";
import { ApiResponseError, callEngine, type EngineCallOptions, EngineError, isGone } from "../../util/engineHttp";
import { isEquivalentPath } from "../../util/paths";

/** Operations on one session that dialogs call directly. Each answer is checked, each error safe to show. */

const TIMELINE_PAGE_SIZE = 100;

const FORK_ERROR_CODES = {
  fork_unresolved_tools: "fork.historyUnresolvedTools",
  fork_no_boundary: "fork.noBoundary",
  fork_busy: "fork.busy",
} as const satisfies Record<string, MessageKey>;

/** What the engine said, or the caller's own text for every other failure. */
export function capabilityErrorMessage(error: unknown, fallback: string): string {
  return error instanceof ApiResponseError ? error.message : fallback;
}

export function forkErrorKey(error: unknown): MessageKey | undefined {
  const body = error instanceof ApiResponseError && error.status === 409 ? asPlainRecord(error.body) : undefined;
  const code = body?.["name"] === "SessionForkError" ? asPlainRecord(body["data"])?.["code"] : undefined;
  return isForkCode(code) ? FORK_ERROR_CODES[code] : undefined;
}

function isForkCode(code: unknown): code is keyof typeof FORK_ERROR_CODES {
  return typeof code === "string" && Object.hasOwn(FORK_ERROR_CODES, code);
}

const REDACTED = "[redacted]";
const REDACTIONS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/\b((?:proxy-)?authorization)\s*:[^\r\n]*/gi, `$1: ${REDACTED}`],
  [/\b(?:bearer|basic)\s+[^\s,;]+/gi, REDACTED],
  [/([a-z][a-z0-9+.-]*:\/\/)[^/\s:@]*:[^@\s/]*@/gi, `$1${REDACTED}@`],
  [
    /\b(api[_-]?key|access_token|refresh_token|password|passwd|secret|token|cookie) *([=:]) *(?:"[^"]*"|'[^']*'|[^\s,;&}]+)/gi,
    `$1$2${REDACTED}`,
  ],
  [/\b[A-Za-z0-9][A-Za-z0-9._~+/=-]{31,}\b/g, REDACTED],
];

function redactCapabilityErrorText(text: string): string {
  return REDACTIONS.reduce((redacted, [pattern, replacement]) => redacted.replace(pattern, replacement), text);
}

function withoutSecrets({ status, detail, code, body, headers }: ApiResponseError): ApiResponseError {
  return new ApiResponseError(status, detail && redactCapabilityErrorText(detail), { code, body, headers });
}

const invalidResponse = () => new EngineError("unreadable", "Invalid response");

const sessionCapabilityRequest = (
  transport: EngineTransport,
  sessionID: string,
  route: string,
  options: EngineCallOptions,
): Promise<unknown> =>
  callEngine(transport, `/session/${encodeURIComponent(sessionID)}${route}`, options).catch((error: unknown) => {
    throw error instanceof ApiResponseError ? withoutSecrets(error) : error;
  });

// Checks

function isSafeInteger(value: unknown, max = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0 && value <= max;
}

const hasTexts = (record: PlainRecord, keys: readonly string[]) => keys.every((key) => typeof record[key] === "string");

function hasTimes(record: PlainRecord, keys: readonly string[]): boolean {
  const time = asPlainRecord(record["time"]);
  return keys.every((key) => Number.isFinite(time?.[key]));
}

function isSessionRecord(value: unknown): value is SessionInfo {
  return (
    isPlainRecord(value) &&
    hasTexts(value, ["id", "slug", "projectID", "title", "directory", "version"]) &&
    hasTimes(value, ["created", "updated"])
  );
}

// Timeline

export interface TimelineItem {
  /** Of the message that the entry stands for. */
  readonly id: string;
  readonly time: { readonly created: number };
  readonly preview: string;
  readonly attachments: number;
}

export interface TimelinePage {
  readonly items: readonly TimelineItem[];
  readonly hasMore: boolean;
  readonly nextCursor: string | null;
}

const LATEST_DATE = 8_640_000_000_000_000;

function readTimelineItem(value: unknown): TimelineItem {
  const { id, time, preview, attachments } = asPlainRecord(value) ?? {};
  const created = asPlainRecord(time)?.["created"];
  const isValid =
    typeof id === "string" &&
    id !== "" &&
    id.length <= 200 &&
    isSafeInteger(created, LATEST_DATE) &&
    typeof preview === "string" &&
    preview.length <= 2048 &&
    isSafeInteger(attachments);
  if (!isValid) throw invalidResponse();
  return { id, time: { created }, preview, attachments };
}

export async function listSessionTimeline(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  options: { readonly cursor?: string; readonly query?: string; readonly signal?: AbortSignal } = {},
): Promise<TimelinePage> {
  const { cursor, query, signal } = options;
  const search = new URLSearchParams({ limit: String(TIMELINE_PAGE_SIZE) });
  if (cursor) search.set("cursor", cursor);
  if (query) search.set("query", query);
  const body = await sessionCapabilityRequest(transport, sessionID, `/timeline?${search}`, { directory, signal });
  const { items, hasMore, nextCursor = null } = asPlainRecord(body) ?? {};
  const isCursor =
    (nextCursor === null && !hasMore) ||
    (typeof nextCursor === "string" && nextCursor !== "" && nextCursor.length <= 8192);
  if (!Array.isArray(items) || items.length > 200 || typeof hasMore !== "boolean" || !isCursor) throw invalidResponse();
  return { items: items.map(readTimelineItem), hasMore, nextCursor };
}

// Side questions

export interface BtwEntry {
  readonly id: string;
  readonly sessionID: string;
  readonly question: string;
  readonly answer: string;
  readonly time: { readonly created: number; readonly completed: number };
}

export interface BtwAnswer {
  readonly entry: BtwEntry;
  /** All of the session. */
  readonly entries: readonly BtwEntry[];
}

function isBtwEntry(value: unknown): value is BtwEntry {
  return (
    isPlainRecord(value) &&
    hasTexts(value, ["id", "sessionID", "question", "answer"]) &&
    hasTimes(value, ["created", "completed"])
  );
}

function readBtwEntries(body: unknown): readonly BtwEntry[] {
  const entries = asPlainRecord(body)?.["entries"];
  if (!Array.isArray(entries) || !entries.every(isBtwEntry)) throw invalidResponse();
  return entries;
}

export async function listBtwEntries(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  signal?: AbortSignal,
): Promise<readonly BtwEntry[]> {
  return readBtwEntries(await sessionCapabilityRequest(transport, sessionID, "/btw", { directory, signal }));
}

export async function askBtwQuestion(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  question: string,
  signal?: AbortSignal,
): Promise<BtwAnswer> {
  const options = { directory, signal, method: "POST", body: { question } } as const;
  const body = await sessionCapabilityRequest(transport, sessionID, "/btw", options);
  const entry = asPlainRecord(body)?.["entry"];
  if (!isBtwEntry(entry)) throw invalidResponse();
  return { entry, entries: readBtwEntries(body) };
}

export async function clearBtwEntries(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  signal?: AbortSignal,
): Promise<readonly BtwEntry[]> {
  const options = { directory, signal, method: "DELETE" } as const;
  return readBtwEntries(await sessionCapabilityRequest(transport, sessionID, "/btw", options));
}

// The session itself

export async function listChildSessions(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  signal?: AbortSignal,
): Promise<readonly SessionInfo[]> {
  const body = await sessionCapabilityRequest(transport, sessionID, "/children", { directory, signal });
  if (!Array.isArray(body) || !body.every(isSessionRecord)) throw invalidResponse();
  return body;
}

export type ForkedSession = SessionInfo & {
  readonly copied?: { readonly messages: number; readonly parts: number };
  readonly source?: {
    readonly sessionID: string;
    readonly boundaryMessageID?: string;
    readonly lastMessageID?: string;
  };
};

function isForkedSession(
  value: unknown,
  directory: string,
  sessionID: string,
  messageID: string | undefined,
): value is ForkedSession {
  if (!isSessionRecord(value) || value.id === "" || value.id === sessionID) return false;
  const { copied, source } = asPlainRecord(value) ?? {};
  const counts = asPlainRecord(copied);
  const origin = asPlainRecord(source);
  const isOptionalID = (id: unknown) => id === undefined || (typeof id === "string" && id !== "");
  const isCopyValid = copied === undefined || (isSafeInteger(counts?.["messages"]) && isSafeInteger(counts?.["parts"]));
  const isSourceValid =
    source === undefined ||
    (origin?.["sessionID"] === sessionID &&
      origin["boundaryMessageID"] === messageID &&
      isOptionalID(origin["lastMessageID"]));
  return isEquivalentPath(value.directory, directory) && isCopyValid && isSourceValid;
}

/** Copies what lies before the message, or all. */
export async function forkSession(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  messageID?: string,
  signal?: AbortSignal,
): Promise<ForkedSession> {
  const body = messageID === undefined ? {} : { body: { messageID } };
  const options = { directory, signal, method: "POST", ...body } as const;
  const fork = await sessionCapabilityRequest(transport, sessionID, "/fork", options);
  if (!isForkedSession(fork, directory, sessionID, messageID)) throw invalidResponse();
  return fork;
}

export async function renameSession(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  title: string,
  signal?: AbortSignal,
): Promise<SessionInfo> {
  const options = { directory, signal, method: "PATCH", body: { title } } as const;
  const session = await sessionCapabilityRequest(transport, sessionID, "", options);
  const isRenamed =
    isSessionRecord(session) &&
    session.id === sessionID &&
    session.title === title &&
    isEquivalentPath(session.directory, directory);
  if (!isRenamed) throw invalidResponse();
  return session.directory === directory ? session : { ...session, directory };
}

/** False: the engine declined. */
export async function summarizeSession(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  { providerID, modelID }: { readonly providerID: string; readonly modelID: string },
  signal?: AbortSignal,
): Promise<boolean> {
  const options = { directory, signal, method: "POST", body: { providerID, modelID, auto: false } } as const;
  const isAccepted = await sessionCapabilityRequest(transport, sessionID, "/summarize", options);
  if (typeof isAccepted !== "boolean") throw invalidResponse();
  return isAccepted;
}

/** Nothing when the session is gone; every other failure rejects. */
export async function fetchSessionIfPresent(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
): Promise<SessionInfo | undefined> {
  let session: unknown;
  try {
    session = await sessionCapabilityRequest(transport, sessionID, "", { directory });
  } catch (error) {
    if (isGone(error)) return undefined;
    throw error;
  }
  const isAsked = (value: unknown): value is SessionInfo => asPlainRecord(value)?.["id"] === sessionID;
  if (!isAsked(session)) throw invalidResponse();
  return session;
}

// Titles of forks

function splitTitleOrdinal(title: string): { readonly base: string; readonly ordinal: number } {
  let base = title.trim() || "New session";
  let ordinal = 0;
  for (;;) {
    const [, rest = "", digits] = /^(.*)\(([1-9]\d*)\)$/s.exec(base) ?? [];
    const number = Number(digits);
    if (rest.trim() === "" || !Number.isSafeInteger(number)) return { base, ordinal };
    ordinal = Math.max(ordinal, number);
    base = rest.trim();
  }
}

/** "Fix login(1)" → "Fix login" and "(1)": a list shows the number also where the name is cut off. */
export function splitForkTitle(title: string): { readonly name: string; readonly number: string | undefined } {
  // More digits belong to the name, as in "getUser(12345678)".
  const [, name = title, number] = /^(.*\S)(\(\d\d?\))$/s.exec(title) ?? [];
  return { name, number };
}

/** "Fix login" → "Fix login(1)", or the next free number among the workspace's titles. */
export function nextNumberedSessionTitle(sourceTitle: string, titles: readonly string[]): string {
  const { base, ordinal } = splitTitleOrdinal(sourceTitle);
  const taken = titles.map(splitTitleOrdinal).filter((each) => each.base === base);
  return `${base}(${Math.max(ordinal, ...taken.map((each) => each.ordinal)) + 1})`;
}
