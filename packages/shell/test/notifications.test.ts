import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createNotifications } from "../src/chromium/desktop";

// The desktop's own programs are played by scripts.
const onLinux = test.runIf(process.platform === "linux");
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ostrel-shell-"));
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
function program(name: string, script: string): void {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
  chmodSync(join(folder, name), 0o755);
}

onLinux.each([
  ["takes markup", "'body', 'body-markup'", "a &lt;a href=x&gt;b&lt;/a&gt; &amp; C:\\\\new"],
  ["shows plain text", "'body'", "a <a href=x>b</a> & C:\\\\new"],
])("a notification says what it was given where the service %s", async (_name, capabilities, shown) => {
  program("gdbus", `case "$*" in *GetCapabilities*) echo "([${capabilities}],)";; *) echo "(true,)";; esac`);
  program("notify-send", `for last; do :; done; printf %s "$last" > ${folder}/text; echo default`);
  const notifications = await createNotifications(() => "Ostrel");
  await new Promise<void>((clicked) =>
    notifications?.show({ title: "Done", body: "a <a href=x>b</a> & C:\\new", clicked }),
  );
  expect(existsSync(join(folder, "text")) && readFileSync(join(folder, "text"), "utf8")).toBe(shown);
});

onLinux("a notification comes also from a program that knows no clicks yet", async () => {
  program("gdbus", "echo '(true,)'");
  program(
    "notify-send",
    `case "$*" in *--action*) exit 1;; esac; for last; do :; done; printf %s "$last" > ${folder}/text`,
  );
  const notifications = await createNotifications(() => "Ostrel");
  notifications?.show({ title: "Done", body: "tide", clicked() {} });
  await expect.poll(() => existsSync(join(folder, "text")) && readFileSync(join(folder, "text"), "utf8")).toBe("tide");
});
