import type { BoundedHistoryPage, HistoryPage, MessageEntry } from "@ostrel/protocol/engine";
import { ApiResponseError, callEngine, EngineError, ResponseTooLargeError } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import { isValidMessagesPage } from "../wire/historyReads";
import type { EngineTransport } from "../wire/transport";
import { legacyPageHasMore } from "./historyWindows";

export type HistoryStrategy = "cursor" | "legacy";

export type LoadedHistoryPage = (HistoryPage | BoundedHistoryPage) & { readonly strategy: HistoryStrategy };

export interface HistoryPageRequest {
  readonly limit: number;
  readonly cursor?: string | undefined;
  /** Undefined tries pages first, then the plain list. */
  readonly strategy?: HistoryStrategy | undefined;
  readonly onStrategy?: (strategy: HistoryStrategy) => void;
  /** False asks for a plain page, since the pages before it were plain, too. */
  readonly bounded?: boolean | undefined;
}

const ROUTE_MISSING: ReadonlySet<number> = new Set([404, 405, 501]);

/** One page of a conversation, or the newest messages from an engine that has no pages. */
export async function loadSessionHistoryPage(
  client: EngineClient,
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  request: HistoryPageRequest,
  signal?: AbortSignal,
): Promise<LoadedHistoryPage> {
  const { limit, cursor, strategy, onStrategy, bounded } = request;
  if (strategy !== "legacy") {
    onStrategy?.("cursor");
    try {
      if (bounded !== false) {
        const page = await client.getHistoryPage(directory, sessionID, { limit, cursor }, signal);
        return { ...page, strategy: "cursor" };
      }
      const page = await client.getMessagesPage(directory, sessionID, { limit, cursor }, signal);
      if (!isValidMessagesPage(page)) throw new Error("Session messages page response was invalid");
      return { ...page, strategy: "cursor" };
    } catch (error) {
      if (error instanceof EngineError && error.cause instanceof ResponseTooLargeError && limit > 1) {
        const smaller = { ...request, limit: Math.ceil(limit / 4) };
        return loadSessionHistoryPage(client, transport, directory, sessionID, smaller, signal);
      }
      const isRouteMissing = error instanceof ApiResponseError && ROUTE_MISSING.has(error.status);
      if (!isRouteMissing || strategy === "cursor") throw error;
      // A 404 may also mean that the session is gone: then this request fails.
      if (error.status === 404) await client.getSession(directory, sessionID);
      signal?.throwIfAborted();
    }
  }
  onStrategy?.("legacy");
  const messages = await fetchLegacySessionMessages(transport, directory, sessionID, limit, signal);
  return { messages, hasMore: legacyPageHasMore(messages.length, limit), nextCursor: null, strategy: "legacy" };
}

async function fetchLegacySessionMessages(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  limit: number,
  signal?: AbortSignal,
): Promise<MessageEntry[]> {
  const route = `/session/${encodeURIComponent(sessionID)}/message?limit=${limit}`;
  const messages = await callEngine(transport, route, { directory, signal });
  if (Array.isArray(messages)) return messages;
  throw new EngineError("unreadable", "Session messages response was not an array");
}
