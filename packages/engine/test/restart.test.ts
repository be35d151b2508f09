import { spawn, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import { openSession } from "./session";
import { startEngine } from "./standin";
import { makeFolder } from "./workspace";

async function makeHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), "ostrel-home-"));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  return home;
}

test.each(["SIGKILL", "SIGTERM"] as const)(
  "after %s in a turn it comes back with everything written before",
  async (signal) => {
    const home = await makeHome();
    const directory = makeFolder({ "a.txt": "one\n" });
    const first = await startEngine({ home });
    const session = await openSession(first, await first.events(), directory);
    const { id } = session;
    await session.trust();
    await session.prompt("edit a.txt: one -> two");
    await session.ended();
    // The command ends with the test's folder, since a killed engine can't end it.
    await session.prompt("read a.txt\nrun touch begun; while [ -e begun ]; do sleep 0.2; done\nwrite late.txt: x");
    await session.prompt("this one waits");
    await expect.poll(() => existsSync(join(directory, "begun"))).toBe(true);
    await session.call("PATCH", "", { title: "Work" });
    await session.call("POST", "/ultra", { enabled: true });
    const before = await first.request<MessageEntry[]>("GET", `/session/${id}/message`);
    await first.kill(signal);

    const second = await startEngine({ home });
    onTestFinished(() => second.stop());
    const after = await second.request<MessageEntry[]>("GET", `/session/${id}/message`);
    const cutOff = after.pop();
    expect(after.map(({ info, parts }) => [info.id, parts.length])).toEqual(
      before.map(({ info, parts }) => [info.id, parts.length]),
    );
    const waiting = before.findLast(({ info }) => info.role === "user")?.info.id;
    expect(cutOff?.info).toMatchObject({ parentID: waiting, error: { name: "UnknownError" } });
    const tools = after.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "tool" ? [part.state] : [])));
    expect(tools).toMatchObject([
      { status: "completed" },
      { status: "completed", output: expect.stringContaining("00001| two") },
      { status: "error", error: "Tool execution aborted" },
    ]);
    const unfinished = after.filter(({ info }) => info.role === "assistant" && info.time.completed === undefined);
    expect(unfinished).toEqual([]);
    expect(await second.request("GET", "/session/status", { directory })).toEqual({});
    expect(await second.request("GET", `/session/${id}`)).toMatchObject({ title: "Work", ultraMode: true });
    expect(existsSync(join(directory, "late.txt"))).toBe(false);
  },
);

test("an unreadable session file is left alone and hides no other session", async () => {
  const home = await makeHome();
  const directory = makeFolder();
  const first = await startEngine({ home });
  await first.request("POST", "/session", { directory, body: {} });
  await first.kill("SIGTERM");
  const folder = join(home, ".local/share/orvane/standin/sessions");
  await writeFile(join(folder, "ses_broken.json"), '{"info":');

  const second = await startEngine({ home });
  onTestFinished(() => second.stop());
  expect(await second.request("GET", "/session", { directory })).toHaveLength(1);
  expect(await readdir(folder)).toContain("ses_broken.json");
});

test("a prompt that a full disk refuses changes nothing, one that was just stored survives a crash", async () => {
  const home = await makeHome();
  const directory = makeFolder();
  const first = await startEngine({ home });
  const events = await first.events();
  const session = await openSession(first, events, directory);
  await session.prompt([{ say: "The reply" }]);
  await session.ended();
  const [{ info: taken }] = (await session.messages()) as [MessageEntry];
  await session.call("POST", "/revert", { messageID: taken.id });
  const before = [await session.messages(), await session.call("GET", "")];
  const folder = join(home, ".local/share/orvane/standin/sessions");
  await rename(folder, `${folder}.away`);
  const heard = events.all.length;
  await expect(session.prompt("Instead", { messageID: "msg_refused" })).rejects.toThrow("could not be stored");
  expect([await session.messages(), await session.call("GET", "")]).toEqual(before);
  expect(events.all).toHaveLength(heard);
  await rename(`${folder}.away`, folder);
  await first.kill();

  const file = join(folder, `${session.id}.json`);
  const parts = [{ id: "prt_1", sessionID: session.id, messageID: "msg_stored", type: "text", text: "Instead" }];
  const info = { id: "msg_stored", sessionID: session.id, role: "user", time: { created: 1 } };
  await writeFile(file, JSON.stringify({ ...JSON.parse(await readFile(file, "utf8")), arriving: [{ info, parts }] }));
  const second = await startEngine({ home });
  onTestFinished(() => second.stop());
  const after = await second.request<MessageEntry[]>("GET", `/session/${session.id}/message`);
  expect(after).toMatchObject([{ info: { id: "msg_stored" }, parts }, { info: { error: { name: "UnknownError" } } }]);
});

test("told to end, it ends with all that it started", async () => {
  const directory = makeFolder();
  const engine = await startEngine();
  const session = await openSession(engine, await engine.events(), directory);
  await session.trust();
  await session.prompt("watch trap '' TERM; echo $$ > pid; while true; do sleep 0.1; done");
  await session.ended();
  await expect.poll(() => readFile(join(directory, "pid"), "utf8").catch(() => "")).not.toBe("");
  const pid = Number(await readFile(join(directory, "pid"), "utf8"));
  await engine.stop();
  expect(engine.process.exitCode).toBe(0);
  // No such process, or a zombie that its parent hasn't collected yet.
  const state = () => spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout.trim();
  await expect.poll(state).toMatch(/^(Z.*)?$/);
  expect(engine.output()).toBe(`listening on ${engine.url}\n`);
});

test("without its host it ends, although a subagent still waits for a permission", async () => {
  const host = spawn("sleep", ["600"]);
  onTestFinished(() => void host.kill());
  const engine = await startEngine({ env: { ORVANE_OWNER_PID: String(host.pid) } });
  onTestFinished(() => engine.stop());
  const session = await openSession(engine, await engine.events(), makeFolder());
  await session.prompt("delegate run true");
  await session.next("permission.asked");
  host.kill("SIGKILL");
  await expect.poll(() => engine.process.exitCode).toBe(0);
});

test("tests can make it start wrongly, crash and ignore its end", async () => {
  await expect(startEngine({ testOptions: { exit: "before", text: "out of memory" } })).rejects.toThrow(
    "out of memory",
  );
  const engine = await startEngine({ testOptions: { ignoreTerm: true, version: "9.9.9" } });
  expect(await engine.request("GET", "/global/health")).toMatchObject({ version: "9.9.9" });
  engine.process.kill("SIGTERM");
  expect(await engine.request("GET", "/global/health")).toMatchObject({ healthy: true });

  const directory = makeFolder();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  await engine.steps([{ say: "Now", cps: 0 }, { exit: 7 }], id);
  const ended = new Promise((resolve) => engine.process.once("exit", resolve));
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "x" }] } });
  expect(await ended).toBe(7);
  await rm(engine.home, { recursive: true, force: true });
});
