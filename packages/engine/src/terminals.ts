import { type ChildProcess, execFile, spawn } from "node:child_process";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { Pty } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { type WebSocket, WebSocketServer } from "ws";
import { commandEnvironment } from "./environment";
import { type Guard, HttpError, parseAddress, type Routes } from "./http";
import type { EventHub } from "./hub";
import { createID } from "./ids";

/** How much of the earlier output a window gets when it connects. */
const KEPT_OUTPUT_BYTES = 256 * 1024;
const MAX_WAITING_BYTES = 1024 * 1024;
const MAX_INPUT_BYTES = 4 * 1024 * 1024;
/** Begins with the name of the terminal's device, which resizing needs; it is never shown. Any shell understands this. */
const COMMAND = 'echo device:; tty; exec "$SHELL" -i';
/** Not only at the beginning of the output: the shell may print a warning first. */
const DEVICE_LINES = /^device:\r?\n(.*)\r?\n/m;
/**
 * The system's own program that runs a command in a real terminal. On macOS it refuses a socket, which is what Node.js
 * gives it to read from, but takes a pipe.
 */
const PROGRAM: readonly [string, ...string[]] =
  process.platform === "darwin"
    ? ["bash", "-c", 'exec script -q /dev/null sh -c "$0" < <(exec cat)', COMMAND]
    : ["script", "-qefc", COMMAND, "/dev/null"];

interface Terminal {
  record: Pty;
  directory: string;
  child: ChildProcess;
  device: string | undefined;
  size: { rows: number; cols: number };
  output: Buffer[];
  outputBytes: number;
  sockets: Set<WebSocket>;
}

export interface Terminals {
  routes: Routes;
  /** Answers a WebSocket request. */
  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  endAll(): void;
}

function setSize({ device, size }: Terminal): void {
  if (device === undefined) return;
  const option = process.platform === "darwin" ? "-f" : "-F";
  execFile("stty", [option, device, "rows", String(size.rows), "cols", String(size.cols)], (error) => {
    if (error) console.error("A terminal could not be resized:", error.message);
  });
}

/** Without its terminal a shell ends, and so do its jobs in the background. Any gentler signal would end it alone. */
const hangUp = ({ child }: Terminal) => child.kill("SIGKILL");

