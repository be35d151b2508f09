import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildTestHost } from "./build";
import { openSite, type Site } from "./site";

// What runs on the machine while the application does, and what is left when a part of it dies.
vi.setConfig({ testTimeout: 40_000 });
const SOON = { timeout: 15_000 };
let built: Awaited<ReturnType<typeof buildTestHost>>;
let site: Site;
beforeAll(async () => {
  [built, site] = await Promise.all([buildTestHost("guest-host.ts"), openSite()]);
});
afterAll(() => {
  site.close();
  rmSync(built.folder, { recursive: true, force: true });
});

/** Command lines of all processes below this one, by their number. */
function processesBelow(parent: number): Map<number, string> {
  const found = new Map<number, string>();
  const parents = new Map<number, number>();
  const commands = new Map<number, string>();
  for (const name of readdirSync("/proc")) {
    const pid = Number(name);
    if (!pid) continue;
    try {
      parents.set(pid, Number(/^PPid:\s+(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]));
      commands.set(pid, readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " "));
    } catch {
      // it has ended meanwhile
    }
  }
  const isBelow = (pid: number): boolean => {
    const above = parents.get(pid);
    return above !== undefined && (above === parent || isBelow(above));
  };
  for (const [pid, command] of commands) if (isBelow(pid)) found.set(pid, command);
  return found;
}
const isGone = (pid: number) => {
  try {
    // One that has ended but that nobody has asked about yet counts as gone.
    return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return true;
  }
};

/** The application as a user starts it, with a guest shown. */
async function startApplication(name: string) {
  const data = join(built.folder, name);
  const { OSTREL_SHELL_TEST: _none, ...env } = process.env;
  const host = spawn(process.execPath, [built.main], {
    env: { ...env, CASE_DATA: data, CASE_OPEN: `${site.url}/${name}` },
    stdio: "ignore",
  });
  const ended = new Promise((resolve) => host.once("exit", resolve));
  await expect.poll(() => site.requests.some(({ path }) => path === `/${name}`), SOON).toBe(true);
  return { host, ended, data, below: processesBelow(pidOf(host)) };
}
const pidOf = ({ pid }: ChildProcess) => pid ?? 0;

test.runIf(process.platform === "linux")("a killed host leaves no process, and no port was ever open", async () => {
  const { host, ended, data, below } = await startApplication("killed-host");
  expect(below.size).toBeGreaterThan(4);
  expect([...below.values()].filter((command) => command.includes("remote-debugging-port"))).toEqual([]);
  expect(existsSync(join(data, "browser", "DevToolsActivePort"))).toBe(false);
  host.kill("SIGKILL");
  await ended;
  await expect.poll(() => [...below.keys()].filter((pid) => !isGone(pid)), SOON).toEqual([]);
});

test.runIf(process.platform === "linux")("the application ends when its browser dies", async () => {
  const { ended, data, below } = await startApplication("killed-browser");
  const [browser] = [...below].find(([, command]) => command.includes(data) && !command.includes("--type=")) ?? [];
  if (!browser) throw new Error("There is no browser");
  process.kill(browser, "SIGKILL");
  expect(await ended).toBe(0);
  await expect.poll(() => [...below.keys()].filter((pid) => !isGone(pid)), SOON).toEqual([]);
});

test("the application starts again once it has ended", async () => {
  const again = await buildTestHost("relaunch-host.ts");
  const log = join(again.folder, "log");
  const host = spawn(process.execPath, [again.main], { env: { ...process.env, CASE_LOG: log }, stdio: "ignore" });
  const lines = () => (existsSync(log) ? readFileSync(log, "utf8").trim().split("\n") : []);
  await expect.poll(() => lines().length, SOON).toBe(4);
  const [first, , second] = lines();
  expect(Number(first)).toBe(host.pid);
  expect(lines().filter((line) => line === "quit")).toHaveLength(2);
  await expect.poll(() => isGone(Number(second)), SOON).toBe(true);
  rmSync(again.folder, { recursive: true, force: true });
});
