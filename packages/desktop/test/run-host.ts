import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { startForTest, type TestRun } from "@ostrel/shell/chromium/testing";
import { type Browser, chromium, type Page } from "playwright-core";
import { buildHost } from "../scripts/build.mjs";
import { fakeEngine } from "./fake-engine";

const EMPTY_PAGE = "<!doctype html><title>page</title>";

export interface HostInstall {
  readonly entry: string;
  /** The environment of its runs: their data, home and temporary files stay in the folder. */
  readonly env: Record<string, string>;
  readonly dataFolder: string;
  readonly temporary: string;
}

/**
 * Builds the host into a folder, as a source checkout or as a packaged application, with an empty page and a small
 * engine of its own.
 */
export async function installHost(
  folder: string,
  options: { packaged?: boolean; engine?: string } = {},
): Promise<HostInstall> {
  const hostFolder = path.join(folder, "packages", "desktop");
  const pages = options.packaged ? path.join(hostFolder, "renderer") : path.join(folder, "packages", "app", "dist");
  const [config, temporary, home, engines] = ["config", "tmp", "home", "engines"].map((name) =>
    path.join(folder, name),
  );
  const resources = path.join(hostFolder, "resources", "engine");
  for (const each of [hostFolder, pages, config, temporary, home, engines, resources]) {
    if (each) mkdirSync(each, { recursive: true });
  }
  copyFileSync(path.join(import.meta.dirname, "..", "package.json"), path.join(hostFolder, "package.json"));
  writeFileSync(path.join(pages, "index.html"), EMPTY_PAGE);
  const engine = options.engine ?? fakeEngine(options.packaged ? resources : (engines ?? ""));
  return {
    entry: await buildHost(hostFolder),
    env: {
      XDG_CONFIG_HOME: config ?? "",
      TMPDIR: temporary ?? "",
      HOME: home ?? "",
      OSTREL_WORKSPACE: home ?? "",
      OSTREL_ENGINE_BINARY: engine,
    },
    dataFolder: path.join(config ?? "", "Orvane Ostrel"),
    temporary: temporary ?? "",
  };
}

export interface RunningHost extends TestRun {
  readonly browser: Browser;
  /** The first window's page. */
  readonly page: Page;
}

const running = new Set<TestRun>();

/** Ends what a failed test has left running. */
export async function stopHosts(): Promise<void> {
  for (const run of running) await run.stop();
  running.clear();
}

/** Each run is known to `stopHosts`, also one that follows a restart. */
function tracked(run: TestRun): TestRun {
  running.add(run);
  return { ...run, relaunched: async () => tracked(await run.relaunched()) };
}

export async function runHost(install: HostInstall, env: Record<string, string> = {}): Promise<RunningHost> {
  const run = tracked(startForTest(install.entry, { ...install.env, ...env }));
  const browser = await chromium.connectOverCDP(await run.address());
  const page = await applicationPage(browser);
  const stop = async () => {
    await browser.close(); // closes only the connection: with one open, the browser takes its time to end
    await run.stop();
  };
  return { ...run, browser, page, stop };
}

/** The application's page number `index`, once it has its address. */
export async function applicationPage(browser: Browser, index = 0): Promise<Page> {
  for (;;) {
    const page = browser.contexts().flatMap((context) => context.pages())[index];
    if (page?.url().startsWith("file:")) {
      await page.waitForFunction(() => "ostrel" in globalThis, undefined, { polling: 20 });
      return page;
    }
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}
