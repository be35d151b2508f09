import { expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import {
  createDiffPreviewClient,
  DIFF_PREVIEW_MAX_BYTES,
  DiffPreviewUnsupportedError,
  getDiffPreviewClient,
} from "./diffClient";

const preview = (file: string, fields: object = {}) => ({ version: 1, file, truncated: false, hunks: [], ...fields });
const pathOf = (path: string) => new URLSearchParams(path.split("?")[1]).get("path") ?? "";
const answerAll: EngineAnswer = { get: "/file/diff", reply: ({ path }: { path: string }) => preview(pathOf(path)) };

function setUp(...answers: EngineAnswer[]) {
  const clock = testClock();
  const engine = testEngine([...answers, answerAll], clock);
  return { clock, engine, client: createDiffPreviewClient(engine) };
}

test("two files are read at a time, thirty-two wait, and one more is refused", async () => {
  const { client, clock, engine } = setUp({ ...answerAll, delayMs: 100 });
  const reads = Array.from({ length: 34 }, (_, index) => client.read("/w", `${index}.ts`, "1"));
  await settle();
  expect(client.stats()).toMatchObject({ active: 2, queued: 32 });
  await expect(client.read("/w", "one too many.ts", "1")).rejects.toThrow("Diff preview queue is full");
  const leaving = new AbortController();
  await clock.advance(100);
  const late = client.read("/w", "left.ts", "1", leaving.signal);
  leaving.abort(new Error("gone"));
  await expect(late).rejects.toThrow("gone");
  await clock.advance(4000);
  await expect(Promise.all(reads)).resolves.toHaveLength(34);
  expect(engine.requests).toHaveLength(34);
  expect(client.stats()).toMatchObject({ active: 0, queued: 0 });
});

test("a read gives up ten seconds after the engine was asked, and its place goes to the next in line", async () => {
  const { client, clock } = setUp({ ...answerAll, delayMs: 60_000 });
  const reads = [1, 2, 3].map((name) => expect(client.read("/w", `${name}.ts`, "1")).rejects.toThrow("Timed out"));
  await clock.advance(10_000);
  await Promise.all(reads.slice(0, 2));
  await settle();
  expect(client.stats()).toMatchObject({ active: 1, queued: 0 });
  await clock.advance(10_000);
  await reads[2];
  expect(client.stats()).toMatchObject({ active: 0, queued: 0 });
});

test("an answer is served again for three seconds, as a copy, unless the file has changed", async () => {
  const { client, clock, engine } = setUp();
  const first = await client.read("/w", "a.ts", "1");
  Object.assign(first, { truncated: true });
  expect((await client.read("/w", "a.ts", "1")).truncated).toBe(false);
  expect(engine.requests).toHaveLength(1);
  client.invalidate("/w", "a.ts");
  await client.read("/w", "a.ts", "1");
  expect(engine.requests).toHaveLength(2);
  await clock.advance(3000);
  await client.read("/w", "a.ts", "1");
  expect(engine.requests).toHaveLength(3);
});

test("what the engine read before a change is not kept for after it", async () => {
  const { client, clock, engine } = setUp({ ...answerAll, delayMs: 100 });
  const read = client.read("/w", "a.ts", "1");
  await settle();
  client.invalidateMatching(() => true);
  await clock.advance(100);
  await expect(read).resolves.toMatchObject({ file: "a.ts" });
  expect(client.stats().entries).toBe(0);
  const again = client.read("/w", "a.ts", "1");
  await clock.advance(100);
  await again;
  expect(engine.requests).toHaveLength(2);
});

const running = { status: "running", input: {}, time: { start: 1 } } as const;
const ended = {
  ...running,
  status: "completed",
  output: "",
  title: "",
  metadata: {},
  time: { start: 1, end: 2 },
} as const;
test.each([
  ["a command has ended", "Bash", ended, 2],
  ["a command has printed something", "bash", running, 1],
  ["the agent has read a file", "read", ended, 1],
] as const)("changes that were read are read again once they may be old: %s", async (_, tool, state, reads) => {
  const { runtime, page, send } = testRuntime([answerAll]);
  await page.clock.advance(0);
  runtime.actions.ensureInstance(DIRECTORY).hydrated["ses_1"] = true;
  const client = getDiffPreviewClient(runtime);
  await client.read(DIRECTORY, "a.ts", "1");
  const part = { id: "prt_1", sessionID: "ses_1", messageID: "msg_1", type: "tool", callID: "1", tool, state } as const;
  send("message.part.updated", { part });
  await page.clock.advance(100);
  await client.read(DIRECTORY, "a.ts", "1");
  expect(page.engine.requests.filter(({ path }) => path.startsWith("/file/diff"))).toHaveLength(reads);
});

const hunk = { oldStart: 1, oldLines: 0, newStart: 1, newLines: 1 };
const padded = (bytes: number) => {
  const text = JSON.stringify(preview("a.ts"));
  return text + " ".repeat(bytes - text.length);
};
test.each<[string, EngineAnswer, string | undefined]>([
  ["another file", { reply: preview("b.ts") }, "Invalid bounded diff preview"],
  ["65 hunks", { reply: preview("a.ts", { hunks: Array(65).fill({ ...hunk, lines: [] }) }) }, "Invalid"],
  ["20,001 lines", { reply: preview("a.ts", { hunks: [{ ...hunk, lines: Array(20_001).fill("") }] }) }, "Invalid"],
  ["a broken revision", { reply: preview("a.ts", { revision: "ABC" }) }, "Invalid"],
  ["one byte too many", { text: padded(DIFF_PREVIEW_MAX_BYTES + 1) }, "is larger than"],
  ["the last byte allowed", { text: padded(DIFF_PREVIEW_MAX_BYTES) }, undefined],
  ["a failure", { status: 500, reply: {} }, "HTTP 500"],
])("checks the answer: %s", async (_, answer, failure) => {
  const { client } = setUp({ get: "/file/diff", ...answer });
  const read = client.read("/w", "a.ts", "1");
  if (failure) await expect(read).rejects.toThrow(failure);
  else await expect(read).resolves.toMatchObject({ file: "a.ts" });
  expect(client.stats().active).toBe(0);
});

test("an engine without previews is told from a failure", async () => {
  const { client } = setUp({ get: "/file/diff", status: 501 });
  await expect(client.read("/w", "a.ts", "1")).rejects.toBeInstanceOf(DiffPreviewUnsupportedError);
});
