import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Timers } from "@ostrel/protocol/async";
import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { afterEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { fakeEngine } from "../../test/fake-engine";
import { freshFolder } from "../../test/fake-shell";
import { readHostSettings } from "../util/environment";
import { isAlive } from "../util/process";
import { createEngineHost, type EngineHost } from "./engine-host";

// Real processes: a small script stands for the engine.
const hosts: EngineHost[] = [];
vi.spyOn(console, "log").mockImplementation(() => {});
vi.spyOn(console, "warn").mockImplementation(() => {});
vi.spyOn(console, "error").mockImplementation(() => {});

afterEach(async () => {
  vi.unstubAllEnvs();
  for (const host of hosts.splice(0)) {
    host.expectExit();
    await host.stopOwnedEngine();
  }
});

function engineHost(binary: string, options: { timers?: Timers; adoptionURL?: string } = {}) {
  const events: EngineStateEvent[] = [];
  const records: string[] = [];
  const host = createEngineHost({
    run: {
      packaged: false,
      password: "secret",
      updateToken: "a".repeat(64),
      startedAt: Date.now(),
      adoptionURL: options.adoptionURL ?? null,
    },
    settings: readHostSettings({ OSTREL_ENGINE_BINARY: binary }),
    locations: { bundledEngine: "/nowhere/orvane", engineLock: "/nowhere/lock.json" },
    isQuitting: () => false,
    onState: (event) => events.push(event),
    diagnostics: {
      native(operation, code, extra) {
        records.push([operation, code, ...(extra ? [extra.recoveryOf] : [])].join(" "));
        return `id-${records.length}`;
      },
      engineReady() {},
    },
    browser: { prepare: async (env) => env, stop: async () => {}, verify() {}, fail() {}, unsupported() {} },
    ...(options.timers ? { timers: options.timers } : {}),
  });
  hosts.push(host);
  return { host, events, records };
}

/** Timers that note each delay and end at once. */
function quickTimers(delays: number[], clock = { now: 1 }): Timers {
  return {
    now: () => clock.now,
    after(delayMs, callback) {
      delays.push(delayMs);
      const timer = setTimeout(callback, 1);
      return () => clearTimeout(timer);
    },
  };
}

describe("starting the engine", () => {
  it("starts one process for everybody who asks, and takes a listening line in two halves", async () => {
    using folder = freshFolder();
    const halves =
      'process.stdout.write("noise\\nlistening on " + url.slice(0, 12)); setTimeout(() => console.log(url.slice(12)), 50);';
    const { host } = engineHost(fakeEngine(folder.path, { listening: halves }));
    const first = host.ensureEngineReady();
    await Promise.all([first, host.ensureEngineReady()]);
    const { engine, engineUrl, engineVersion, enginePassword, engineOwned } = host.state;
    expect(engineUrl).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
    expect({ engineVersion, enginePassword, engineOwned }).toEqual({
      engineVersion: "3.4.0",
      enginePassword: "secret",
      engineOwned: true,
    });
    await host.ensureEngineReady();
    expect(host.state.engine).toBe(engine);
    expect(await host.sampleEngineRSSBytes()).toBeGreaterThan(1_000_000);
  });

  it.each([
    [
      "another protocol",
      'console.log("listening on https://127.0.0.1:9");',
      "engine reported a non-loopback listening URL",
    ],
    ["every address", 'console.log("listening on http://0.0.0.0:9");', "engine reported a non-loopback listening URL"],
    ["no port", 'console.log("listening on http://127.0.0.1");', "engine reported a non-loopback listening URL"],
    ["an early end", "process.exit(3);", "engine exited early (code 3, signal none)"],
  ])("refuses %s, and leaves neither a process nor a folder", async (_name, listening, message) => {
    using folder = freshFolder();
    const { host, events, records } = engineHost(fakeEngine(folder.path, { listening }));
    const started = host.ensureEngineReady();
    while (host.state.engine === null) await new Promise(setImmediate);
    const { engine } = host.state;
    const commands = host.cliEnvironment()?.PATH?.split(":")[0] ?? "";
    await expect(started).rejects.toThrow(message);
    expect(engine && isAlive(engine)).toBe(false);
    expect(existsSync(commands)).toBe(false);
    expect(host.state).toMatchObject({ engine: null, engineUrl: null, engineOwned: false, engineReadiness: null });
    expect({ events, records }).toEqual({ events: [], records: ["engine.start ENGINE_START_FAILED"] });
  });

  it("says why there is none, in the terminal once for all who ask", async () => {
    using folder = freshFolder();
    const ending = fakeEngine(folder.path, { first: 'console.error("no licence"); process.exit(3);' });
    for (const [program, message, reason] of [
      ["/nowhere/engine", "no usable orvane engine is available in development mode", "/nowhere/engine can't be run"],
      [ending, "engine exited early (code 3, signal none)", "no licence"],
    ] as const) {
      const { host } = engineHost(program);
      vi.mocked(console.error).mockClear();
      await expect(host.ensureEngineReady()).rejects.toThrow(message);
      await expect(host.ensureEngineReady()).rejects.toThrow(message);
      expect(vi.mocked(console.error).mock.calls).toEqual([[`engine start failed: Error: ${message}\n${reason}`]]);
    }
  });

  it("gives the engine's commands this very engine, also from a folder with a quote in its name", async () => {
    using folder = freshFolder("it's here ");
    const first =
      'if (process.argv[2] !== "serve") { console.log("cli", process.cwd(), ...process.argv.slice(2)); process.exit(0); }';
    const { host } = engineHost(fakeEngine(folder.path, { first }));
    await host.ensureEngineReady();
    const elsewhere = path.join(folder.path, "elsewhere");
    mkdirSync(elsewhere);
    const env = host.cliEnvironment() ?? {};
    const said = execFileSync("/bin/sh", ["-c", 'orvane run "two words"'], { env, cwd: elsewhere, encoding: "utf8" });
    expect(said).toBe(`cli ${elsewhere} run two words\n`);
  });
});

describe("an engine that ends by itself", () => {
  it("comes back after a kill, and pages are told", async () => {
    using folder = freshFolder();
    const delays: number[] = [];
    const { host, events, records } = engineHost(fakeEngine(folder.path), { timers: quickTimers(delays) });
    await host.ensureEngineReady();
    const { engine } = host.state;
    engine?.kill("SIGKILL");
    await expect.poll(() => events).toHaveLength(2);
    const reason = "疑似内存耗尽（退出码 未知，信号 SIGKILL）";
    expect(events).toEqual([
      expect.objectContaining({ status: "restarting", attempt: 1, maxAttempts: 5, delayMs: 1000, oom: true, reason }),
      { status: "restarted", attempt: 1, oom: true },
    ]);
    expect(delays).toEqual([1000]);
    expect(records).toEqual(["engine.exit ENGINE_EXIT", "engine.exit NONE id-1"]);
    expect(host.state.engine).not.toBe(engine);
    expect(await host.restartEngine()).toEqual({ ok: true });
  });

  it("is given up after five restarts in a row, however long it had run before them", async () => {
    using folder = freshFolder();
    const delays: number[] = [];
    const clock = { now: 1 };
    const { host, events } = engineHost(fakeEngine(folder.path), { timers: quickTimers(delays, clock) });
    await host.ensureEngineReady();
    clock.now += 600_000;
    fakeEngine(folder.path, { first: "process.exit(1);" });
    host.state.engine?.kill("SIGTERM");
    await expect.poll(() => events.at(-1)?.autoRestartExhausted).toBe(true);
    expect(delays).toEqual([1000, 2000, 4000, 8000, 16000]);
    expect(events.at(-1)).toMatchObject({ status: "unavailable", reason: "退出码 未知，信号 SIGTERM", oom: false });

    // From here on only the user brings it back.
    expect(await host.restartEngine()).toEqual({ ok: false, error: "engine exited early (code 1, signal none)" });
    fakeEngine(folder.path);
    expect(await host.restartEngine()).toEqual({ ok: true });
    expect({ last: events.at(-1)?.status, waits: delays.length }).toEqual({ last: "restarted", waits: 5 });
  });

  it("gets a fresh budget only after ten minutes without a crash", async () => {
    using folder = freshFolder();
    const delays: number[] = [];
    const clock = { now: 1 };
    const { host, events } = engineHost(fakeEngine(folder.path), { timers: quickTimers(delays, clock) });
    await host.ensureEngineReady();
    for (const ranMs of [0, 599_999, 600_000]) {
      clock.now += ranMs;
      events.length = 0;
      host.state.engine?.kill("SIGKILL");
      await expect.poll(() => events.at(-1)?.status).toBe("restarted");
    }
    expect(delays).toEqual([1000, 2000, 1000]);
  });

  it("leaves no address behind when it dies right after its listening line", async () => {
    using folder = freshFolder();
    const dying = `require("node:fs").writeSync(1, "listening on " + url + "\\n"); process.kill(process.pid, "SIGTERM");`;
    const { host, events } = engineHost(fakeEngine(folder.path, { listening: dying }), { timers: quickTimers([]) });
    await expect(host.ensureEngineReady()).rejects.toThrow();
    await expect.poll(() => events.at(-1)?.autoRestartExhausted).toBe(true);
    await expect.poll(() => host.state.engineReadiness).toBeNull();
    expect(host.state).toMatchObject({ engineUrl: null, engineVersion: null, engineOwned: false });
  });

  it("is reported again when a page has started one before the restart was due, and it ends too", async () => {
    using folder = freshFolder();
    const { host, events } = engineHost(fakeEngine(folder.path), { timers: { now: () => 1, after: () => () => {} } });
    for (const _time of [1, 2]) {
      await host.ensureEngineReady();
      host.state.engine?.kill("SIGTERM");
      await expect
        .poll(() => events.splice(0))
        .toEqual([expect.objectContaining({ status: "restarting", attempt: 1 })]);
    }
  });

  it("isn't called a crash when the whole application was told to end", async () => {
    using folder = freshFolder();
    const { host, events, records } = engineHost(fakeEngine(folder.path));
    await host.ensureEngineReady();
    host.expectExit();
    const exited = new Promise((resolve) => host.state.engine?.once("exit", resolve));
    host.state.engine?.kill("SIGINT");
    await exited;
    await host.stopOwnedEngine();
    expect({ events, records }).toEqual({ events: [], records: [] });
    expect(host.state.engineUrl).toBeNull();
  });
});

describe("an engine that a developer has started", () => {
  it.each([
    ["3.3.23", "", true, null],
    ["3.3.22", "", false, "outdated"],
    ["local", "", false, "unversioned"],
    ["local", "1", true, null],
    ["one with a password", "1", false, null],
  ])("%s, any version allowed: %j", async (version, anyVersion, isAdopted, refusal) => {
    using folder = freshFolder();
    vi.stubEnv("OSTREL_ADOPT_ANY_ENGINE_VERSION", anyVersion);
    const server = createServer((_request, response) =>
      response.writeHead(version.includes("password") ? 401 : 200).end(JSON.stringify({ version })),
    );
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    onTestFinished(() => void server.close());
    const adoptionURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { host } = engineHost(fakeEngine(folder.path), { adoptionURL });
    await host.ensureEngineReady();
    expect(host.state).toMatchObject(
      isAdopted
        ? { engineUrl: adoptionURL, engineVersion: version, enginePassword: undefined, engineOwned: false }
        : { engineVersion: "3.4.0", enginePassword: "secret", engineOwned: true },
    );
    expect(host.state.adoptionRefusal?.reason ?? null).toBe(refusal);
    await host.stopOwnedEngine();
    expect(host.state.engineReady).toBe(isAdopted);
  });
});
