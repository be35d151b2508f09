import { encodeDirectoryHeader } from "@ostrel/protocol/wire";
import { deadlineSignal } from "./timers";

export const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** Where the engine listens, and its password (none for an engine that the host didn't start). */
export interface EngineAddress {
  readonly url: string;
  readonly password?: string | undefined;
}

export interface EngineRequest {
  readonly method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  readonly directory?: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  readonly body?: unknown;
  readonly signal?: AbortSignal;
  readonly timeoutMs: number;
  readonly fetch?: typeof fetch;
}

/** The origin of a plain http address on this machine with an explicit port, or null. */
export function loopbackOrigin(value: unknown): string | null {
  if (typeof value !== "string") return null;
  let url: URL;
  try {
    url = new URL(value);
  } catch {
    return null;
  }
  const plain = url.protocol === "http:" && url.username === "" && url.password === "";
  return plain && LOOPBACK_HOSTS.has(url.hostname) && url.port !== "" ? url.origin : null;
}

/** The engine's Basic authentication; no header without a password. */
export function engineAuthorization(password: string | undefined): Record<string, string> {
  return password ? { authorization: `Basic ${Buffer.from(`orvane:${password}`).toString("base64")}` } : {};
}

/**
 * One request to the engine. It never leaves this machine, not by a redirect either.
 * The reply's body is the caller's: read it with `readLimited` or cancel it.
 */
export async function engineFetch(engine: EngineAddress, path: string, request: EngineRequest): Promise<Response> {
  const origin = loopbackOrigin(engine.url);
  if (origin === null) throw new Error("engine address is not a loopback address");
  const headers: Record<string, string> = { ...request.headers, ...engineAuthorization(engine.password) };
  if (request.directory !== undefined) headers["x-orvane-directory"] = encodeDirectoryHeader(request.directory);
  if (request.body !== undefined) headers["content-type"] = "application/json";
  return (request.fetch ?? fetch)(`${origin}${path}`, {
    method: request.method ?? "GET",
    headers,
    redirect: "error",
    signal: deadlineSignal(request.timeoutMs, request.signal),
    ...(request.body === undefined ? {} : { body: JSON.stringify(request.body) }),
  });
}

/** A body of at most `maxBytes`. A longer one is cut off and throws. */
export async function readLimited(response: Response, maxBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  if (response.body === null) return Buffer.alloc(0);
  const reader = response.body.getReader();
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return Buffer.concat(chunks);
    length += value.byteLength;
    if (length > maxBytes) {
      await reader.cancel().catch(() => {}); // the connection may be gone already
      throw new Error("response too large");
    }
    chunks.push(value);
  }
}

/** The rule for every link that the system's browser gets. */
export function isAllowedExternalURL(value: unknown): value is string {
  if (typeof value !== "string" || value === "") return false;
  try {
    const { protocol } = new URL(value);
    return protocol === "http:" || protocol === "https:";
  } catch {
    return false;
  }
}
