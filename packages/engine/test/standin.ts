import { type ChildProcess, spawn } from "node:child_process";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { EngineEventProperties, EngineEventType, KnownEngineEvent, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { createSseFrameSplitter, encodeDirectoryHeader, readFrameData } from "@ostrel/protocol/wire";
import { bundleEngine } from "../scripts/build.mjs";
import type { LoggedRequest, TestOptions } from "../src/control";
import type { Step } from "../src/steps";

/** These only end a wait that would never end, with a better message than the test's own limit gives. */
const START_LIMIT_MS = 45_000;
const EVENT_LIMIT_MS = 30_000;

/** Bundled once, the program starts several times faster than from its sources. */
let bundle: Promise<string> | undefined;

export interface StartOptions {
  env?: Record<string, string>;
  testOptions?: TestOptions;
  /** A folder to use as home again; by default a fresh one that `stop` removes. */
  home?: string;
  /** "" starts it without a password. */
  password?: string;
  port?: number;
}

/** An answer of the engine to be given by a test in place of its own. */
interface Rule {
  /** "GET /session/*\/message"; one star stands for any part of a name. */
  route: string;
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
  delayMs?: number;
  /** Hangs up before or after doing what was asked. */
  drop?: "before" | "after";
  times?: number;
}

interface RequestOptions {
  directory?: string;
  body?: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

export interface StandInEvent {
  directory?: string;
  payload: KnownEngineEvent;
}

/** Everything that the event stream has sent since it was opened. */
export interface EventLog {
  readonly all: StandInEvent[];
  /** The properties of the first event of this type, from position `from` on, that fits. Waits until it comes. */
  next<T extends EngineEventType>(
    type: T,
    fits?: (properties: EngineEventProperties[T]) => boolean,
    from?: number,
  ): Promise<EngineEventProperties[T]>;
  close(): void;
}

export interface StandIn {
  readonly url: string;
  readonly password: string;
  readonly home: string;
  readonly process: ChildProcess;
  /** What the program has printed so far. */
  output(): string;
  /** Answers with the parsed JSON; a status outside 2xx throws "STATUS text". */
  request<T = unknown>(method: string, path: string, options?: RequestOptions): Promise<T>;
  /** The plain response, whatever its status. */
  fetch(method: string, path: string, options?: RequestOptions): Promise<Response>;
  /** Plays these steps for the next prompt, of this session or of any. */
  steps(steps: Step[], sessionID?: string): Promise<void>;
  /** Replaces all rules. */
  rules(rules: Rule[]): Promise<void>;
  /** Makes a session that holds this many messages. */
  seed(directory: string, messages: number): Promise<SessionInfo>;
  log(): Promise<LoggedRequest[]>;
  events(): Promise<EventLog>;
  /** Ends it as the host does, and removes its home unless that was given. */
  stop(): Promise<void>;
  /** Sends a signal and waits for the end; the home stays for a restart. */
  kill(signal?: NodeJS.Signals): Promise<void>;
}

/** Runs the real program on a free port of the loopback address. */
export async function startEngine(options: StartOptions = {}): Promise<StandIn> {
  const home = options.home ?? (await mkdtemp(join(tmpdir(), "ostrel-engine-")));
  const password = options.password ?? "test-password";
  const program = join(home, ".engine.mjs");
  bundle ??= bundleEngine();
  await mkdir(home, { recursive: true });
  await writeFile(program, await bundle);
  const child = spawn(
    process.execPath,
    [program, "serve", "--port", String(options.port ?? 0), "--hostname", "127.0.0.1"],
    {
      stdio: ["ignore", "pipe", "pipe"],
      env: {
        ...process.env,
        ORVANE_TEST_HOME: home,
        ORVANE_SERVER_PASSWORD: password,
        // The engine ends by itself when the tests are killed.
        ORVANE_OWNER_PID: String(process.pid),
        ORVANE_STANDIN_TEST: JSON.stringify(options.testOptions ?? {}),
        ...options.env,
      },
    },
  );
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output = (output + text).slice(-100_000);
    });
  }
  const closed = new Promise<void>((resolve) => child.once("close", () => resolve()));
  const url = await new Promise<string>((resolve, reject) => {
    const fail = () => reject(new Error(`The engine didn't start:\n${output}`));
    const timer = setTimeout(fail, START_LIMIT_MS);
    child.once("exit", fail);
    createInterface({ input: child.stdout }).on("line", (line) => {
      const found = /^listening on (http:\/\/\S+)$/.exec(line)?.[1];
      if (found === undefined) return;
      clearTimeout(timer);
      child.off("exit", fail);
      resolve(found);
    });
  }).catch(async (error) => {
    child.kill("SIGKILL");
    if (options.home === undefined) await rm(home, { recursive: true, force: true });
    throw error;
  });

  const login =
    password === "" ? {} : { authorization: `Basic ${Buffer.from(`orvane:${password}`).toString("base64")}` };

  function send(method: string, path: string, { directory, body, headers, signal }: RequestOptions = {}) {
    return fetch(url + path, {
      method,
      headers: {
        ...login,
        ...(directory === undefined ? {} : { "x-orvane-directory": encodeDirectoryHeader(directory) }),
        ...(body === undefined ? {} : { "content-type": "application/json" }),
        ...headers,
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      ...(signal ? { signal } : {}),
    });
  }

  async function request<T>(method: string, path: string, requestOptions?: RequestOptions): Promise<T> {
    const response = await send(method, path, requestOptions);
    const text = await response.text();
    if (!response.ok) throw new Error(`${response.status} ${text}`);
    return JSON.parse(text || "null");
  }

  async function kill(signal: NodeJS.Signals = "SIGKILL"): Promise<void> {
    child.kill(signal);
    await closed;
  }

  return {
    url,
    password,
    home,
    process: child,
    output: () => output,
    request,
    fetch: send,
    steps: (steps, sessionID) => request("POST", "/test/steps", { body: { steps, sessionID } }),
    rules: (rules) => request("POST", "/test/rules", { body: rules }),
    seed: (directory, messages) => request("POST", "/test/seed", { body: { directory, messages } }),
    log: () => request("GET", "/test/log"),
    events: () => openEvents(send),
    kill,
    async stop() {
      await kill("SIGTERM");
      if (options.home === undefined) await rm(home, { recursive: true, force: true });
    },
  };
}

