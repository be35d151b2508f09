import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createNotifications } from "../src/chromium/desktop";

// The desktop's own programs are played by scripts.
test.runIf(process.platform === "linux").each([
  ["takes markup", "'body', 'body-markup'", "a &lt;a href=x&gt;b&lt;/a&gt; &amp; C:\\\\new"],
  ["shows plain text", "'body'", "a <a href=x>b</a> & C:\\\\new"],
])("a notification says what it was given where the service %s", async (_name, capabilities, shown) => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-shell-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  };
  program("gdbus", `case "$*" in *GetCapabilities*) echo "([${capabilities}],)";; *) echo "(true,)";; esac`);
  program("notify-send", `for last; do :; done; printf %s "$last" > ${folder}/text; echo default`);
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
  const notifications = await createNotifications(() => "Ostrel");
  await new Promise<void>((clicked) =>
    notifications?.show({ title: "Done", body: "a <a href=x>b</a> & C:\\new", clicked }),
  );
  expect(existsSync(join(folder, "text")) && readFileSync(join(folder, "text"), "utf8")).toBe(shown);
});
