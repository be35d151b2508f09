import type { Timers } from "@ostrel/protocol/async";

interface QueryEntries {
  readonly [key: string]: unknown;
}

export type EngineFetch = (input: string | URL, init?: RequestInit) => Promise<Response>;

/** Every request to the engine goes through the one transport of its runtime. */
export interface EngineTransport {
  /** Without a slash at its end. */
  readonly baseUrl: string;
  /** Present only when one was given. */
  readonly password?: string;
  /** For time-outs. */
  readonly timers?: Timers;
  /** Adds the login. */
  readonly fetch: EngineFetch;
  /** An address for a WebSocket. It holds the password: never log it. */
  wsUrl(path: string, query?: QueryEntries): string;
  /** An address for places that can't send headers. It holds the password: never log it. */
  authedUrl(path: string, query?: QueryEntries): string;
}

const ENGINE_USER = "orvane";

export function createEngineTransport(baseUrl: string, password?: string, timers?: Timers): EngineTransport {
  const base = baseUrl.replace(/\/+$/, "");
  const authorization = password ? `Basic ${encodeBase64(`${ENGINE_USER}:${password}`)}` : undefined;
  return {
    baseUrl: base,
    ...(password === undefined ? {} : { password }),
    ...(timers && { timers }),
    fetch(input, init) {
      const headers = new Headers(init?.headers);
      if (authorization !== undefined) headers.set("authorization", authorization);
      // Without the cache: it makes requests for the same address wait for each other, and workspaces differ only by a
      // header.
      return fetch(input, { ...init, headers, cache: "no-store" });
    },
    wsUrl: (path, query) => base.replace(/^http/, "ws") + appendQueryString(path, { ...query, password }),
    authedUrl: (path, query) => base + appendQueryString(path, { ...query, password }),
  };
}

/** The same transport with more layers around its requests, the innermost first. */
export function wrapFetch(
  transport: EngineTransport,
  ...layers: readonly ((next: EngineFetch) => EngineFetch)[]
): EngineTransport {
  return { ...transport, fetch: layers.reduce((next, layer) => layer(next), transport.fetch) };
}

/** Adds the entries that are texts, in their order. */
function appendQueryString(path: string, entries: QueryEntries): string {
  const query = Object.entries(entries)
    .filter((entry): entry is [string, string] => typeof entry[1] === "string")
    .map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
    .join("&");
  if (query === "") return path;
  return path + (path.includes("?") ? "&" : "?") + query;
}

function encodeBase64(text: string): string {
  return btoa(String.fromCharCode(...new TextEncoder().encode(text)));
}
