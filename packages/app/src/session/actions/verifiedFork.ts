import type { FilePart, MessageEntry, MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { canonicalJson } from "../../runtime/revision/canonicalJson";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { isEquivalentPath, parseWindowsAbsolutePath } from "../../util/paths";
import { compareText } from "../../util/text";
import { chooseForkTarget, type ForkTarget, forkError, orderHistoryForFork } from "./fork";
import { loadFullSessionHistory } from "./forkHistory";

/**
 * Proves that a fork has copied what it should: before it, the expected copy is written down as a text in which places
 * stand for ids; after it, the new session must give the same text. Nothing calls it yet: the window forks by
 * `shell/navigation/quickFork.ts`.
 */

export interface ForkPreflight {
  readonly session: SessionInfo;
  readonly target: ForkTarget;
  readonly expected: string;
}

export async function preflightForkFromEngine(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID?: string,
): Promise<ForkPreflight> {
  const { api } = runtime;
  const isAsked = (session: SessionInfo | undefined): session is SessionInfo =>
    session?.id === sessionID && isEquivalentPath(session.directory, directory);
  const session = await api.getSession(directory, sessionID);
  if (!isAsked(session)) throw forkError("fork.historyUnavailable");
  const history = await loadFullSessionHistory(runtime, directory, sessionID);
  const [after, statuses] = await Promise.all([api.getSession(directory, sessionID), api.sessionStatuses(directory)]);
  const revertID = getRevertMessageID(session);
  if (!isAsked(after) || getRevertMessageID(after) !== revertID) throw forkError("fork.historyChanged");

  const status = statuses[sessionID]?.type;
  const isRunning = status === "busy" || status === "retry";
  const target = chooseForkTarget(history, messageID, revertID, !isRunning);
  if (!target) throw forkError("fork.noCompleteTurn");
  if (target.kind === "full" && isRunning) throw forkError("fork.noBoundary");

  const ordered = orderHistoryForFork(history.map(({ info }) => info));
  const cutAt = target.kind === "full" ? ordered.length : ordered.findIndex(({ id }) => id === target.messageID);
  const copiedIDs = new Set(ordered.slice(0, cutAt).map(({ id }) => id));
  const copied = history.filter(({ info }) => copiedIDs.has(info.id));
  const isAnsweredLater = ordered.slice(cutAt).some(({ parentID }) => copiedIDs.has(parentID ?? ""));
  if (isAnsweredLater) throw forkError("fork.noBoundary");
  if (hasUnresolvedToolParts(copied)) throw forkError("fork.historyUnresolvedTools");
  const isOpen = ({ info }: MessageEntry) =>
    info.role === "assistant" && info.time.completed === undefined && !info.error;
  if (isRunning && copied.some(isOpen)) throw forkError("fork.noBoundary");
  return { session, target, expected: canonicalForkCopy(copied) };
}

function hasUnresolvedToolParts(entries: readonly MessageEntry[]): boolean {
  const isUnresolved = (part: MessagePart) =>
    part.type === "tool" && part.state.status !== "completed" && part.state.status !== "error";
  return entries.some(({ parts }) => parts.some(isUnresolved));
}

/** Rejects with a text that names the new session when its copy isn't what was expected. */
export async function verifyForkCopy(
  runtime: EngineRuntime,
  directory: string,
  { createdSessionID, expected }: { readonly createdSessionID?: string; readonly expected?: string },
): Promise<void> {
  if (!createdSessionID || !expected) throw forkError("fork.uncertain");
  const mismatch = () => forkError("fork.copyMismatch", { id: createdSessionID });
  const copy = await loadFullSessionHistory(runtime, directory, createdSessionID).catch(() => {
    throw mismatch();
  });
  const isRight = copy.length > 0 && !hasUnresolvedToolParts(copy) && canonicalForkCopy(copy) === expected;
  if (!isRight) throw mismatch();
}

// The copy as a text

const ID_KEYS: ReadonlySet<string> = new Set([
  "id",
  "sessionID",
  "messageID",
  "parentID",
  "partID",
  "summary",
  "boundary",
  "members",
]);

export function canonicalForkCopy(entries: readonly MessageEntry[]): string {
  const byID = new Map(entries.map((entry) => [entry.info.id, entry]));
  const ordered = orderHistoryForFork(entries.map(({ info }) => info)).flatMap(({ id }) => byID.get(id) ?? []);
  const places = new Map<string, string>();
  const copies = ordered.map(({ info, parts }, index) => {
    const sorted = [...parts].sort((a, b) => compareText(a.id, b.id));
    places.set(info.id, `message:${index}`).set(info.sessionID, "session");
    for (const [at, { id }] of sorted.entries()) places.set(id, `part:${index}:${at}`);
    return { info, parts: sorted };
  });
  const placeOf = (id: string | undefined) => (id === undefined ? undefined : (places.get(id) ?? id));

  /** Replaces ids at any depth, wherever a key says that there is one. */
  const replaceIDs = (value: unknown, key = ""): unknown => {
    if (typeof value === "string") return ID_KEYS.has(key) ? placeOf(value) : value;
    if (Array.isArray(value)) return value.map((each) => replaceIDs(each, key));
    if (!isPlainRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, replaceIDs(each, name)]));
  };

  return canonicalJson(
    copies.map(({ info, parts }) => ({
      info: {
        ...info,
        id: placeOf(info.id),
        sessionID: placeOf(info.sessionID),
        parentID: placeOf(info.parentID),
        contextBase: replaceIDs(Reflect.get(info, "contextBase")),
      },
      parts: parts.map((part) => ({
        ...part,
        id: placeOf(part.id),
        sessionID: placeOf(part.sessionID),
        messageID: placeOf(part.messageID),
        ...(part.type === "file" &&
          part.source?.type === "file" && { source: { ...part.source, path: managedAttachmentLocation(part) } }),
      })),
    })),
  );
}

