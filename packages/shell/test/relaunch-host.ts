import { appendFileSync, readFileSync } from "node:fs";
import { openShell } from "../src/open";

// A host that starts once more and then stays away.
const log = process.env["CASE_LOG"] ?? "";
const shell = await openShell();
await shell.app.ready();
appendFileSync(log, `${process.pid}\n`);
if (readFileSync(log, "utf8").split("\n").length === 2) shell.app.relaunch();
shell.app.on("will-quit", () => appendFileSync(log, "quit\n"));
shell.app.quit();
