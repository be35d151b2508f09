import { writeFileSync } from "node:fs";
import path from "node:path";

/** Says where it listens, as an engine does. Code for `fakeEngine`. */
export const LISTENS = 'console.log("listening on " + url);';

/**
 * Writes an engine of a few lines that knows its health route only. `listening` runs once it listens, with `url` and
 * `server` at hand; `first` runs before anything else.
 */
export function fakeEngine(
  folder: string,
  options: { listening?: string; first?: string; name?: string } = {},
): string {
  const { listening = LISTENS, first = "", name = "orvane" } = options;
  const file = path.join(folder, name);
  // Without an ending the package around it decides how it is read.
  writeFileSync(path.join(folder, "package.json"), '{"type":"commonjs"}');
  writeFileSync(
    file,
    `#!${process.execPath}
${first}
if (process.argv[2] !== "serve") process.exit(); // it has no other command
const expected = "Basic " + Buffer.from("orvane:" + process.env.ORVANE_SERVER_PASSWORD).toString("base64");
const server = require("node:http").createServer((request, response) => {
  if (request.headers.authorization !== expected) return response.writeHead(401).end();
  response.setHeader("x-orvane-memory-beta-control", "ready");
  response.end(request.url === "/global/health" ? '{"version":"3.4.0"}' : "{}");
});
server.listen(0, "127.0.0.1", () => {
  const url = "http://127.0.0.1:" + server.address().port;
  ${listening}
});
`,
    { mode: 0o755 },
  );
  return file;
}
