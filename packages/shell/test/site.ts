import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export interface Site {
  readonly url: string;
  /** Path, host and cookies of each request */
  readonly requests: { path: string; host: string; cookie: string }[];
  /** Answers the requests to `/held` */
  release(): void;
  close(): void;
}

/** A small web site on loopback: pages, redirects, a login cookie, a download and an event stream. */
export function openSite(): Promise<Site> {
  const requests: Site["requests"] = [];
  const held: ServerResponse[] = [];
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://site");
    requests.push({ path: pathname, host: request.headers.host ?? "", cookie: request.headers.cookie ?? "" });
    const open = { "access-control-allow-origin": "*", "access-control-allow-headers": "authorization" };
    if (request.method === "OPTIONS") response.writeHead(204, open).end();
    else if (pathname === "/redirect") response.writeHead(302, { location: searchParams.get("to") ?? "/" }).end();
    else if (pathname === "/held") held.push(response.writeHead(204, open));
    else if (pathname === "/stream") {
      response.writeHead(200, { ...open, "content-type": "text/event-stream" });
      response.write("data: hello\n\n");
    } else if (pathname === "/json") response.writeHead(200, { ...open, "content-type": "application/json" }).end("{}");
    else if (pathname === "/file") {
      response.writeHead(200, {
        "content-type": "application/octet-stream",
        "content-disposition": 'attachment; filename="a file.txt"',
      });
      response.end("downloaded");
    } else {
      response.writeHead(200, {
        "content-type": "text/html; charset=utf-8",
        ...(pathname === "/login" && { "set-cookie": "login=yes; Path=/; Max-Age=99999; SameSite=Lax" }),
        // As sites do that refuse to be framed.
        "content-security-policy": "frame-ancestors 'none'",
      });
      response.end(`<!doctype html><title>Site ${pathname}</title>
        <body style="margin:0;height:3000px"><button id="button" style="position:absolute;left:20px;top:20px;width:120px;height:40px"
          onclick="this.textContent='clicked'">Click</button>
        <input id="field" style="position:absolute;left:20px;top:80px;width:200px;height:30px">
        <a id="away" target="_blank" href="/elsewhere" style="position:absolute;left:20px;top:130px">elsewhere</a>
        <a id="file" href="/file" style="position:absolute;left:20px;top:170px;width:100px;height:30px">download</a>`);
    }
  });
  return new Promise((resolve) => {
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address() as AddressInfo;
      resolve({
        url: `http://127.0.0.1:${port}`,
        requests,
        release() {
          for (const response of held.splice(0)) response.end();
        },
        close() {
          server.close();
          server.closeAllConnections();
        },
      });
    });
  });
}
