import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import type { ShellRecord } from "@ostrel/protocol/engine";
import { commandEnvironment } from "./environment";
import { HttpError, type Routes } from "./http";
import type { EventHub } from "./hub";
import { createID } from "./ids";
import type { Session, Store } from "./store";

const KILL_DELAY_MS = 2_000;
/** The program itself must end soon after it was told to. */
const EXIT_LIMIT_MS = 1_500;
const isWindows = process.platform === "win32";

/** Signals a command and everything that it started; on Windows, which has no signals, it ends them. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  if (isWindows) {
    spawn("taskkill", ["/pid", String(child.pid), "/t", "/f"], { stdio: "ignore", windowsHide: true })
      .once("error", () => child.kill())
      // What a command that has ended left running with "start" can't be found any more, but still holds its output.
      .once("close", () => {
        for (const stream of [child.stdout, child.stderr]) stream?.destroy();
      });
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch {
    // The group has ended by itself.
  }
}

interface Shell {
  record: ShellRecord;
  directory: string;
  child: ChildProcess;
}

export interface Shells {
  /** Runs a command line to its end and gives its exit code. The signal ends it with everything that it started. */
  run(command: string, directory: string, signal: AbortSignal, onText: (text: string) => void): Promise<number>;
  /** Starts a command that outlives the turn. */
  start(session: Session, command: string, description: string | undefined): Promise<ShellRecord & { pid: number }>;
  /** Ends the background commands of a session. */
  endOf(sessionID: string): void;
  endAll(): Promise<void>;
  routes: Routes;
}

export function createShells(store: Store, hub: EventHub): Shells {
  const shells = new Map<string, Shell>();

  /** All commands that run now, in a turn or in the background. */
  const running = new Set<ChildProcess>();
  let closing = false;

  /** In a process group of its own; its output comes as text, whole characters only. */
  function launch(command: string, directory: string, onText: (text: string) => void): ChildProcess {
    const shell = isWindows ? "cmd.exe" : (process.env.SHELL ?? "/bin/sh");
    // Windows' own commands would print in the system's old code page.
    const args = isWindows ? ["/d", "/s", "/c", `"chcp 65001 >nul & ${command}"`] : ["-c", command];
    const child = spawn(shell, args, {
      cwd: directory,
      env: commandEnvironment(),
      stdio: ["ignore", "pipe", "pipe"],
      // On Windows all that it starts would open windows.
      detached: !isWindows,
      windowsHide: true,
      windowsVerbatimArguments: true,
    });
    running.add(child);
    child.once("close", () => running.delete(child)).once("error", () => running.delete(child));
    for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", onText);
    return child;
  }

  function end(child: ChildProcess): void {
    signalGroup(child, "SIGTERM");
    setTimeout(() => running.has(child) && signalGroup(child, "SIGKILL"), KILL_DELAY_MS).unref();
  }

  function stop({ record, child }: Shell, termination: "user" | "session"): void {
    if (record.status !== "running") return;
    record.status = "killed";
    record.termination = termination;
    end(child);
  }

  return {
    run(command, directory, signal, onText) {
      return new Promise((resolve, reject) => {
        signal.throwIfAborted();
        // Once the program is ending, a turn gets no further: after the restart its call reads as cut off.
        if (closing) return;
        const child = launch(command, directory, onText);
        const onAbort = () => end(child);
        signal.addEventListener("abort", onAbort, { once: true });
        child.once("error", reject).once("close", (code) => {
          signal.removeEventListener("abort", onAbort);
          if (!closing) resolve(code ?? 1);
        });
      });
    },
    async start(session, command, description) {
      const { id: sessionID, directory } = session.info;
      const id = createID("sh");
      const child = launch(command, directory, (delta) => hub.publish(directory, "shell.output", { id, delta }));
      await new Promise((resolve, reject) => child.once("spawn", resolve).once("error", reject));
      const record: ShellRecord = {
        id,
        sessionID,
        type: "shell",
        command,
        status: "running",
        startedAt: Date.now(),
        ...(description === undefined ? {} : { description }),
      };
      shells.set(id, { record, directory, child });
      hub.publish(directory, "shell.started", { info: record });
      child.once("close", (code) => {
        if (record.status === "running") record.status = "exited";
        if (code !== null) record.exitCode = code;
        record.exitedAt = Date.now();
        const { status, exitCode, termination } = record;
        hub.publish(directory, "shell.exited", {
          id,
          sessionID,
          status,
          ...(exitCode === undefined ? {} : { exitCode }),
          ...(termination === undefined ? {} : { termination }),
        });
        hub.publish(directory, "file.edited", {});
      });
      return { ...record, pid: child.pid ?? 0 };
    },
    endOf(sessionID) {
      for (const shell of shells.values()) if (shell.record.sessionID === sessionID) stop(shell, "session");
    },
    async endAll() {
      closing = true;
      for (const child of running) signalGroup(child, "SIGTERM");
      const limit = Date.now() + EXIT_LIMIT_MS;
      while (running.size > 0 && Date.now() < limit) await wait(20);
      for (const child of running) signalGroup(child, "SIGKILL");
    },
    routes: {
      "GET /shell": ({ directory }) =>
        [...shells.values()].filter((shell) => shell.directory === directory).map((shell) => shell.record),
      "DELETE /shell/:id": ({ params }) => {
        const shell = shells.get(params.id ?? "");
        if (!shell || !store.sessions.has(shell.record.sessionID)) throw new HttpError(404, "Command not found");
        stop(shell, "user");
        return true;
      },
    },
  };
}
