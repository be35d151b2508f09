import { dirname, join } from "node:path";
import type { ShellTest } from "../src/chromium/test-channel";
import { openShell } from "../src/open";
import { cases } from "./cases";

// A host that runs one case and tells its parent how it went. The parent plays the user.
const wanted = new Promise<string>((resolve) => {
  process.on("message", ({ run }: { run?: string }) => run !== undefined && resolve(run));
});
const shell = await openShell();
const folder = dirname(process.argv[1] ?? "");
shell.app.setDataFolder(process.env["CASE_DATA"] ?? join(folder, "data"));
// Windows come and go in the cases.
shell.app.on("all-closed", () => {});
process.on("SIGTERM", shell.app.quit);
await shell.app.ready();

let lastId = 0;
const ask =
  (name: keyof ShellTest) =>
  (...values: unknown[]) =>
    new Promise<never>((resolve, reject) => {
      lastId += 1;
      const id = lastId;
      const hear = (message: { answerTo?: number; value?: unknown; error?: string }) => {
        if (message.answerTo !== id) return;
        process.off("message", hear);
        if (message.error === undefined) resolve(message.value as never);
        else reject(new Error(message.error));
      };
      process.on("message", hear);
      process.send?.({ user: name, id, values });
    });
const user: ShellTest = {
  focus: ask("focus"),
  menu: ask("menu"),
  choose: ask("choose"),
  answer: ask("answer"),
  notes: ask("notes"),
  clickNote: ask("clickNote"),
  close: ask("close"),
  crash: ask("crash"),
  launchAgain: ask("launchAgain"),
};

const name = await wanted;
try {
  await cases[name]?.({ shell, user, folder });
  process.send?.({ result: "" });
} catch (error) {
  process.send?.({ result: error instanceof Error ? (error.stack ?? error.message) : String(error) });
}
