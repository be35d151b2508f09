import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { isAbsolute } from "node:path";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { decodeDirectoryHeader } from "@ostrel/protocol/wire";

const MAX_BODY_BYTES = 200 * 1024 * 1024;
const MAX_ERROR_CHARACTERS = 400;
const METHODS = "GET, POST, PUT, PATCH, DELETE";
const REQUEST_HEADERS = "authorization, content-type, x-orvane-directory, x-orvane-request-id";
const EXPOSED_HEADERS = [
  "x-orvane-request-id",
  "x-orvane-error-code",
  "retry-after",
  "x-orvane-memory-beta-control",
  "x-orvane-memory-beta-default",
].join(", ");

/** A failure that the caller is told about. `body` replaces the plain {message}. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly body?: object,
  ) {
    super(message);
  }
}

export interface Call {
  /** The named pieces of the route's path, decoded. */
  params: Record<string, string>;
  query: URLSearchParams;
  body: PlainRecord;
  /** The workspace exactly as the client spells it; a call without one fails when this is read. */
  readonly directory: string;
  request: IncomingMessage;
  response: ServerResponse;
}

/** What it returns is sent as JSON; `undefined` is an empty 204; `STREAMED` means that it answers by itself. */
type Handler = (call: Call) => unknown;
export type Routes = Record<string, Handler>;
export const STREAMED = Symbol("answered by the handler");

interface Route {
  method: string;
  segments: string[];
  handler: Handler;
}

export interface Router {
  add(routes: Routes): void;
  find(method: string, path: string): { handler: Handler; params: Record<string, string> } | undefined;
}

/** Routes look like "GET /session/:id". A fixed piece wins over a named one, whatever the order of adding. */
export function createRouter(): Router {
  const routes: Route[] = [];
  const namedAt = (route: Route) => route.segments.map((segment) => (segment.startsWith(":") ? "1" : "0")).join("");
  return {
    add(added) {
      for (const [name, handler] of Object.entries(added)) {
        const [method = "", path = ""] = name.split(" ");
        routes.push({ method, segments: path.split("/"), handler });
      }
      routes.sort((a, b) => (namedAt(a) < namedAt(b) ? -1 : 1));
    },
    find(method, path) {
      const pieces = path.split("/");
      for (const route of routes) {
        if (route.method !== method || route.segments.length !== pieces.length) continue;
        const params: Record<string, string> = {};
        const fits = route.segments.every((segment, index) => {
          const piece = pieces[index] ?? "";
          if (!segment.startsWith(":")) return segment === piece;
          params[segment.slice(1)] = decodeSegment(piece);
          return piece !== "";
        });
        if (fits) return { handler: route.handler, params };
      }
      return undefined;
    },
  };
}

function decodeSegment(piece: string): string {
  try {
    return decodeURIComponent(piece);
  } catch {
    throw new HttpError(400, "The address is not properly encoded");
  }
}

function isLoopbackHost(host: string): boolean {
  const name = host.replace(/:\d+$/, "").toLowerCase();
  return name === "localhost" || name.endsWith(".localhost") || name === "[::1]" || /^127(\.\d{1,3}){3}$/.test(name);
}

function isLocalOrigin(origin: string): boolean {
  if (origin === "file://") return true;
  const host = /^https?:\/\/([^/]+)$/.exec(origin)?.[1];
  return host !== undefined && isLoopbackHost(host);
}

function sameText(given: string, wanted: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(given), digest(wanted));
}

export interface Guard {
  /** Why the request is refused, or nothing. `open` routes need no login, but still a local caller. */
  refusal(request: IncomingMessage, url: URL, kind: "request" | "socket" | "open"): HttpError | undefined;
}

