// Measures what must stay fast, each figure beside a yardstick of the same run: npm run bench [-- NAME …]
import { join } from "node:path";
import { ensureInstalled, ensureShell, ROOT, run } from "./setup.mjs";

await ensureInstalled();
await ensureShell({ browser: true });
const { buildStale } = await import("./build.mjs");
await buildStale();
const tsx = join(ROOT, "node_modules", "tsx", "dist", "cli.mjs");
process.exitCode = await run(process.execPath, [tsx, "bench/run.ts", ...process.argv.slice(2)]);
