import { execFile, spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { fakeEngine } from "./fake-engine";
import { freshFolder } from "./fake-shell";
import { applicationPage, type HostInstall, installHost, runHost, stopHosts } from "./run-host";

// The built host, in a real browser, with a small engine.
const folder = freshFolder("ostrel host ");
let checkout: HostInstall;
let packaged: HostInstall;

beforeAll(async () => {
  [checkout, packaged] = await Promise.all([
    installHost(path.join(folder.path, "checkout")),
    installHost(path.join(folder.path, "packaged"), { packaged: true }),
  ]);
});
afterEach(stopHosts);
afterAll(() => folder[Symbol.dispose]());

const isRunning = (pid: number) => {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
};

it("answers the knowledge option at once, and touches nothing", async () => {
  const data = path.join(folder.path, "untouched");
  const env = { ...process.env, XDG_CONFIG_HOME: data };
  const ended = await promisify(execFile)(process.execPath, [checkout.entry, "--configure-knowledge-stdin"], {
    env,
  }).catch((error: { code: number; stdout: string }) => error);
  expect(ended).toMatchObject({ code: 1 });
  expect(JSON.parse(ended.stdout)).toMatchObject({ knowledgeSetup: { ok: false, code: "unsupported" } });
  expect(existsSync(data)).toBe(false);
});

describe("a window", () => {
  it("starts the engine, shares it with the next window, and hears of its crash", async () => {
    const host = await runHost(checkout);
    const { page } = host;
    const first = await page.evaluate(async () => {
      const events: unknown[] = [];
      Object.assign(globalThis, { events });
      globalThis.ostrel?.onEngineState?.((event) => events.push(event));
      const [server] = await Promise.all([ostrel?.getServer?.(), ostrel?.newWindow?.()]);
      return { server, version: await ostrel?.getVersion?.(), update: await ostrel?.getUpdateState?.() };
    });
    const second = await (await applicationPage(host.browser, 1)).evaluate(() => ostrel?.getServer?.());
    expect(first.server?.password).toHaveLength(24);
    expect(first.server).toMatchObject({ directory: checkout.env.HOME, bootstrapDirectory: true });
    expect(second).toEqual(first.server);
    expect(first.version).toMatchObject({ engine: "3.4.0", engineOwned: true, engineUrl: first.server?.url });
    expect(first.update).toEqual({ status: "unsupported", reason: "unpackaged" });
    expect(host.output().match(/starting explicit orvane engine/g)).toHaveLength(1);

    const pids = readdirSync("/proc").filter((pid) => {
      if (!/^\d+$/.test(pid)) return false;
      try {
        return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(checkout.env.OSTREL_ENGINE_BINARY ?? "-");
      } catch {
        return false; // ended meanwhile
      }
    });
    expect(pids).toHaveLength(1);
    process.kill(Number(pids[0]), "SIGKILL");
    // By time: a page behind another window draws no frames.
    const isBack = () => (globalThis as unknown as { events: unknown[] }).events.length === 2;
    await page.waitForFunction(isBack, undefined, { polling: 50 });
    expect(await page.evaluate(() => (globalThis as unknown as { events: unknown[] }).events)).toMatchObject([
      { status: "restarting", attempt: 1, maxAttempts: 5, delayMs: 1000, oom: true },
      { status: "restarted", attempt: 1 },
    ]);

    // A page's reports reach the queue; the engine's end is the host's own to tell.
    const report = await page.evaluate(async () => {
      const event = { occurredAt: Date.now(), result: "error", code: "TIMEOUT", owner: null };
      const send = (operation: string) => ostrel?.reportDiagnostic?.({ ...event, operation, id: crypto.randomUUID() });
      const accepted = [];
      for (let index = 0; index < 10; index += 1) accepted.push(await send("session.send"));
      return [accepted.every((each) => each === true), await send("engine.exit")];
    });
    expect(report).toEqual([true, false]);
    await host.stop();
    expect(await host.ended).toBe(0);
    const queue = path.join(checkout.dataFolder, "diagnostics", "client-events.json");
    expect(statSync(queue).mode & 0o777).toBe(0o600);
    const sent = JSON.parse(readFileSync(queue, "utf8")).records.filter(
      (record: { event: { operation: string } }) => record.event.operation === "session.send",
    );
    expect(sent).toHaveLength(1);
    expect(sent[0].event).toMatchObject({ count: 10, source: "ostrel", platform: "linux" });
    expect(readdirSync(checkout.temporary).filter((name) => name.startsWith("orvane"))).toEqual([]);
  });

  it("gets no server for a workspace that it has left meanwhile", async () => {
    const slow = fakeEngine(path.join(folder.path, "checkout", "engines"), {
      name: "slow",
      listening: 'setTimeout(() => console.log("listening on " + url), 700);',
    });
    const host = await runHost(checkout, { OSTREL_ENGINE_BINARY: slow });
    const answers = await host.page.evaluate(async () => {
      const left = ostrel?.getServer?.().catch((error: Error) => error.message);
      await ostrel?.setDirectory?.("/tmp");
      return [await left, (await ostrel?.getServer?.())?.directory];
    });
    expect(answers).toEqual(["Startup owner is no longer current", "/tmp"]);
    await host.stop();
  });
});

it("ends an engine that doesn't listen, and leaves nothing behind", async () => {
  const stubborn = fakeEngine(path.join(folder.path, "checkout", "engines"), {
    name: "stubborn",
    first: 'process.on("SIGTERM", () => {});',
    listening: 'console.log("pid " + process.pid); console.log("listening on " + url);',
  });
  const host = await runHost(checkout, { OSTREL_ENGINE_BINARY: stubborn });
  await host.page.evaluate(() => ostrel?.getServer?.());
  const engine = Number(
    readdirSync("/proc").find((pid) => {
      try {
        return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(stubborn);
      } catch {
        return false;
      }
    }),
  );
  expect(isRunning(engine)).toBe(true);
  const started = Date.now();
  await host.stop();
  expect(Date.now() - started).toBeGreaterThan(4_900);
  expect({ status: await host.ended, running: isRunning(engine) }).toEqual({ status: 0, running: false });
  expect(readdirSync(checkout.temporary).filter((name) => name.startsWith("orvane"))).toEqual([]);
}, 30_000);

it("runs once: a second launch of the installed application brings the first one forward", async () => {
  const host = await runHost(packaged);
  const second = spawn(process.execPath, [packaged.entry], {
    env: { ...process.env, ...packaged.env },
    stdio: "ignore",
  });
  expect(await new Promise((resolve) => second.once("exit", resolve))).toBe(0);
  expect(host.browser.contexts().flatMap((context) => context.pages())).toHaveLength(1);
  // Its own engine, whatever the settings of a developer say.
  await host.page.evaluate(() => ostrel?.getServer?.());
  expect(host.output()).toContain("starting bundled orvane engine");

  // A restart ends this run in its usual order, and asks for the next one.
  expect(await host.page.evaluate(() => ostrel?.restart?.())).toBe(true);
  await host.browser.close();
  const next = await host.relaunched();
  expect(await host.ended).toBe(0);
  await next.address();
  await next.stop();
});