/** Real shells in real terminals, without native code of our own. */
export function createTerminals(hub: EventHub, guard: Guard): Terminals {
  const terminals = new Map<string, Terminal>();
  const server = new WebSocketServer({ noServer: true, maxPayload: MAX_INPUT_BYTES });

  function show(terminal: Terminal, data: Buffer): void {
    terminal.output.push(data);
    terminal.outputBytes += data.length;
    while (terminal.outputBytes > KEPT_OUTPUT_BYTES) terminal.outputBytes -= terminal.output.shift()?.length ?? 0;
    for (const socket of terminal.sockets) socket.send(data, () => holdBack(terminal));
    holdBack(terminal);
  }

  /** A program that prints faster than a window reads has to wait, as in any terminal. */
  function holdBack({ child, sockets }: Terminal): void {
    const isFull = [...sockets].some(({ bufferedAmount }) => bufferedAmount > MAX_WAITING_BYTES);
    if (isFull) child.stdout?.pause();
    else child.stdout?.resume();
  }

  function start(directory: string, title: string | undefined): Pty {
    const id = createID("pty");
    const record: Pty = { id, status: "running", ...(title === undefined ? {} : { title }) };
    const [program, ...args] = PROGRAM;
    const child = spawn(program, args, {
      cwd: directory,
      env: { SHELL: "/bin/sh", ...commandEnvironment(), TERM: "xterm-256color", COLORTERM: "truecolor" },
      stdio: ["pipe", "pipe", "pipe"],
    });
    const size = { rows: 24, cols: 80 };
    const terminal: Terminal = {
      record,
      directory,
      child,
      device: undefined,
      size,
      output: [],
      outputBytes: 0,
      sockets: new Set(),
    };
    let head = "";
    child.stdout?.on("data", (data: Buffer) => {
      if (terminal.device !== undefined) return show(terminal, data);
      head += data.toString("latin1");
      const [lines, device] = DEVICE_LINES.exec(head) ?? [];
      if (lines === undefined || device === undefined) return;
      terminal.device = device.trim();
      setSize(terminal);
      show(terminal, Buffer.from(head.replace(lines, ""), "latin1"));
    });
    child.stderr?.on("data", (data: Buffer) => show(terminal, data));
    // The shell may end while its input is still being written.
    child.stdin?.on("error", () => {});
    child.once("error", ({ message }) => {
      const reason = process.platform === "win32" ? "the stand-in engine has none on Windows" : message;
      show(terminal, Buffer.from(`No terminal: ${reason}\r\n`));
    });
    child.once("close", () => {
      // The shell never got a terminal: what was printed so far says why.
      if (terminal.device === undefined) show(terminal, Buffer.from(head, "latin1"));
      record.status = "exited";
      for (const socket of terminal.sockets) socket.close(1000);
      hub.publish(directory, "pty.exited", { id });
    });
    terminals.set(id, terminal);
    hub.publish(directory, "pty.created", { info: record });
    return record;
  }

  function find(id: string | undefined): Terminal {
    const terminal = terminals.get(id ?? "");
    if (!terminal) throw new HttpError(404, "Terminal not found");
    return terminal;
  }

  function follow(terminal: Terminal, socket: WebSocket): void {
    if (terminal.outputBytes > 0) {
      const output = Buffer.concat(terminal.output);
      // The kept output may begin inside a character.
      const start = output.findIndex((byte) => (byte & 0xc0) !== 0x80);
      socket.send(output.subarray(Math.max(0, start)));
    }
    if (terminal.record.status === "exited") {
      socket.close(1000);
      return;
    }
    terminal.sockets.add(socket);
    socket.on("message", (data) => terminal.child.stdin?.write(data.toString()));
    socket.on("close", () => {
      terminal.sockets.delete(socket);
      holdBack(terminal);
    });
    socket.on("error", () => socket.terminate());
  }

  return {
    routes: {
      "GET /pty": ({ directory }) =>
        [...terminals.values()].filter((terminal) => terminal.directory === directory).map(({ record }) => record),
      "POST /pty": ({ directory, body }) => start(directory, typeof body.title === "string" ? body.title : undefined),
      "PUT /pty/:id": ({ params, body }) => {
        const terminal = find(params.id);
        const { rows, cols } = asPlainRecord(body.size) ?? {};
        const fits = (value: unknown): value is number =>
          Number.isInteger(value) && Number(value) > 0 && Number(value) < 10_000;
        if (!fits(rows) || !fits(cols)) throw new HttpError(400, "size must hold rows and cols");
        terminal.size = { rows, cols };
        setSize(terminal);
        return terminal.record;
      },
      "DELETE /pty/:id": ({ params }) => {
        const terminal = find(params.id);
        terminals.delete(terminal.record.id);
        hangUp(terminal);
        hub.publish(terminal.directory, "pty.deleted", { id: terminal.record.id });
        return true;
      },
    },
    connect(request, socket, head) {
      const refuse = (status: string) => socket.end(`HTTP/1.1 ${status}\r\nconnection: close\r\n\r\n`);
      socket.on("error", () => socket.destroy());
      let url: URL;
      try {
        url = parseAddress(request.url);
      } catch {
        refuse("400 Bad Request");
        return;
      }
      const refusal = guard.refusal(request, url, "socket");
      const terminal = terminals.get(/^\/pty\/([^/]+)\/connect$/.exec(url.pathname)?.[1] ?? "");
      if (refusal) refuse(`${refusal.status} Refused`);
      else if (!terminal) refuse("404 Not Found");
      else server.handleUpgrade(request, socket, head, (opened) => follow(terminal, opened));
    },
    endAll() {
      for (const terminal of terminals.values()) hangUp(terminal);
    },
  };
}
