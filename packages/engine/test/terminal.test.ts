import { statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type StandIn, startEngine } from "./standin";
import { makeFolder } from "./workspace";

let engine: StandIn;

beforeAll(async () => {
  engine = await startEngine({ env: { SHELL: "/bin/sh", PS1: "\u001b[32mready\u001b[0m " } });
});
afterAll(() => engine.stop());

function connect(id: string, server = engine, password = server.password) {
  const query = new URLSearchParams({ directory: "/", password });
  const socket = new WebSocket(`${server.url.replace("http", "ws")}/pty/${id}/connect?${query}`);
  let output = "";
  socket.on("message", (data) => {
    output += data.toString();
  });
  const closed = new Promise<number>((resolve) => socket.once("close", resolve));
  return {
    socket,
    closed,
    output: () => output,
    shows: (text: string | RegExp) => expect.poll(() => output).toMatch(text),
  };
}

test("a terminal has a prompt with colours, a size, Ctrl+C and an end", async () => {
  const directory = makeFolder();
  const { id } = await engine.request<{ id: string }>("POST", "/pty", { directory, body: { title: "Work" } });
  const events = await engine.events();
  const terminal = connect(id);
  await terminal.shows("\u001b[32mready");
  expect(terminal.output()).not.toContain("/dev/");
  const type = (text: string) => terminal.socket.send(text);

  await engine.request("PUT", `/pty/${id}`, { directory, body: { size: { rows: 40, cols: 123 } } });
  await expect
    .poll(() => {
      type("stty size; pwd; env | grep -c ORVANE_SERVER_PASSWORD\r");
      return terminal.output();
    })
    .toMatch(new RegExp(`40 123\\r\\n${directory}\\r\\n0\\r\\n`));

  // It must run: a shell that still reads would throw away what comes after Ctrl+C.
  type("sh -c 'echo begun; exec sleep 100'\r");
  await terminal.shows("begun\r\n");
  type("\u0003echo after-$((40 + 2))\r");
  await terminal.shows("after-42");

  const second = connect(id);
  await second.shows("after-42");
  type("exit\r");
  expect(await terminal.closed).toBe(1000);
  await second.closed;
  await events.next("pty.exited", (properties) => properties.id === id);
  expect(await engine.request("GET", "/pty", { directory })).toEqual([{ id, title: "Work", status: "exited" }]);
});

test("a terminal has its size although the shell begins with a warning, which is shown", async () => {
  const shell = join(makeFolder(), "shell");
  writeFileSync(shell, '#!/bin/sh\necho "warning: 区域设置" >&2\nexec /bin/sh "$@"\n', { mode: 0o755 });
  const own = await startEngine({ env: { SHELL: shell, PS1: "ready " } });
  onTestFinished(() => own.stop());
  const directory = makeFolder();
  const { id } = await own.request<{ id: string }>("POST", "/pty", { directory, body: {} });
  await own.request("PUT", `/pty/${id}`, { directory, body: { size: { rows: 40, cols: 123 } } });
  const terminal = connect(id, own);
  await terminal.shows(/warning: 区域设置\r\nwarning: 区域设置\r\nready /);
  terminal.socket.send("stty size\r");
  await terminal.shows("40 123");
});

test("on macOS a terminal reads from no socket, which the system's program refuses there", async () => {
  const programs = makeFolder();
  const script = "#!/bin/sh\n[ -S /dev/stdin ] && exit 1\necho device:\necho /dev/null\nexec cat\n";
  writeFileSync(join(programs, "script"), script, { mode: 0o755 });
  const platform = "data:text/javascript,Object.defineProperty(process,'platform',{value:'darwin'})";
  const env = { PATH: `${programs}:${process.env.PATH}`, NODE_OPTIONS: `--import=${platform}` };
  const own = await startEngine({ env });
  onTestFinished(() => own.stop());
  const { id } = await own.request<{ id: string }>("POST", "/pty", { directory: makeFolder(), body: {} });
  const terminal = connect(id, own);
  terminal.socket.once("open", () => terminal.socket.send("typed"));
  await terminal.shows("typed");
});

test("a program that prints without end waits for a window that doesn't read, and Ctrl+C ends it", async () => {
  const directory = makeFolder({ progress: "" });
  const { id } = await engine.request<{ id: string }>("POST", "/pty", { directory, body: {} });
  const terminal = connect(id);
  await terminal.shows("ready");
  terminal.socket.pause();
  terminal.socket.send("sh -c 'while :; do yes | head -c 500000; echo >> progress; done'\r");
  let before = 0;
  const waits = () => {
    const { size } = statSync(join(directory, "progress"));
    const rests = size > 0 && size === before;
    before = size;
    return rests;
  };
  await expect.poll(waits, { interval: 1_000 }).toBe(true);
  terminal.socket.resume();
  terminal.socket.send("\u0003");
  await terminal.shows(/\^C\r\n[^y]*ready/);
  terminal.socket.send("echo after-$((40 + 2))\r");
  await terminal.shows("after-42");
});

test("a closed terminal ends what runs in its background", async () => {
  const own = await startEngine({ env: { SHELL: "/bin/bash", HOME: makeFolder() } });
  onTestFinished(() => own.stop());
  const directory = makeFolder();
  const { id } = await own.request<{ id: string }>("POST", "/pty", { directory, body: {} });
  const terminal = connect(id, own);
  terminal.socket.once("open", () => terminal.socket.send("sleep 1000 & echo job-$!\r"));
  await terminal.shows(/job-\d+/);
  const job = Number(/job-(\d+)/.exec(terminal.output())?.[1]);
  await own.request("DELETE", `/pty/${id}`, { directory });
  await vi.waitFor(() => expect(() => process.kill(job, 0)).toThrow("ESRCH"), 5_000);
});

test("a terminal needs the password", async () => {
  const { id } = await engine.request<{ id: string }>("POST", "/pty", { directory: makeFolder(), body: {} });
  const { socket } = connect(id, engine, "wrong");
  const error = await new Promise<Error>((resolve) => socket.once("error", resolve));
  expect(error.message).toContain("401");
});