async function openEvents(
  send: (method: string, path: string, options: RequestOptions) => Promise<Response>,
): Promise<EventLog> {
  const controller = new AbortController();
  const response = await send("GET", "/global/event", { signal: controller.signal });
  if (!response.ok || !response.body) throw new Error(`The event stream answered ${response.status}`);
  const all: StandInEvent[] = [];
  const listeners = new Set<() => void>();
  const splitter = createSseFrameSplitter();
  const read = async (body: ReadableStream<Uint8Array>) => {
    const decoder = new TextDecoder();
    for await (const chunk of body) {
      splitter.push(decoder.decode(chunk, { stream: true }), (frame) => {
        const data = readFrameData(frame, "");
        if (data !== "") all.push(JSON.parse(data));
      });
      for (const listener of listeners) listener();
    }
  };
  // The stream ends when the test closes it or the engine ends.
  read(response.body).catch(() => {});

  return {
    all,
    next(type, fits = () => true, from = 0) {
      return new Promise((resolve, reject) => {
        let position = from;
        const timer = setTimeout(() => {
          listeners.delete(look);
          const types = all.slice(from).map((event) => event.payload.type);
          reject(new Error(`The event ${type} didn't come. These did: ${types.join(", ").slice(-1_000)}`));
        }, EVENT_LIMIT_MS);
        const look = () => {
          for (; position < all.length; position += 1) {
            const payload = all[position]?.payload;
            if (!payload || !isOfType(payload, type) || !fits(payload.properties)) continue;
            clearTimeout(timer);
            listeners.delete(look);
            resolve(payload.properties);
            return;
          }
        };
        listeners.add(look);
        look();
      });
    },
    close: () => controller.abort(),
  };
}

function isOfType<T extends EngineEventType>(payload: unknown, type: T): payload is KnownEngineEvent<T> {
  return isPlainRecord(payload) && payload.type === type;
}
