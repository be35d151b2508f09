// Opens Ostrel: installs what is missing, builds what is stale, and runs it.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { ensureInstalled, ensureShell, ROOT, run } from "./setup.mjs";

const ENGINE_SETTINGS = ["OSTREL_ENGINE_BINARY", "OSTREL_ENGINE_WORKTREE", "ORVANE_BINARY", "ORVANE_WORKTREE"];

await ensureInstalled();
await ensureShell();
const { buildStale } = await import(pathToFileURL(join(ROOT, "scripts", "build.mjs")).href);
await buildStale();

if (!ENGINE_SETTINGS.some((name) => process.env[name])) {
  process.env.OSTREL_ENGINE_BINARY = join(ROOT, "packages", "engine", "dist", "orvane-engine.mjs");
}

process.exitCode = await run(process.execPath, [
  join(ROOT, "packages", "shell", "dist", "launch.mjs"),
  join(ROOT, "packages", "desktop", "main.mjs"),
  ...process.argv.slice(2),
]);