/** Without a password any web page could run commands here, so then only local pages and programs are served. */
export function createGuard(password: string | undefined): Guard {
  const login = `Basic ${Buffer.from(`orvane:${password ?? ""}`).toString("base64")}`;
  return {
    refusal({ headers }, url, kind) {
      if (!password) {
        if (!isLoopbackHost(headers.host ?? "")) return new HttpError(403, "Only local addresses are served");
        const { origin } = headers;
        if (origin !== undefined && !isLocalOrigin(origin)) return new HttpError(403, "This origin is not served");
        return undefined;
      }
      if (kind === "open" || sameText(headers.authorization ?? "", login)) return undefined;
      // Pages can't set headers for a WebSocket.
      if (kind === "socket" && sameText(url.searchParams.get("password") ?? "", password)) return undefined;
      return new HttpError(401, "Login required");
    },
  };
}

export function setCommonHeaders(request: IncomingMessage, response: ServerResponse): void {
  response.setHeader("access-control-allow-origin", "*");
  response.setHeader("access-control-expose-headers", EXPOSED_HEADERS);
  response.setHeader("cache-control", "no-store");
  const requestID = request.headers["x-orvane-request-id"];
  if (typeof requestID === "string" && /^[\w.:-]{1,128}$/.test(requestID)) {
    response.setHeader("x-orvane-request-id", requestID);
  }
}

export function answerPreflight(response: ServerResponse): void {
  response.setHeader("access-control-allow-methods", METHODS);
  response.setHeader("access-control-allow-headers", REQUEST_HEADERS);
  response.setHeader("access-control-max-age", "600");
  response.writeHead(204).end();
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  if (response.headersSent || response.destroyed) return;
  if (value === undefined) {
    response.writeHead(status === 200 ? 204 : status).end();
    return;
  }
  const body = Buffer.from(JSON.stringify(value));
  response.writeHead(status, { "content-type": "application/json", "content-length": body.length }).end(body);
}

/** Clients read no more than the first characters of a failure, and then need whole JSON. */
export function sendFailure(response: ServerResponse, error: unknown): void {
  if (!(error instanceof HttpError)) console.error(error);
  const message = error instanceof Error ? error.message : String(error);
  let body: object = { message };
  for (let length = MAX_ERROR_CHARACTERS; JSON.stringify(body).length > MAX_ERROR_CHARACTERS; length -= 20) {
    body = { message: message.slice(0, length) };
  }
  sendJson(
    response,
    error instanceof HttpError ? error.status : 500,
    (error instanceof HttpError && error.body) || body,
  );
}

async function readBody(request: IncomingMessage): Promise<PlainRecord> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new HttpError(413, "The request is too large");
    chunks.push(chunk);
  }
  if (size === 0) return {};
  let value: unknown;
  try {
    value = JSON.parse(Buffer.concat(chunks).toString("utf8"));
  } catch {
    throw new HttpError(400, "The request body is not JSON");
  }
  // A list travels as one member, so that handlers always read a record.
  const record = Array.isArray(value) ? { items: value } : asPlainRecord(value);
  if (!record) throw new HttpError(400, "The request body must be an object");
  return record;
}

export async function readCall(
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  params: Record<string, string>,
): Promise<Call> {
  const header = request.headers["x-orvane-directory"];
  const directory =
    typeof header === "string" && header !== ""
      ? decodeDirectoryHeader(header)
      : (url.searchParams.get("directory") ?? "");
  return {
    params,
    query: url.searchParams,
    body: await readBody(request),
    get directory() {
      if (!isAbsolute(directory) || directory.includes("\0")) {
        throw new HttpError(400, "x-orvane-directory must name the workspace folder");
      }
      return directory;
    },
    request,
    response,
  };
}

/** A whole number of a query, held between its limits. */
export function queryNumber(call: Call, name: string, fallback: number, min: number, max: number): number {
  const value = Number.parseInt(call.query.get(name) ?? "", 10);
  return Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : fallback;
}

/** A text of the body that the route can't do without. */
export function requiredText(body: PlainRecord, name: string): string {
  const value = body[name];
  if (typeof value !== "string" || value === "") throw new HttpError(400, `${name} must be a text`);
  return value;
}

export function parseAddress(address = "/"): URL {
  try {
    return new URL(`http://localhost${address}`);
  } catch {
    throw new HttpError(400, "The address can't be read");
  }
}
