import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";

export interface LoopbackServer {
  readonly isStarted: boolean;
  /** Starts the server once and gives its origin. */
  start(): Promise<string>;
  /** Ends it, with every connection. A later start gets another port. */
  stop(): Promise<void>;
}

/**
 * A server for this machine only. Any web page can send requests to a loopback port. So the `Host` must be a loopback
 * name, since a site can point its own domain here, and the handler has to ask for a key of its own.
 */
export function createLoopbackServer(
  handle: (request: IncomingMessage, response: ServerResponse) => Promise<void>,
): LoopbackServer {
  let running: { readonly server: Server; readonly origin: Promise<string> } | null = null;

  function listen(): { server: Server; origin: Promise<string> } {
    const server = createServer((request, response) => {
      if (!isLoopbackHost(request.headers.host)) {
        refuse(response, 403);
        return;
      }
      handle(request, response).catch(() => {
        if (response.headersSent) response.destroy();
        else refuse(response, 500);
      });
    });
    const origin = new Promise<string>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", () => {
        const address = server.address();
        if (typeof address === "object" && address) resolve(`http://127.0.0.1:${address.port}`);
        else reject(new Error("loopback server has no port"));
      });
    });
    return { server, origin };
  }

  return {
    get isStarted() {
      return running !== null;
    },
    async start() {
      running ??= listen();
      const mine = running;
      try {
        return await mine.origin;
      } catch (error) {
        if (running === mine) running = null;
        throw error;
      }
    },
    async stop() {
      const mine = running;
      running = null;
      if (!mine) return;
      await mine.origin.catch(() => {}); // it never listened
      await new Promise<void>((resolve) => {
        mine.server.close(() => resolve());
        mine.server.closeAllConnections();
      });
    },
  };
}

export function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" }).end();
}

/** Names below "localhost" never leave this machine. */
function isLoopbackHost(host: string | undefined): boolean {
  return host !== undefined && /^(?:127\.0\.0\.1|\[::1\]|(?:[a-z0-9-]+\.)*localhost)(?::\d{1,5})?$/i.test(host);
}
