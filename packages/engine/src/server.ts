import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Control, LoggedRequest } from "./control";
import {
  answerPreflight,
  type Guard,
  HttpError,
  parseAddress,
  type Router,
  readCall,
  STREAMED,
  sendFailure,
  sendJson,
  setCommonHeaders,
} from "./http";

/** Pages keep connections open for their next request. */
const KEEP_ALIVE_MS = 65_000;

export interface ServerParts {
  router: Router;
  guard: Guard;
  control: Control | undefined;
  /** Pages that a plain browser opens without login. */
  isOpen(path: string): boolean;
}

export function createEngineServer({ router, guard, control, isOpen }: ServerParts): Server {
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = parseAddress(request.url);
    const { method = "GET" } = request;
    if (method === "OPTIONS" && !guard.refusal(request, url, "open")) return answerPreflight(response);
    const refusal = guard.refusal(request, url, isOpen(url.pathname) ? "open" : "request");
    if (refusal) throw refusal;
    const logged =
      control && !url.pathname.startsWith("/test/") ? logRequest(control, method, url, response) : undefined;
    const rule = logged && (await control?.applyRule(method, url.pathname));
    if (rule?.drop === "before") {
      request.socket.destroy();
      return;
    }
    if (rule?.reply) {
      const { status, headers, body } = rule.reply;
      for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
      sendJson(response, status, body);
      return;
    }
    const route = router.find(method, url.pathname);
    if (!route) throw new HttpError(404, "This engine has no such route");
    const call = await readCall(request, response, url, route.params);
    if (logged && Object.keys(call.body).length > 0) logged.body = call.body;
    const result = await route.handler(call);
    if (rule?.drop === "after") request.socket.destroy();
    else if (result !== STREAMED) sendJson(response, 200, result);
  }

  const server = createServer((request, response) => {
    setCommonHeaders(request, response);
    answer(request, response).catch((error) => sendFailure(response, error));
  });
  server.keepAliveTimeout = KEEP_ALIVE_MS;
  return server;
}

function logRequest(control: Control, method: string, url: URL, response: ServerResponse): LoggedRequest {
  const query = Object.fromEntries([...url.searchParams].filter(([name]) => name !== "password"));
  const directory = response.req.headers["x-orvane-directory"];
  const entry: LoggedRequest = { method, path: url.pathname, query, at: Date.now() };
  if (typeof directory === "string") entry.directory = directory;
  control.log(entry);
  response.once("finish", () => {
    entry.status = response.statusCode;
    entry.ms = Date.now() - entry.at;
  });
  return entry;
}
