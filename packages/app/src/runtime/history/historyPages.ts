import type { BoundedHistoryPage, HistoryPage, MessageEntry } from "@ostrel/protocol/engine";
import { ApiResponseError, engineRequest, readEngineJsonStrict } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import { isValidMessagesPage } from "../wire/historyReads";
import type { EngineTransport } from "../wire/transport";
import { legacyPageHasMore } from "./historyWindows";

export type HistoryStrategy = "cursor" | "legacy";

export type LoadedHistoryPage = (HistoryPage | BoundedHistoryPage) & { readonly strategy: HistoryStrategy };

export interface HistoryPageRequest {
  readonly limit: number;
  readonly cursor?: string | undefined;
  /** Undefined finds out what the engine can. */
  readonly strategy?: HistoryStrategy | undefined;
  readonly onStrategy?: (strategy: HistoryStrategy) => void;
  /** False asks for the plain page, as the pages before it were. */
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
      const isRouteMissing = error instanceof ApiResponseError && ROUTE_MISSING.has(error.status);
      if (!isRouteMissing || strategy === "cursor") throw error;
      if (error.status === 404 && !(await hasSession(client, directory, sessionID))) throw error;
      signal?.throwIfAborted();
    }
  }
  onStrategy?.("legacy");
  const messages = await fetchLegacySessionMessages(transport, directory, sessionID, limit, signal);
  return { messages, hasMore: legacyPageHasMore(messages.length, limit), nextCursor: null, strategy: "legacy" };
}

async function hasSession(client: EngineClient, directory: string, sessionID: string): Promise<boolean> {
  try {
    await client.getSession(directory, sessionID);
    return true;
  } catch {
    return false;
  }
}

async function fetchLegacySessionMessages(
  transport: EngineTransport,
  directory: string,
  sessionID: string,
  limit: number,
  signal?: AbortSignal,
): Promise<MessageEntry[]> {
  try {
    const route = `/session/${encodeURIComponent(sessionID)}/message?limit=${limit}`;
    const messages = await readEngineJsonStrict<unknown>(await engineRequest(transport, route, { directory, signal }));
    if (Array.isArray(messages)) return messages;
  } catch (error) {
    signal?.throwIfAborted();
    throw error;
  }
  throw new Error("Session messages response was not an array");
}
