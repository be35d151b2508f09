import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { serialChain } from "@ostrel/protocol/async";
import { asPlainRecord, isPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { createLoopbackServer, refuse } from "../files/loopback-server";
import { BROWSER_TOOLS } from "./browser-tools";

/** The engine puts this before each tool's name. */
const SERVER_NAME = "ostrel_browser";
export const BROWSER_MCP_PRIMARY_TARGET = 1;
/** The newest first: a client that asks for another one is offered that. */
const PROTOCOL_VERSIONS = ["2025-06-18", "2025-03-26", "2024-11-05"];
const MAX_REQUEST_BYTES = 1_048_576;
const ROUTE = "/mcp";

/** How the engine reaches the server; told to one engine and kept nowhere. */
export interface BrowserMcpServerRegistration {
  readonly name: string;
  readonly url: string;
  readonly token: string;
}

export interface BrowserToolRequest {
  readonly tool: string;
  readonly input: PlainRecord;
  /** Aborts when the agent was stopped: nothing more may be clicked or typed then. */
  readonly signal: AbortSignal;
}

/** The conversation and the tool call that a request comes from. */
export interface BrowserRequestSource {
  readonly sessionID: unknown;
  readonly messageID: unknown;
  readonly callID: unknown;
}

export interface BrowserMcpServer {
  start(): Promise<void>;
  configForWindow(target: number): BrowserMcpServerRegistration;
  stop(): Promise<void>;
}

/** Serves the browser's tools to the engine, one call at a time, without any session of its own. */
export function createBrowserMcpServer(parts: {
  readonly version: string;
  readonly execute: (target: number, request: BrowserToolRequest, source: BrowserRequestSource) => Promise<unknown>;
  readonly logger: (error: unknown, operation: string) => void;
}): BrowserMcpServer {
  const token = randomBytes(32).toString("base64url");
  let origin: string | null = null;
  const server = createLoopbackServer(answer);
  /** The running calls, each with the id of its JSON-RPC request. */
  const callers = new Map<AbortController, unknown>();
  // An agent may send several calls at once. They share one tab, which the first of them may have to open.
  const inTurn = serialChain();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isAuthorized(request.headers.authorization, token)) return refuse(response, 401);
    if (request.url !== ROUTE) return refuse(response, 404);
    if (request.method !== "POST") return refuse(response, 405);
    const message = await readMessage(request);
    if (!message) return refuse(response, 400);
    const { id, method } = message;
    const params = asPlainRecord(message["params"]) ?? {};
    if (id === undefined) {
      if (method === "notifications/cancelled") {
        for (const [caller, known] of callers) if (known === params["requestId"]) caller.abort();
      }
      response.writeHead(202).end(); // a notice wants no answer
      return;
    }
    const caller = new AbortController();
    callers.set(caller, id);
    response.once("close", () => {
      callers.delete(caller);
      caller.abort();
    });
    const reply = await respond(stringOrEmpty(method), params, caller.signal);
    response.writeHead(200, { "content-type": "application/json", "cache-control": "no-store" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, ...reply }));
  }

  async function respond(method: string, params: PlainRecord, signal: AbortSignal): Promise<PlainRecord> {
    switch (method) {
      case "initialize":
        return {
          result: {
            protocolVersion:
              PROTOCOL_VERSIONS.find((known) => known === params["protocolVersion"]) ?? PROTOCOL_VERSIONS[0],
            capabilities: { tools: {} },
            serverInfo: { name: SERVER_NAME, version: parts.version },
          },
        };
      case "ping":
        return { result: {} };
      case "tools/list":
        return { result: { tools: BROWSER_TOOLS } };
      case "tools/call":
        return { result: await inTurn(() => callTool(params, signal)) };
      default:
        return { error: { code: -32601, message: `Unknown method: ${method.slice(0, 100)}` } };
    }
  }

  async function callTool(params: PlainRecord, signal: AbortSignal): Promise<unknown> {
    const { sessionID, messageID, callID } = asPlainRecord(params["_meta"]) ?? {};
    const request = {
      tool: stringOrEmpty(params["name"]).replace(`${SERVER_NAME}_`, ""),
      input: asPlainRecord(params["arguments"]) ?? {},
      signal,
    };
    try {
      signal.throwIfAborted();
      return await parts.execute(BROWSER_MCP_PRIMARY_TARGET, request, { sessionID, messageID, callID });
    } catch (error) {
      parts.logger(error, `browser ${request.tool}`);
      const text = error instanceof Error ? error.message : String(error);
      return { content: [{ type: "text", text }], isError: true };
    }
  }

  return {
    async start() {
      origin = await server.start();
    },
    configForWindow(target) {
      if (target !== BROWSER_MCP_PRIMARY_TARGET) throw new Error("invalid Ostrel browser MCP target");
      if (origin === null) throw new Error("browser MCP server is not running");
      return { name: SERVER_NAME, url: `${origin}${ROUTE}`, token };
    },
    async stop() {
      origin = null;
      await server.stop();
    },
  };
}

function isAuthorized(header: string | undefined, token: string): boolean {
  const given = Buffer.from(header ?? "");
  const wanted = Buffer.from(`Bearer ${token}`);
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

async function readMessage(request: IncomingMessage): Promise<PlainRecord | null> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request) {
    const bytes = Buffer.from(chunk);
    length += bytes.length;
    if (length > MAX_REQUEST_BYTES) return null;
    chunks.push(bytes);
  }
  try {
    const message: unknown = JSON.parse(Buffer.concat(chunks).toString("utf8"));
    return isPlainRecord(message) ? message : null;
  } catch {
    return null;
  }
}