// Files that the engine keeps for a part: a fork has copies of its own

const OFFICE = "application/vnd.openxmlformats-officedocument";
const ATTACHMENT_EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ["image/jpeg", ".jpg"],
  ["image/png", ".png"],
  ["image/bmp", ".bmp"],
  ["image/tiff", ".tiff"],
  ["image/avif", ".avif"],
  ["image/heic", ".heic"],
  ["image/gif", ".gif"],
  ["image/webp", ".webp"],
  ["image/svg+xml", ".svg"],
  ["application/pdf", ".pdf"],
  ["application/msword", ".doc"],
  [`${OFFICE}.wordprocessingml.document`, ".docx"],
  ["application/vnd.ms-excel", ".xls"],
  [`${OFFICE}.spreadsheetml.sheet`, ".xlsx"],
  ["application/vnd.ms-powerpoint", ".ppt"],
  [`${OFFICE}.presentationml.presentation`, ".pptx"],
]);

export interface ManagedAttachmentLocation {
  readonly managedAttachmentRoot: readonly string[];
  readonly platform: "windows" | "posix";
  readonly extension: string;
}

/** Where the engine keeps the part's file, without the ids in the path; any other path as it is. */
export function managedAttachmentLocation(part: FilePart): ManagedAttachmentLocation | string | undefined {
  const path = part.source?.path;
  const extension = ATTACHMENT_EXTENSIONS.get(part.mime.toLowerCase());
  if (!path || !extension || path.includes("\0") || /[\\/]$/.test(path)) return path;
  const windows = parseWindowsAbsolutePath(path);
  if (!windows && (!path.startsWith("/") || path.includes("\\"))) return path;
  const segments = windows ? [windows.root, ...windows.segments] : path.split("/");
  if (segments.slice(1).some((segment) => segment === "" || segment === "." || segment === "..")) return path;
  const expected = [
    "attachment",
    `session-${encodeID(part.sessionID)}`,
    `message-${encodeID(part.messageID)}`,
    `part-${encodeID(part.id)}${extension}`,
  ];
  const isManaged = segments.length > 4 && segments.slice(-4).every((segment, index) => segment === expected[index]);
  if (!isManaged) return path;
  return { managedAttachmentRoot: segments.slice(0, -4), platform: windows ? "windows" : "posix", extension };
}

function encodeID(id: string): string {
  const base64 = btoa(String.fromCharCode(...new TextEncoder().encode(id)));
  return base64.replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}
