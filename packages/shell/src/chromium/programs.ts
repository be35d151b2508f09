import { type ChildProcess, spawn } from "node:child_process";

export interface Ended {
  /** Null: it was killed, or couldn't be started */
  status: number | null;
  output: string;
}

const running = new Set<ChildProcess>();
// Dialogs and notices are programs of their own. They end with the host, since nothing else reacts to an answer.
process.on("exit", () => {
  for (const child of running) child.kill();
});

/**
 * Runs a program of the desktop, without a command shell, and gives what it has printed. It ends with this process at
 * the latest.
 */
export function runProgram(program: string, args: readonly string[]): Promise<Ended> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"] });
    running.add(child);
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    const end = (status: number | null) => {
      running.delete(child);
      resolve({ status, output });
    };
    child.on("error", () => end(null));
    child.on("close", end);
  });
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return error instanceof Error && "code" in error && error.code === "EPERM";
  }
}
