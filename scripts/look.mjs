// Takes a picture of the built application with a made-up workspace:
//   npm run look -- work out.png --theme dark --lang en --size 1440x900
// Views: home, work (a conversation with the review beside it), new (a new conversation), or a hash route.
import { join } from "node:path";
import { ensureInstalled, ensureShell, ROOT, run } from "./setup.mjs";

await ensureInstalled();
await ensureShell({ browser: true });
const { buildStale } = await import("./build.mjs");
await buildStale();
const tsx = join(ROOT, "node_modules", "tsx", "dist", "cli.mjs");
process.exitCode = await run(process.execPath, [tsx, "e2e/look.ts", ...process.argv.slice(2)]);
