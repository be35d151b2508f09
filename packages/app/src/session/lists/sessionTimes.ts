import { LimitedMap } from "@ostrel/protocol/collections";
import type { EngineEvent, MessageInfo, MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { sortedArray } from "../../runtime/store/sortedArray";
import { isCompactionSummaryMessage, partsOf, saysSomething } from "../../thread/models/records";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { storedSessionKey } from "../../util/ids";
import { compareText } from "../../util/text";
import {
  createRecentSessionUsageWriter,
  type RecentSessionUsageWriter,
  type RequestTime,
  type ResponseTime,
} from "./recentUsage";

/**
 * When the user last asked something in a session, and when the last answer came that the user could have seen. The
 * store knows it only of sessions whose messages it holds, so what was seen is also written down.
 */
export interface SessionTimes {
  userTime(sessionID: string): number | undefined;
  responseTime(sessionID: string): number | undefined;
  /** Whether anything is known of the session's requests. */
  hasUserEvidence(sessionID: string): boolean;
  /** The engine has taken a prompt whose message isn't here yet. */
  recordAccepted(sessionID: string, messageID: string, sentAt: number): void;
  reconcile(instance: EngineInstance, event: EngineEvent | undefined, writer: RecentSessionUsageWriter): void;
}

const MAX_OBSERVED = 1000;
const MAX_STORED = 32;

interface TimeBook {
  requests: Map<string, number>;
  responses: Map<string, ResponseTime>;
  readonly removed: Set<string>;
  /** While the session is taken back to a message, later ones don't count. */
  limit?: { readonly id: string; readonly at: number | undefined } | undefined;
  userTime?: number | undefined;
  responseTime?: number | undefined;
}

interface Subject {
  readonly type: string | undefined;
  readonly messageID: string | undefined;
  readonly sessionID: string | undefined;
  readonly part: MessagePart | undefined;
}

export function createSessionTimes(directory: string): SessionTimes {
  const books = new Map<string, TimeBook>();
  /** Messages that this window saw coming: from message id to creation time, and answers by session and id. */
  const observedUsers = new LimitedMap<string, number>(MAX_OBSERVED);
  const observedResponses = new LimitedMap<string, true>(MAX_OBSERVED);

  function openBook(sessionID: string, writer: RecentSessionUsageWriter): TimeBook {
    const known = books.get(sessionID);
    if (known) return known;
    const stored = writer.get(storedSessionKey(directory, sessionID));
    const book: TimeBook = {
      requests: new Map(stored?.requests),
      responses: new Map(stored?.responses?.map((response) => [response[0], response])),
      removed: new Set(),
    };
    books.set(sessionID, book);
    return book;
  }

  function publishRequests(sessionID: string, book: TimeBook, writer: RecentSessionUsageWriter): void {
    const requests: RequestTime[] = [...book.requests]
      .filter(([id, created]) => counts(book, id, created))
      .sort((a, b) => b[1] - a[1])
      .slice(0, MAX_STORED);
    book.userTime = requests[0]?.[1];
    writer.update(directory, sessionID, { requests });
  }

  function publishResponses(sessionID: string, book: TimeBook, writer: RecentSessionUsageWriter, hadAny: boolean) {
    const newest = [...book.responses.values()].sort((a, b) => b[2] - a[2] || compareText(a[0], b[0]));
    const counted = newest.filter(([id, created]) => counts(book, id, created)).slice(0, MAX_STORED);
    book.responseTime = counted[0]?.[2];
    if (counted.length === 0 && !hadAny) return;
    const isLimitUnknown = book.limit !== undefined && book.limit.at === undefined;
    writer.update(directory, sessionID, { responses: isLimitUnknown ? newest.slice(0, MAX_STORED) : counted });
  }

  function readSubject(event: EngineEvent | undefined): Subject {
    const { type, properties = {} } = event?.payload ?? {};
    const info = asPlainRecord(properties["info"]);
    const part = asPlainRecord(properties["part"]);
    const messageID = text(
      properties["messageID"] ?? part?.["messageID"] ?? (type === "message.updated" ? info?.["id"] : undefined),
    );
    const named =
      properties["sessionID"] ??
      info?.["sessionID"] ??
      part?.["sessionID"] ??
      (type === "session.updated" ? info?.["id"] : undefined);
    const owner = () =>
      [...books].find(([, { requests }]) => requests.has(messageID ?? "")) ??
      [...books].find(([, { responses }]) => responses.has(messageID ?? ""));
    return {
      type,
      messageID,
      sessionID: text(named) ?? (messageID === undefined ? undefined : owner()?.[0]),
      part: isPart(part) ? part : undefined,
    };
  }

  function observe({ type, sessionID, messageID }: Subject, event: EngineEvent | undefined): void {
    const info = asPlainRecord(event?.payload.properties?.["info"]);
    if (type !== "message.updated" || messageID === undefined || !info) return;
    const created = asPlainRecord(info["time"])?.["created"];
    if (info["role"] === "assistant") observedResponses.set(responseKey(sessionID, messageID), true);
    else if (typeof created === "number" && Number.isFinite(created)) observedUsers.set(messageID, created);
  }

  function readRequests(
    instance: EngineInstance,
    messages: readonly MessageInfo[],
    book: TimeBook,
    subject: Subject,
  ): void {
    const { type, messageID = "", part } = subject;
    const observedAt = observedUsers.get(messageID);
    if (type === "message.part.updated" && observedAt !== undefined && part && saysSomething(part)) {
      book.requests.set(messageID, observedAt);
    }
    if (type === "message.removed") {
      book.requests.delete(messageID);
      book.removed.add(messageID);
      observedUsers.delete(messageID);
    }
    const lostPart = type === "message.part.removed" ? messageID : undefined;
    for (const { id, role, time } of messages) {
      if (role !== "user" || book.removed.has(id) || (!instance.parts[id] && id !== lostPart)) continue;
      if (Number.isFinite(time.created) && partsOf(instance.parts, id).some(saysSomething)) {
        book.requests.set(id, time.created);
      } else book.requests.delete(id);
    }
    if (lostPart !== undefined && !messages.some(({ id }) => id === lostPart)) book.requests.delete(lostPart);
  }

  function readResponses(
    instance: EngineInstance,
    messages: readonly MessageInfo[],
    book: TimeBook,
    subject: Subject,
    isListed: boolean,
  ): void {
    const { type, sessionID, messageID = "" } = subject;
    if (type === "message.removed") {
      book.responses.delete(messageID);
      observedResponses.delete(responseKey(sessionID, messageID));
    }
    const lostPart = type === "message.part.removed" ? messageID : undefined;
    for (const message of isListed ? messages : []) {
      const { id, role, time } = message;
      if (role !== "assistant" || book.removed.has(id)) continue;
      if (!isFinishedAnswer(message)) {
        book.responses.delete(id);
        continue;
      }
      if (!instance.parts[id] && id !== lostPart) continue;
      const isKnown = book.responses.has(id) || observedResponses.has(responseKey(message.sessionID, id));
      // An answer counts only if a window has seen it end.
      if (!isKnown) continue;
      if (partsOf(instance.parts, id).some(saysSomething))
        book.responses.set(id, [id, time.created, time.completed ?? 0]);
      else book.responses.delete(id);
    }
    if (lostPart !== undefined && !messages.some(({ id }) => id === lostPart)) book.responses.delete(lostPart);
  }

  function readLimit(messages: readonly MessageInfo[] | undefined, record: SessionInfo | undefined, book: TimeBook) {
    const id = getRevertMessageID(record);
    const found = id && messages?.find((message) => message.id === id)?.time.created;
    book.limit = id ? { id, at: found || (book.limit?.id === id ? book.limit.at : undefined) } : undefined;
  }

  return {
    userTime: (sessionID) => books.get(sessionID)?.userTime,
    responseTime: (sessionID) => books.get(sessionID)?.responseTime,
    hasUserEvidence: (sessionID) => books.has(sessionID),
    recordAccepted(sessionID, messageID, sentAt) {
      const writer = createRecentSessionUsageWriter();
      const book = openBook(sessionID, writer);
      if (book.removed.has(messageID)) return;
      if (!book.requests.has(messageID)) book.requests.set(messageID, sentAt);
      publishRequests(sessionID, book, writer);
      writer.flush();
    },
    reconcile(instance, event, writer) {
      const subject = readSubject(event);
      observe(subject, event);
      const isDeletion = subject.type === "session.deleted";
      const isUntouched = (sessionID: string, record: SessionInfo) => {
        const book = books.get(sessionID);
        const isEmpty = book && book.requests.size + book.responses.size === 0 && !book.limit;
        return isEmpty && !record.revert && !instance.messages[sessionID]?.length;
      };
      const update = (sessionID: string, record: SessionInfo | undefined) => {
        const all = instance.messages[sessionID] ?? [];
        const { messageID = "" } = subject;
        // An event is about one message at most; without one, all may have changed.
        const isOne = event !== undefined && books.has(sessionID);
        const messages = isOne ? all.slice(all.findLastIndex(({ id }) => id === messageID)).slice(0, 1) : all;
        const book = openBook(sessionID, writer);
        const hadResponses = book.responses.size > 0;
        const known = () => JSON.stringify([book.requests.get(messageID), book.responses.get(messageID), book.limit]);
        const before = known();
        readLimit(all, record, book);
        readRequests(instance, messages, book, subject);
        readResponses(instance, messages, book, subject, record?.directory === directory);
        if (isOne && known() === before) return;
        publishRequests(sessionID, book, writer);
        publishResponses(sessionID, book, writer, hadResponses);
      };
      if (!event) {
        for (const record of instance.sessions) if (!isUntouched(record.id, record)) update(record.id, record);
      } else if (subject.sessionID !== undefined && !isDeletion) {
        const { found, index } = sortedArray.search(instance.sessions, subject.sessionID, ({ id }) => id);
        update(subject.sessionID, found ? instance.sessions[index] : undefined);
      }
      if (isDeletion) {
        const info = asPlainRecord(event?.payload.properties?.["info"]);
        const sessionID = text(info?.["id"]) ?? subject.sessionID;
        if (sessionID === undefined) return;
        books.delete(sessionID);
        writer.update(directory, sessionID, null);
      } else if (!event) {
        const listed = new Set(instance.sessions.map(({ id }) => id));
        for (const sessionID of books.keys()) if (!listed.has(sessionID)) books.delete(sessionID);
      }
    },
  };
}

const responseKey = (sessionID: string | undefined, messageID: string) => `${sessionID}\0${messageID}`;

const text = (value: unknown) => (typeof value === "string" ? value : undefined);

function isPart(value: object | undefined): value is MessagePart {
  return value !== undefined && "type" in value;
}

function isFinishedAnswer(message: MessageInfo): boolean {
  const { created, completed = Number.NaN } = message.time;
  return (
    message.finish === "stop" &&
    !message.error &&
    !isCompactionSummaryMessage(message) &&
    created > 0 &&
    completed >= created
  );
}

function counts({ limit }: TimeBook, messageID: string, created: number): boolean {
  if (!limit) return true;
  if (limit.at === undefined) return false;
  return created < limit.at || (created === limit.at && compareText(messageID, limit.id) <= 0);
}
