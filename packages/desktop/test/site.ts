import { createServer } from "node:http";

export interface Site extends AsyncDisposable {
  /** Ends in a slash. */
  readonly url: string;
}

/** A web site on this machine, whose pages a test writes by their route. */
export async function serveSite(pageOf: (route: string) => string | Promise<string>): Promise<Site> {
  const server = createServer(async (request, response) => {
    const html = await pageOf(request.url ?? "/");
    response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(html);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  return {
    url: `http://127.0.0.1:${typeof address === "object" ? address?.port : 0}/`,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
