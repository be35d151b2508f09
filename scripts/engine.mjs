// Starts the stand-in engine alone: npm run engine -- serve --port 0 --hostname 127.0.0.1
import { join } from "node:path";
import { buildStale } from "./build.mjs";
import { ensureInstalled, ROOT, run } from "./setup.mjs";

await ensureInstalled();
await buildStale(["engine"]);
process.exitCode = await run(process.execPath, [
  join(ROOT, "packages", "engine", "dist", "orvane-engine.mjs"),
  ...process.argv.slice(2),
]);
