/**
 * A stand-in for the Orvane engine, for development and tests. It has no model: typed lines and steps from tests are
 * played by one player (`player.ts`), whose tools truly read, write and run things in the workspace. What clients see is
 * the engine's own contract. `engine.ts` puts the parts together; sessions lie in one file each (`store.ts`).
 */
import { writeSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { homedir } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import { parseArgs } from "node:util";
import { readTestOptions, type TestOptions } from "./control";
import { createEngine, type Engine } from "./engine";
import { runKnowledge } from "./knowledge";
import { ENGINE_VERSION } from "./store";

const OWNER_CHECK_MS = 1_000;
const USAGE = `orvane, a stand-in for the engine

  serve [--port PORT] [--hostname HOST]   serves the pages of Ostrel
  knowledge                               answers one JSON request from standard input
  --version                               prints the version`;

/** Prints the listening line, or does what a test wants in its place. */
async function announce(url: string, { delayMs = 0, line, exit, text }: TestOptions): Promise<void> {
  await wait(delayMs);
  const leave = () => {
    // Written at once: the program ends before a stream would be emptied.
    if (text !== undefined) writeSync(2, `${text}\n`);
    process.exit(1);
  };
  if (exit === "before") leave();
  writeSync(1, `${line ?? `listening on ${url}`}\n`);
  if (exit === "after") leave();
}

/** Without its host the program ends as soon as nothing is under way. */
function watchOwner(pid: number, engine: Engine, stop: () => void): void {
  const isAlive = () => {
    try {
      return process.kill(pid, 0);
    } catch (error) {
      return error instanceof Error && "code" in error && error.code === "EPERM";
    }
  };
  setInterval(() => {
    if (!isAlive() && !engine.isBusy()) stop();
  }, OWNER_CHECK_MS).unref();
}

async function serve(args: string[], home: string): Promise<void> {
  const { values } = parseArgs({ args, options: { port: { type: "string" }, hostname: { type: "string" } } });
  const { port = "0", hostname = "127.0.0.1" } = values;
  const environment = process.env;
  const test = environment.ORVANE_STANDIN_TEST ? readTestOptions(environment.ORVANE_STANDIN_TEST) : undefined;
  const password = test?.refuseLogin ? `refuse ${Math.random()}` : environment.ORVANE_SERVER_PASSWORD;
  const engine = createEngine({ home, password, browser: environment.ORVANE_BROWSER_MCP, test });

  let stopping = false;
  const stop = () => {
    if (stopping) return;
    stopping = true;
    engine.close().then(
      () => process.exit(0),
      (error) => {
        console.error(error);
        process.exit(1);
      },
    );
  };
  for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, test?.ignoreTerm ? () => {} : stop);
  const owner = Number(environment.ORVANE_OWNER_PID);
  if (Number.isInteger(owner) && owner > 0) watchOwner(owner, engine, stop);

  const { server } = engine;
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(Number(port), hostname, resolve);
  });
  const address = server.address() as AddressInfo;
  const host = hostname.includes(":") ? `[${hostname}]` : hostname;
  await announce(`http://${host}:${address.port}`, test ?? {});
}

const [command, ...args] = process.argv.slice(2);
const home = process.env.ORVANE_TEST_HOME || homedir();
try {
  if (command === "serve") await serve(args, home);
  else if (command === "knowledge") await runKnowledge(home);
  else if (command === "--version") console.log(ENGINE_VERSION);
  else {
    console.error(USAGE);
    process.exitCode = command === "--help" ? 0 : 2;
  }
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
