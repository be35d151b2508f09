import { spawnSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startForTest } from "@ostrel/shell/chromium/testing";
import { chromium } from "playwright-core";
import { expect, test } from "vitest";
import { afterPack, stage } from "../scripts/package.mjs";
import { ACTION_WAIT_MS, ENGINE } from "./application";

const SITE = "https://ostrel.example/";

test("the packaged folder runs with its own engine and pages, and once only", async () => {
  const home = mkdtempSync(join(tmpdir(), "ostrel-package-"));
  const engine = join(home, "engine.sh");
  writeFileSync(engine, `#!/bin/sh\nexec "${process.execPath}" "${ENGINE}" "$@"\n`);
  chmodSync(engine, 0o755);
  mkdirSync(join(home, "skill", "builtin"), { recursive: true });
  await expect(stage({ engine: join(home, "none"), site: SITE })).rejects.toThrow("--engine");
  const { folder } = await stage({ engine, site: SITE, diagnostics: SITE, folder: join(home, "stage") });
  expect(JSON.parse(readFileSync(join(folder, "package.json"), "utf8"))).toMatchObject({ ostrelDiagnostics: SITE });
  expect(existsSync(join(folder, "resources", "engine", "skill", "builtin"))).toBe(true);

  const env = {
    HOME: home,
    XDG_CONFIG_HOME: join(home, "config"),
    ORVANE_TEST_HOME: home,
    ORVANE_STANDIN_TEST: "{}",
    ORVANE_DIAGNOSTICS_URL: "", // this run reports nothing
  };
  const first = startForTest(join(folder, "main.mjs"), env);
  try {
    const browser = await chromium.connectOverCDP(await first.address());
    const page = browser.contexts()[0]?.pages()[0];
    page?.setDefaultTimeout(ACTION_WAIT_MS);
    await page?.getByTestId("workspace-empty-add").or(page.getByTestId("galaxy-add-project")).first().waitFor();
    const second = startForTest(join(folder, "main.mjs"), env);
    expect(await second.ended).toBe(0);
    expect(browser.contexts().flatMap((context) => context.pages())).toHaveLength(1);
    await browser.close();
  } finally {
    await first.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
});

test("the start script of an AppImage hands all arguments on, and has fcitx reached on KDE", () => {
  const appOutDir = mkdtempSync(join(tmpdir(), "ostrel start-"));
  const program = join(appOutDir, "ostrel");
  writeFileSync(program, "#!/bin/sh\nprintf '%s|' \"$@\"\n", { mode: 0o755 });
  afterPack({ appOutDir, packager: { executableName: "ostrel" } });
  const start = (desktop: string) => {
    const env = { PATH: process.env["PATH"], DISPLAY: ":0", GTK_IM_MODULE: "fcitx", XDG_CURRENT_DESKTOP: desktop };
    return spawnSync(program, ["a b", ""], { env, encoding: "utf8" }).stdout;
  };
  expect(start("KDE")).toBe("--ozone-platform=x11|a b||");
  expect(start("GNOME")).toBe("a b||");
  rmSync(appOutDir, { recursive: true });
});
