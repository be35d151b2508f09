/**
 * The host's entry. It does only what must come before anything else: the option that answers at once, the data folder
 * and the instance lock. Everything else is loaded afterwards, so that no import runs too early.
 */
import { writeSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { DATA_FOLDER_NAME } from "@ostrel/shell/data-folder";
import { openShell } from "@ostrel/shell/open";
import type { Shell } from "@ostrel/shell/port";
import { readHostSettings } from "../util/environment";
import { failStart } from "./start-failure";

/** Where a proxy is set for all addresses, the host and the engine must still reach each other directly. */
function keepLoopbackDirect(env: NodeJS.ProcessEnv): void {
  const name = env["no_proxy"] === undefined ? "NO_PROXY" : "no_proxy";
  // "*" exempts all addresses, but only while it stands alone.
  if (env[name] !== "*") env[name] = [env[name], "localhost", "127.0.0.1"].filter(Boolean).join(",");
}

async function start(): Promise<void> {
  keepLoopbackDirect(process.env);
  const shell = await openShell();
  try {
    await startIn(shell);
  } catch (error) {
    // In an error box, since most users see no terminal.
    await failStart(shell, error, { report: async () => null, cleanUp: async () => {} });
  }
}

async function startIn(shell: Shell): Promise<void> {
  const settings = readHostSettings();
  const { app } = shell;
  const dataFolder = path.join(settings.testDataRoot ?? app.folders.appData, DATA_FOLDER_NAME);
  app.setDataFolder(dataFolder);
  app.setName(app.packaged ? "Orvane" : "Orvane Ostrel Dev");

  // A second launch may come at any moment from here on. Until the host is ready, it is only remembered.
  const launches = { pending: false, serve: null as (() => void) | null };
  const onSecondLaunch = () => {
    if (launches.serve) launches.serve();
    else launches.pending = true;
  };
  if (app.packaged && !(await app.lock(onSecondLaunch))) {
    app.exit(0);
    return;
  }
  await app.takeProfile?.();
  const { startHost } = await import("./boot");
  startHost({ shell, settings, dataFolder, launches, hostFolder: path.dirname(fileURLToPath(import.meta.url)) });
}

if (process.argv.includes("--configure-knowledge-stdin")) {
  const message = "请在设置中管理全局 Knowledge 凭据";
  writeSync(1, `${JSON.stringify({ knowledgeSetup: { ok: false, code: "unsupported", message } })}\n`);
  process.exit(1);
}

// Awaited: Electron holds its "ready" back only while this module loads, and all folders must be set before that.
await start().catch((error: unknown) => {
  console.error("boot failed:", error);
  process.exit(1);
});
