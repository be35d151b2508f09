import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTargetBook, openBrowser } from "../src/chromium/targets";
import { buildTestHost } from "./build";
import { STARTING, shareGuestHost } from "./guest-fixture";

// What runs on the machine while the application does, and what is left when a part of it dies.
const shared = shareGuestHost();
const onLinux = test.runIf(process.platform === "linux");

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
    // A zombie, which its parent hasn't collected yet, counts as gone.
    return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return true;
  }
};

/** The local addresses at which these processes listen, by the system's own list. */
function listeningSockets(pids: readonly number[]): string[] {
  const orNone = (read: () => string[]) => {
    try {
      return read();
    } catch {
      return []; // it has ended, or was closed, meanwhile
    }
  };
  const held = pids.flatMap((pid) =>
    orNone(() => readdirSync(`/proc/${pid}/fd`)).flatMap((name) =>
      orNone(() => [readlinkSync(`/proc/${pid}/fd/${name}`)]),
    ),
  );
  return ["/proc/net/tcp", "/proc/net/tcp6"]
    .filter((list) => existsSync(list))
    .flatMap((list) => readFileSync(list, "utf8").split("\n"))
    .map((line) => line.trim().split(/\s+/))
    .flatMap(([, address = "", , state, , , , , , inode]) =>
      state === "0A" && held.includes(`socket:[${inode}]`) ? [address] : [],
    );
}

/**
 * The application as a user starts it, with a guest shown. `OSTREL_SHELL_TEST` alone, without Node's channel, makes no
 * test run: no port is opened.
 */
async function startApplication(name: string, dataOf = name) {
  const { folder, main, site } = shared;
  const data = join(folder, dataOf);
  const host = spawn(process.execPath, [main], {
    env: { ...process.env, OSTREL_SHELL_TEST: "1", CASE_DATA: data, CASE_OPEN: `${site.url}/${name}` },
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => void host.kill("SIGKILL"));
  let output = "";
  host.stdout.on("data", (text) => {
    output += text;
  });
  const ended = new Promise((resolve) => host.once("exit", resolve));
  await expect.poll(() => site.requests.some(({ path }) => path === `/${name}`), STARTING).toBe(true);
  const below = processesBelow(pidOf(host));
  const browsers = [...below].filter(([, command]) => /--user-data-dir/.test(command) && !/--type=/.test(command));
  const findBrowser = (which: "application" | "guests") => {
    const found = browsers.find(([, command]) => command.includes("--app=") === (which === "application"));
    if (!found) throw new Error("There is no such browser");
    return found;
  };
  return {
    host,
    ended,
    below,
    output: () => output,
    profile: /--user-data-dir=(\S+)/.exec(findBrowser("application")[1])?.[1],
    killBrowser: (which: "application" | "guests") => process.kill(findBrowser(which)[0], "SIGKILL"),
    leavesNothing: () => expect.poll(() => [...below.keys()].filter((pid) => !isGone(pid)), STARTING).toEqual([]),
  };
}
const pidOf = ({ pid }: ChildProcess) => pid ?? 0;

onLinux("a killed host leaves no process, and no port was open", async () => {
  const { host, ended, below, leavesNothing } = await startApplication("killed-host");
  expect(below.size).toBeGreaterThan(4);
  // This process does listen: it serves the site.
  expect(listeningSockets([process.pid])).not.toEqual([]);
  expect(listeningSockets([pidOf(host), ...below.keys()])).toEqual([]);
  host.kill("SIGKILL");
  await ended;
  await leavesNothing();
});

onLinux("a second run works beside the first one, and the first keeps its profile", async () => {
  const first = await startApplication("first");
  const second = await startApplication("second", "first");
  expect([first.profile, second.profile]).toEqual(
    ["browser", "browser-2"].map((name) => join(shared.folder, "first", name)),
  );
  for (const { host, ended, leavesNothing } of [first, second]) {
    host.kill("SIGTERM");
    expect(await ended).toBe(0);
    await leavesNothing();
  }
});

onLinux("a browser that meets another one which has just begun with its profile starts again", async () => {
  const program = join(shared.folder, "browser.sh");
  const answer = String.raw`printf '{"id":1}\0' >&4; exec cat <&3`;
  writeFileSync(program, `#!/bin/sh\nmkdir "$0-once" 2>/dev/null && exit 21\n${answer}\n`, { mode: 0o755 });
  const profile = join(shared.folder, "overtaken");
  const browser = await openBrowser(program, [], profile, createTargetBook({ application: true }));
  expect(browser.running).toBe(true);
  process.kill(browser.pid ?? 0);
});

onLinux("the application outlives the guests' browser, and ends with its own", async () => {
  const { ended, output, killBrowser, leavesNothing } = await startApplication("killed-browser");
  killBrowser("guests");
  await expect.poll(output).toBe("guest gone\nguest destroyed\n");
  killBrowser("application");
  expect(await ended).toBe(0);
  await leavesNothing();
});

onLinux("a browser that can't run is told, and the application ends with a failure", () => {
  const env = {
    ...process.env,
    DISPLAY: "",
    WAYLAND_DISPLAY: "",
    OSTREL_BROWSER: "false",
    CASE_DATA: join(shared.folder, "none"),
  };
  const { status, stderr } = spawnSync(process.execPath, [shared.main], { env, encoding: "utf8" });
  expect(stderr).toMatch(/Ostrel can't open a window\n.*false: The browser has ended/);
  expect(status).toBe(1);
});

test("the application starts again once it has ended", async () => {
  const again = await buildTestHost("relaunch-host.ts");
  const log = join(again.folder, "log");
  const host = spawn(process.execPath, [again.main], { env: { ...process.env, CASE_LOG: log }, stdio: "ignore" });
  const lines = () => (existsSync(log) ? readFileSync(log, "utf8").trim().split("\n") : []);
  await expect.poll(() => lines().length, STARTING).toBe(4);
  const [first, , second] = lines();
  expect(Number(first)).toBe(host.pid);
  expect(lines().filter((line) => line === "quit")).toHaveLength(2);
  await expect.poll(() => isGone(Number(second)), STARTING).toBe(true);
  rmSync(again.folder, { recursive: true, force: true });
});
