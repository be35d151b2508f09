import { type ChildProcess, type ForkOptions, fork } from "node:child_process";
import { isRunning } from "./programs";
import { type FromHost, type ShellTest, shellTestOver, type ToHost } from "./test-channel";

export interface TestRun {
  /** Address of the browser with the application's windows, once the first one opens; for `chromium.connectOverCDP` */
  address(): Promise<string>;
  /** The same of the guests' browser, once one runs */
  guestsAddress(): Promise<string>;
  readonly shell: ShellTest;
  /** The application started again after `relaunch()`: that run, with its own addresses */
  relaunched(): Promise<TestRun>;
  /** Ends the application in its usual order, and everything that it has started */
  stop(): Promise<void>;
  /** Resolves with the host's exit status; null when it was killed */
  readonly ended: Promise<number | null>;
  /** The host */
  readonly process: ChildProcess;
  /** What the host has printed so far */
  output(): string;
}

/** Longer than the application itself waits for a browser that hangs. */
const STOP_WAIT_MS = 90_000;

/** Starts the host's built main file as a test run: headless or on the display, with a debugging port for the test. */
export function startForTest(
  entry: string,
  env: NodeJS.ProcessEnv = {},
  user: Pick<ForkOptions, "uid" | "gid"> = {},
): TestRun {
  const host = fork(entry, [], {
    env: { ...process.env, ...env, OSTREL_SHELL_TEST: "1" },
    execArgv: [],
    ...user,
    stdio: ["ignore", "pipe", "pipe", "ipc"],
  });
  let output = "";
  for (const stream of [host.stdout, host.stderr]) {
    stream?.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
  }
  const ended = new Promise<number | null>((resolve) => {
    host.on("exit", (status) => resolve(status));
    host.on("error", () => resolve(null));
  });

  const browsers = new Set<number>();
  const asked = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const address = once<string>();
  const guestsAddress = once<string>();
  let wantsAgain = false;
  host.on("message", (message: FromHost) => {
    if (message.shellTest === "address") {
      browsers.add(message.pid);
      (message.guests ? guestsAddress : address).resolve(message.address);
    } else if (message.shellTest === "relaunch") wantsAgain = true;
    else if (message.shellTest === "reply") {
      const waiting = asked.get(message.id);
      asked.delete(message.id);
      if (message.error === undefined) waiting?.resolve(message.value);
      else waiting?.reject(new Error(message.error));
    }
  });
  void ended.then((status) => {
    const error = new Error(`The host has ended with ${status}\n${output}`);
    for (const { reject } of asked.values()) reject(error);
    address.reject(error);
    guestsAddress.reject(error);
  });

  let lastId = 0;
  const shell = shellTestOver(
    (name, values) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        asked.set(lastId, { resolve, reject });
        host.send({ shellTest: name, id: lastId, values } satisfies ToHost, (error) => error && reject(error));
      }),
  );

  async function stop(): Promise<void> {
    host.kill("SIGTERM");
    const timer = setTimeout(() => host.kill("SIGKILL"), STOP_WAIT_MS);
    await ended;
    clearTimeout(timer);
    // The browsers end when their pipe closes; only then are their profiles free.
    while ([...browsers].some(isRunning)) await new Promise((resolve) => setTimeout(resolve, 10));
  }

  return {
    address: () => address.promise,
    guestsAddress: () => guestsAddress.promise,
    shell,
    async relaunched() {
      await ended;
      if (!wantsAgain) throw new Error("The application has ended without starting again");
      return startForTest(entry, env, user);
    },
    stop,
    ended,
    process: host,
    output: () => output,
  };
}

function once<T>() {
  let resolve: (value: T) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const promise = new Promise<T>((yes, no) => {
    resolve = yes;
    reject = no;
  });
  // Without anybody who awaits it, a failure would be an unhandled rejection.
  promise.catch(() => {});
  return { promise, resolve, reject };
}
