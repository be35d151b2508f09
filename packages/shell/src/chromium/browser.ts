import { type ChildProcess, spawn } from "node:child_process";
import { Duplex, type Readable, type Writable } from "node:stream";
import type { Stop } from "../port";
import type { Commands, Events, TargetInfo } from "./protocol";

/** A conversation with the browser itself or with one of its targets. */
export interface Session {
  send<M extends keyof Commands>(method: M, ...params: ParamsOf<M>): Promise<Commands[M][1]>;
  /** Sends a command whose failure doesn't matter: it fails only when the target has gone, which `ended` tells. */
  tell<M extends keyof Commands>(method: M, ...params: ParamsOf<M>): void;
  /** Any command of the protocol, for callers from outside this adapter. */
  command(method: string, params: object): Promise<unknown>;
  on<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): Stop;
  readonly ended: Promise<void>;
}
type ParamsOf<M extends keyof Commands> = Commands[M][0] extends undefined ? [] : [params: Commands[M][0]];

export interface Browser extends Session {
  readonly pid: number | undefined;
  readonly running: boolean;
  /** It has ended with an error, or couldn't be started at all */
  readonly failed: boolean;
  /** Called for each target below the browser or below a session, while the target still waits to be resumed. */
  onTarget(take: (session: Session, target: TargetInfo, parent: Session) => void): void;
  /** Asks it to close, and ends it when it doesn't. */
  close(): Promise<void>;
}

/** Another user than the host's own, to run a program as. */
export interface ProgramUser {
  uid: number;
  gid: number;
  env: NodeJS.ProcessEnv;
}

/** Long, since a browser that is killed while it closes loses what its pages have just stored. */
export const CLOSE_GRACE_MS = 30_000;
/** Exit status of a browser that finds its profile in use by another one. */
const PROFILE_IN_USE = 21;

interface Reply {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}
interface Asked {
  sessionId: string;
  method: string;
  resolve(value: unknown): void;
  reject(error: Error): void;
}
interface OpenSession extends Session {
  receive(event: string, value: unknown): void;
  end(): void;
}

/** Starts a browser and talks to it through two pipes. It ends by itself when this process does. */
export function startBrowser(program: string, args: readonly string[], user?: ProgramUser): Browser {
  const child = spawn(program, args, { ...user, stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] });
  const { toBrowser, fromBrowser } = pipesOf(child);
  const sessions = new Map<string, OpenSession>();
  const waiting = new Map<number, Asked>();
  let lastId = 0;
  let running = true;
  let failed = false;
  let takeTarget: Parameters<Browser["onTarget"]>[0] = () => {};

  function request(sessionId: string, method: string, params?: object): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!running) return reject(new Error("The browser has ended"));
      lastId += 1;
      waiting.set(lastId, { sessionId, method, resolve, reject });
      toBrowser.write(`${JSON.stringify({ id: lastId, method, params, ...(sessionId && { sessionId }) })}\0`);
    });
  }

  function openSession(id: string): OpenSession {
    const listeners = new Map<string, Set<(value: never) => void>>();
    let end = () => {};
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    // Cast without a check: only Chromium writes to this pipe, and `protocol.ts` follows the protocol's description.
    const send: Session["send"] = (method, ...[params]) => request(id, method, params) as Promise<never>;
    const session: OpenSession = {
      send,
      tell: (method, ...params) => void send(method, ...params).catch(() => {}),
      command: (method, params) => request(id, method, params),
      on(event, listener) {
        const known = listeners.get(event) ?? new Set();
        listeners.set(event, known.add(listener));
        return () => known.delete(listener);
      },
      ended,
      receive(event, value) {
        for (const listener of [...(listeners.get(event) ?? [])]) {
          try {
            listener(value as never);
          } catch (error) {
            // Thrown outside of this loop: the error is reported, and the other listeners and messages still get their
            // turn.
            setImmediate(() => {
              throw error;
            });
          }
        }
      },
      end() {
        sessions.delete(id);
        // Chromium never answers what a target was still working on when it went.
        for (const [key, asked] of waiting) {
          if (asked.sessionId !== id) continue;
          waiting.delete(key);
          asked.reject(new Error(running ? "The page is gone" : "The browser has ended"));
        }
        end();
      },
    };
    sessions.set(id, session);
    return session;
  }

  const root = openSession("");

  function receive(message: Reply): void {
    if (message.id !== undefined) {
      const asked = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) asked?.reject(new Error(`${asked.method}: ${message.error.message}`));
      else asked?.resolve(message.result);
      return;
    }
    const session = sessions.get(message.sessionId ?? "");
    if (!session || !message.method) return;
    if (message.method === "Target.attachedToTarget") {
      const { sessionId, targetInfo } = message.params as Events["Target.attachedToTarget"];
      takeTarget(openSession(sessionId), targetInfo, session);
    } else if (message.method === "Target.detachedFromTarget") {
      sessions.get((message.params as Events["Target.detachedFromTarget"]).sessionId)?.end();
    }
    session.receive(message.method, message.params);
  }

  let rest: Buffer[] = [];
  fromBrowser.on("data", (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const text = Buffer.concat([...rest, data.subarray(start, end)]).toString();
      rest = [];
      start = end + 1;
      receive(JSON.parse(text));
    }
    if (start < data.length) rest.push(data.subarray(start));
  });

  function finish(): void {
    if (!running) return;
    running = false;
    for (const session of [...sessions.values()]) session.end();
  }
  // The pipe closes before the process exits, also when that was killed. Without a pipe the browser counts as ended.
  fromBrowser.on("close", finish);
  for (const stream of [toBrowser, fromBrowser]) stream.on("error", finish);
  const exited = new Promise<void>((resolve) => {
    child.on("exit", (status) => {
      failed = status !== 0 && status !== PROFILE_IN_USE;
      resolve();
    });
    child.on("error", () => {
      failed = true;
      resolve();
    });
  });
  void exited.then(finish);

  return {
    ...root,
    pid: child.pid,
    get running() {
      return running;
    },
    get failed() {
      return failed;
    },
    onTarget(take) {
      takeTarget = take;
    },
    async close() {
      root.tell("Browser.close");
      const timer = setTimeout(() => child.kill("SIGKILL"), CLOSE_GRACE_MS);
      await exited;
      clearTimeout(timer);
    },
  };
}

function pipesOf(child: ChildProcess): { toBrowser: Writable; fromBrowser: Readable } {
  const [, , , toBrowser, fromBrowser] = child.stdio;
  if (!(toBrowser instanceof Duplex) || !(fromBrowser instanceof Duplex)) throw new Error("The browser has no pipes");
  return { toBrowser, fromBrowser };
}
