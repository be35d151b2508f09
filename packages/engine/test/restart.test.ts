import { spawnSync } from "node:child_process";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import { startEngine } from "./standin";
import { makeFolder, PATIENCE } from "./workspace";

async function makeHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), "ostrel-home-"));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  return home;
}

test("killed in the middle of a turn, it comes back with everything written before", async () => {
  const home = await makeHome();
  const directory = makeFolder({ "a.txt": "one\n" });
  const first = await startEngine({ home });
  const events = await first.events();
  const { id } = await first.request<SessionInfo>("POST", "/session", { directory, body: { title: "Work" } });
  const prompt = (text: string) =>
    first.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text }] } });
  await first.request("POST", `/session/${id}/trust-mode`, { body: { active: true } });
  await prompt("edit a.txt: one -> two");
  await events.next("session.idle");
  await prompt("read a.txt\nrun echo begun > begun.txt; sleep 30");
  await prompt("this one waits");
  await expect.poll(() => readFile(join(directory, "begun.txt"), "utf8").catch(() => ""), PATIENCE).toBe("begun\n");
  const before = await first.request<MessageEntry[]>("GET", `/session/${id}/message`);
  await first.kill("SIGKILL");

  const second = await startEngine({ home });
  onTestFinished(() => second.stop());
  const after = await second.request<MessageEntry[]>("GET", `/session/${id}/message`);
  expect(after.map(({ info, parts }) => [info.id, parts.length])).toEqual(
    before.map(({ info, parts }) => [info.id, parts.length]),
  );
  const tools = after.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "tool" ? [part.state] : [])));
  expect(tools).toMatchObject([
    { status: "completed" },
    { status: "completed", output: expect.stringContaining("00001| two") },
    { status: "error", error: "Tool execution aborted" },
  ]);
  const unfinished = after.filter(({ info }) => info.role === "assistant" && info.time.completed === undefined);
  expect(unfinished).toEqual([]);
  expect(await second.request("GET", "/session/status", { directory })).toEqual({});
  expect(await second.request("GET", `/session/${id}`)).toMatchObject({ title: "Work", autoMode: { trust: true } });
});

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

test("told to end, it ends soon with all that it started", async () => {
  const directory = makeFolder();
  const engine = await startEngine();
  const events = await engine.events();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  await engine.request("POST", `/session/${id}/trust-mode`, { body: { active: true } });
  await engine.request("POST", `/session/${id}/prompt_async`, {
    body: { parts: [{ type: "text", text: "watch trap '' TERM; echo $$ > pid; while true; do sleep 0.1; done" }] },
  });
  await events.next("session.idle");
  await expect.poll(() => readFile(join(directory, "pid"), "utf8").catch(() => ""), PATIENCE).not.toBe("");
  const pid = Number(await readFile(join(directory, "pid"), "utf8"));
  const started = Date.now();
  await engine.stop();
  expect(Date.now() - started).toBeLessThan(4_000);
  expect(engine.process.exitCode).toBe(0);
  // Gone, or only waiting to be noticed by its parent.
  const state = () => spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout.trim();
  await expect.poll(state, PATIENCE).toMatch(/^(Z.*)?$/);
  expect(engine.output()).toBe(`listening on ${engine.url}\n`);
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
