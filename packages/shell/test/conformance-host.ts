import { dirname, join } from "node:path";
import { shellTestOver } from "../src/chromium/test-channel";
import { openShell } from "../src/open";
import { cases, lonelyCases } from "./cases";

// A host that runs the cases that its parent names, and tells how each went. The parent plays the user.
const shell = await openShell();
const folder = dirname(process.argv[1] ?? "");
shell.app.setDataFolder(process.env["CASE_DATA"] ?? join(folder, "data"));
// Otherwise the application would quit when a case closes its last window.
shell.app.on("all-closed", () => {});
process.on("SIGTERM", shell.app.quit);
await shell.app.ready();

let lastId = 0;
const user = shellTestOver(
  (name, values) =>
    new Promise((resolve, reject) => {
      lastId += 1;
      const id = lastId;
      const hear = (message: { answerTo?: number; value?: unknown; error?: string }) => {
        if (message.answerTo !== id) return;
        process.off("message", hear);
        if (message.error === undefined) resolve(message.value);
        else reject(new Error(message.error));
      };
      process.on("message", hear);
      process.send?.({ user: name, id, values });
    }),
);

/** The first window stays, and with it the browser, whose start costs more than most cases. */
async function tidyUp(): Promise<void> {
  const others = shell.windows.all().slice(1);
  if (shell.windows.all().length === 0) shell.windows.create({ width: 200, height: 200, title: "Stays" });
  const closed = others.map((window) => new Promise<void>((resolve) => window.on("closed", resolve)));
  for (const window of others) window.destroy();
  await Promise.all(closed);
}

process.on("message", async ({ run }: { run?: string }) => {
  if (run === undefined) return;
  try {
    if (run in cases) await tidyUp();
    await (cases[run] ?? lonelyCases[run])?.({ shell, user, folder });
    process.send?.({ finished: run, failure: "" });
  } catch (error) {
    process.send?.({ finished: run, failure: error instanceof Error ? (error.stack ?? error.message) : String(error) });
  }
});
process.send?.({ finished: "start", failure: "" });
