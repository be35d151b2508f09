import { dirname, join } from "node:path";
import { openShell } from "../packages/shell/src/open";

// A host with one window and nothing else: what the desktop shell itself costs.
const shell = await openShell();
shell.app.setDataFolder(process.env["BENCH_DATA"] ?? "");
process.on("SIGTERM", shell.app.quit);
await shell.app.ready();
shell.messages.handle("echo", (_sender, value) => value);
shell.messages.handle("size", (_sender, text) => String(text).length);
const bridge = { script: join(dirname(process.argv[1] ?? ""), "bridge"), data: null };
const { page } = shell.windows.create({ width: 900, height: 600, title: "Bench", bridge });
process.on("message", async (code: string) => process.send?.({ result: await page.run(code) }));
// The measure may end this host as soon as the page is painted.
await page.load(process.env["BENCH_PAGE"] ?? "").catch(() => {});
