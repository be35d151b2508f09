// The pages with hot reload in a plain browser, against the stand-in engine: npm run dev [-- FOLDER]
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { join, resolve } from "node:path";
import { buildStale } from "./build.mjs";
import { ensureInstalled, ROOT } from "./setup.mjs";

await ensureInstalled();
await buildStale(["engine"]);

const password = randomBytes(18).toString("base64url");
const engine = spawn(
  process.execPath,
  [join(ROOT, "packages", "engine", "dist", "orvane-engine.mjs"), "serve", "--port", "0", "--hostname", "127.0.0.1"],
  {
    env: { ...process.env, ORVANE_SERVER_PASSWORD: password, ORVANE_OWNER_PID: String(process.pid) },
    stdio: ["ignore", "pipe", "inherit"],
  },
);
process.on("exit", () => engine.kill());
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => process.exit(0));
engine.on("exit", (code) => process.exit(code ?? 1));

const url = await new Promise((found) => {
  let output = "";
  engine.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
    const line = /^listening on (\S+)$/m.exec(output);
    if (line) found(line[1]);
  });
});

Object.assign(process.env, {
  VITE_ENGINE_URL: url,
  VITE_ENGINE_PASSWORD: password,
  VITE_ENGINE_DIRECTORY: resolve(process.argv[2] ?? ROOT),
});
const { createServer } = await import("vite");
const server = await createServer({ configFile: join(ROOT, "packages", "app", "vite.config.ts") });
await server.listen();
server.printUrls();
console.log("  Every view with made-up data: /gallery/");
