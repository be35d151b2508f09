import { execFile } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { fakeEngine, LISTENS } from "./fake-engine";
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

/** The living processes that run this program. */
function processesOf(program: string): number[] {
  const runsIt = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(program);
    } catch {
      return false; // ended meanwhile
    }
  };
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && runsIt(name))
    .map(Number);
}

const leftovers = ({ temporary }: HostInstall) => readdirSync(temporary).filter((name) => name.startsWith("orvane"));

/** Runs a host that is expected to end by itself. */
function launch(entry: string, env: Record<string, string>, ...args: string[]) {
  return new Promise<{ status: unknown; stdout: string; stderr: string }>((resolve) => {
    execFile(process.execPath, [entry, ...args], { env: { ...process.env, ...env } }, (error, stdout, stderr) =>
      resolve({ status: error?.code ?? 0, stdout, stderr }),
    );
  });
}

it("answers the knowledge option at once, and touches nothing", async () => {
  const data = path.join(folder.path, "untouched");
  const { status, stdout } = await launch(packaged.entry, { XDG_CONFIG_HOME: data }, "--configure-knowledge-stdin");
  expect(status).toBe(1);
  expect(JSON.parse(stdout)).toMatchObject({ knowledgeSetup: { ok: false, code: "unsupported" } });
  expect(existsSync(data)).toBe(false);
});

it("says so when a part of its installation is missing", async () => {
  const entry = path.join(folder.path, "incomplete", "main.mjs");
  const filter = (file: string) => path.basename(file) !== "package.json";
  cpSync(path.dirname(checkout.entry), path.dirname(entry), { recursive: true, filter });
  // Without a display the error box is standard error.
  const { status, stderr } = await launch(entry, { ...checkout.env, DISPLAY: "", WAYLAND_DISPLAY: "" });
  expect(status).toBe(1);
  expect(stderr).toMatch(/Orvane 启动失败\n\nError: ENOENT.*package\.json/);
});

it("says so when its data folder can't be used", async () => {
  const settings = path.join(folder.path, "settings");
  writeFileSync(settings, "");
  const env = { ...packaged.env, XDG_CONFIG_HOME: settings, DISPLAY: "", WAYLAND_DISPLAY: "" };
  const { status, stderr } = await launch(packaged.entry, env);
  expect(status).toBe(1);
  expect(stderr).toContain(`Orvane 启动失败\n\nError: ENOTDIR: not a directory, mkdir '${settings}`);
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

    const pids = processesOf(checkout.env.OSTREL_ENGINE_BINARY ?? "-");
    expect(pids).toHaveLength(1);
    process.kill(Number(pids[0]), "SIGKILL");
    // Polls by time: a page behind another window draws no frames.
    const isBack = () => (globalThis as unknown as { events: unknown[] }).events.length === 2;
    await page.waitForFunction(isBack, undefined, { polling: 50 });
    const reason = "疑似内存耗尽（退出码 未知，信号 SIGKILL）";
    expect(await page.evaluate(() => (globalThis as unknown as { events: unknown[] }).events)).toMatchObject([
      { status: "restarting", attempt: 1, maxAttempts: 5, delayMs: 1000, oom: true, reason },
      { status: "restarted", attempt: 1 },
    ]);

    // A page's reports are queued, but only the host may report the engine's end.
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
    expect(leftovers(checkout)).toEqual([]);
  });

  it("gets no server for a workspace that it has left meanwhile; Ctrl+C is no crash of its engine", async () => {
    const gate = path.join(folder.path, "gate");
    const slow = fakeEngine(path.join(folder.path, "checkout", "engines"), {
      name: "slow",
      listening: `const wait = () => require("node:fs").existsSync(${JSON.stringify(gate)}) ? ${LISTENS.slice(0, -1)} : setTimeout(wait, 10); wait();`,
    });
    const host = await runHost(checkout, { OSTREL_ENGINE_BINARY: slow });
    const asked = await host.page.evaluateHandle(async () => {
      const left = ostrel?.getServer?.().catch((error: Error) => error.message);
      await ostrel?.setDirectory?.("/tmp");
      return { left };
    });
    mkdirSync(gate);
    const answers = await asked.evaluate(async ({ left }) => [await left, (await ostrel?.getServer?.())?.directory]);
    expect(answers).toEqual(["Startup owner is no longer current", "/tmp"]);

    // A terminal sends Ctrl+C to the host and to the engine.
    await host.browser.close();
    for (const pid of [Number(host.process.pid), ...processesOf(slow)]) process.kill(pid, "SIGINT");
    expect(await host.ended).toBe(0);
    expect(host.output()).not.toMatch(/stopped unexpectedly|restart scheduled/);
    expect(leftovers(checkout)).toEqual([]);
  });
});

it("ends an engine that doesn't listen, and leaves nothing behind", async () => {
  const stubborn = fakeEngine(path.join(folder.path, "checkout", "engines"), {
    name: "stubborn",
    first: 'process.on("SIGTERM", () => {});',
  });
  const host = await runHost(checkout, { OSTREL_ENGINE_BINARY: stubborn });
  await host.page.evaluate(() => ostrel?.getServer?.());
  expect(processesOf(stubborn)).toHaveLength(1);
  await host.browser.close();
  const started = Date.now();
  host.process.kill("SIGTERM");
  expect(await host.ended).toBe(0);
  expect(Date.now() - started).toBeGreaterThan(4_900);
  expect([processesOf(stubborn), leftovers(checkout)]).toEqual([[], []]);
});

it("runs once: a second launch of the installed application brings the first one forward", async () => {
  const host = await runHost(packaged);
  // The user is told of a finished task only while no window is in front.
  const isInFront = () =>
    host.page.evaluate(async () => {
      const task = { completionID: crypto.randomUUID(), directory: "/", sessionID: "ses_1", title: "Done" };
      return (await ostrel?.notifyTaskComplete?.(task))?.notified === false;
    });
  await expect.poll(isInFront).toBe(true);
  await host.shell.focus(null);
  expect(await isInFront()).toBe(false);
  expect(await launch(packaged.entry, packaged.env)).toMatchObject({ status: 0 });
  await expect.poll(isInFront).toBe(true);
  expect(host.browser.contexts().flatMap((context) => context.pages())).toHaveLength(1);
  // The installed application starts its own engine, whatever the settings of a developer say.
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
