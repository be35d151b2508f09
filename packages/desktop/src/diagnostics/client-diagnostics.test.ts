import { randomUUID } from "node:crypto";
import { readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Timers } from "@ostrel/protocol/async";
import { describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createClientDiagnostics, type EngineTarget, reportFromPage } from "./client-diagnostics";
import { anonymousEndpoint, installationIdentity, postAnonymous } from "./diagnostic-anonymous";

const COLLECTOR = "https://collector.test/api/v1/observability/client-diagnostics";
const OWNER = "a".repeat(64);
const TRACE = "1".repeat(32);

interface Request {
  readonly url: string;
  readonly body: { readonly events: { readonly id: string; readonly count: number }[] };
}

function setUp(
  folder: string,
  options: {
    answer?: (request: Request) => Response | undefined;
    endpoint?: string | null;
    owned?: boolean;
    server?: EngineTarget;
  } = {},
) {
  const clock = { now: 1_800_000_000_000 };
  // Nothing runs by itself: the tests call what the timers would.
  const timers: Timers = { now: () => clock.now, after: () => () => {} };
  const requests: Request[] = [];
  const diagnostics = createClientDiagnostics({
    file: path.join(folder, "diagnostics", "client-events.json"),
    server: () => options.server ?? { url: null, password: undefined, owned: false },
    build: () => ({
      ostrelVersion: "1.2.3",
      ostrelRevision: undefined,
      platform: "linux",
      arch: "x64",
      engineSource: "bundled",
    }),
    ...(options.owned
      ? {}
      : {
          anonymous: { endpoint: options.endpoint === undefined ? COLLECTOR : options.endpoint, enabled: () => true },
        }),
    timers,
    async fetch(url, init) {
      const request = { url: String(url), body: JSON.parse(String(init?.body ?? "{}")) };
      requests.push(request);
      return options.answer?.(request) ?? new Response(null, { status: 503 });
    },
  });
  const record = (change: Record<string, unknown> = {}, ...owner: unknown[]) =>
    diagnostics.record(
      {
        id: randomUUID(),
        occurredAt: clock.now,
        operation: "session.send",
        result: "error",
        code: "TIMEOUT",
        source: "ostrel",
        ...change,
      },
      ...owner,
    );
  const stored = () => JSON.parse(readFileSync(path.join(folder, "diagnostics", "client-events.json"), "utf8")).records;
  return { diagnostics, clock, requests, record, stored };
}

const takeAll = ({ body }: Request) =>
  new Response(JSON.stringify({ accepted: body.events.map(({ id }) => ({ id, traceID: TRACE })) }), { status: 202 });

it("merges a burst, for five seconds after its first event, in a file for the owner's eyes", async () => {
  using folder = freshFolder();
  const { diagnostics, clock, record, stored } = setUp(folder.path);
  for (let index = 0; index < 10; index += 1) {
    record({ durationMs: index * 10, runID: randomUUID(), platform: "darwin" });
    clock.now += 200;
  }
  clock.now += 4_000;
  record();
  await diagnostics.dispose();
  expect(stored().map(({ event }: { event: object }) => event)).toMatchObject([
    {
      count: 10,
      durationMs: 90,
      platform: "linux",
      ostrelVersion: "1.2.3",
      runID: (await diagnostics.identity()).runID,
    },
    { count: 1 },
  ]);
  expect(statSync(path.join(folder.path, "diagnostics", "client-events.json")).mode & 0o777).toBe(0o600);
  expect(record()).toBe(false);
});

it("keeps the newest 128", async () => {
  using folder = freshFolder();
  const { diagnostics, record, stored } = setUp(folder.path);
  for (let index = 0; index < 130; index += 1) record({ status: 100 + index });
  await diagnostics.dispose();
  expect(stored()).toHaveLength(128);
  expect(diagnostics.stats()).toMatchObject({ dropped: 2, pending: 128 });
});

describe("sending", () => {
  it("posts batches of 16 and drops what was accepted", async () => {
    using folder = freshFolder();
    const { diagnostics, record, requests } = setUp(folder.path, { answer: takeAll });
    for (let index = 0; index < 20; index += 1) record({ status: 100 + index });
    record({ operation: "session.abort" }); // the collector doesn't know it
    await diagnostics.flush();
    await diagnostics.flush();
    await diagnostics.flush();
    expect(requests.map(({ url, body }) => [url, body.events.length])).toEqual([
      [COLLECTOR, 16],
      [COLLECTOR, 4],
    ]);
    expect(diagnostics.stats()).toMatchObject({ accepted: 20, pending: 1 });
  });

  it("waits longer after each failure", async () => {
    using folder = freshFolder();
    const { diagnostics, clock, record, requests } = setUp(folder.path);
    record();
    const waits: number[] = [];
    await diagnostics.flush();
    for (let round = 0; round < 12; round += 1) {
      const sent = requests.length;
      const failedAt = clock.now;
      while (requests.length === sent) {
        clock.now += 5_000;
        await diagnostics.flush();
      }
      waits.push((clock.now - failedAt) / 1_000);
    }
    expect(waits.slice(0, 3)).toEqual([5, 10, 20]);
    expect(Math.max(...waits)).toBe(3_600);
  });

  it("sends nothing without an address", async () => {
    using folder = freshFolder();
    const { diagnostics, record, requests } = setUp(folder.path, { endpoint: null, answer: takeAll });
    record();
    await diagnostics.flush();
    expect([requests, diagnostics.stats().pending]).toEqual([[], 1]);
    await diagnostics.dispose();
  });

  it("gives the engine only what was seen under its present account", async () => {
    using folder = freshFolder();
    let account = OWNER;
    const { diagnostics, record, requests } = setUp(folder.path, {
      owned: true,
      server: { url: "http://127.0.0.1:4242", password: "secret", owned: true },
      answer(request) {
        if (request.url.endsWith("/context")) return Response.json({ version: 1, enabled: true, owner: account });
        return account === OWNER ? takeAll(request) : new Response(null, { status: 409 });
      },
    });
    expect(await diagnostics.context()).toEqual({ owner: OWNER, enabled: true });
    record({ status: 500 }, OWNER);
    record({ status: 501 }, "b".repeat(64));
    await diagnostics.flush();
    expect(requests.at(-1)).toMatchObject({ body: { owner: OWNER, events: [{ status: 500 }] } });
    record({ status: 502 }, OWNER);
    account = "c".repeat(64);
    await diagnostics.flush();
    expect(diagnostics.stats()).toMatchObject({ accepted: 1, failed: 0, pending: 2 });
    expect(await diagnostics.context()).toEqual({ owner: account, enabled: true });
  });
});

it.each([
  ["another version", (now: number) => ({ version: 2, records: [row(now)] }), 0],
  ["a broken row beside a good one", (now: number) => ({ version: 1, records: [{ event: {} }, row(now)] }), 1],
  ["an event of the day before yesterday", (now: number) => ({ version: 1, records: [row(now - 2 * 86_400_000)] }), 0],
])("reads what an earlier run has left: %s", async (_name, content, pending) => {
  using folder = freshFolder();
  const first = setUp(folder.path);
  await first.diagnostics.dispose();
  writeFileSync(path.join(folder.path, "diagnostics", "client-events.json"), JSON.stringify(content(first.clock.now)));
  const { diagnostics } = setUp(folder.path);
  await diagnostics.flush();
  expect(diagnostics.stats().pending).toBe(pending);
});

function row(occurredAt: number) {
  const event = { id: randomUUID(), occurredAt, operation: "login.status", result: "error", source: "ostrel" };
  return { event, owner: null, attempts: 0, next: 0 };
}

it("leaves the engine's end and a page's crash to the host", async () => {
  using folder = freshFolder();
  const { diagnostics, clock } = setUp(folder.path);
  const event = { id: randomUUID(), occurredAt: clock.now, result: "error" };
  const answers = ["engine.exit", "renderer.crash", "renderer.unresponsive", "renderer.error", "unheard.of"].map(
    (operation) => reportFromPage(diagnostics, { ...event, operation }),
  );
  expect([...answers, reportFromPage(diagnostics, "text")]).toEqual([false, false, false, true, false, false]);
  expect(diagnostics.native("engine.exit", "ENGINE_EXIT")).toMatch(/^[0-9a-f-]{36}$/);
});

describe("anonymous collector", () => {
  it.each([
    ["https://a.test/some/path", "https://a.test/api/v1/observability/client-diagnostics"],
    ["http://[::1]:80/", "http://[::1]/api/v1/observability/client-diagnostics"],
    ["http://a.test", null],
    ["https://user@a.test", null],
    ["https://a.test/?q", null],
    ["", null],
  ])("%s is posted to %s", (base, endpoint) => {
    expect(anonymousEndpoint(base)).toBe(endpoint);
  });

  it("keeps one name, also when two processes make it at once", async () => {
    using folder = freshFolder();
    const file = path.join(folder.path, "installation-id");
    const [first, second] = await Promise.all([installationIdentity(file), installationIdentity(file)]);
    expect(first).toMatch(/^[0-9a-f-]{36}$/);
    expect(second).toBe(first);
    writeFileSync(file, `${first}\n`);
    expect(await installationIdentity(file)).toBe(first);
    for (const content of ["x".repeat(36), `${first}${" ".repeat(30)}`, ""]) {
      writeFileSync(file, content);
      expect(await installationIdentity(file)).toBeNull();
    }
    const link = path.join(folder.path, "link");
    symlinkSync(file, link);
    expect(await installationIdentity(link)).toBeNull();
  });

  it.each([
    ["another status", 200, { accepted: [] }, null],
    ["too long a reply", 202, { accepted: [], rest: "x".repeat(8_192) }, null],
    ["17 entries", 202, { accepted: Array.from({ length: 17 }, () => ({})) }, null],
    ["an event that wasn't sent", 202, { accepted: [{ id: randomUUID(), traceID: TRACE }] }, []],
  ])("doesn't believe %s", async (_name, status, body, expected) => {
    const events = [
      {
        ...row(0).event,
        operation: "login.status",
        result: "error",
        code: "TIMEOUT",
        source: "ostrel",
        durationMs: 0,
        count: 1,
      } as const,
    ];
    const fetch = async () => Response.json(body, { status });
    expect(await postAnonymous({ endpoint: COLLECTOR, installationID: randomUUID(), events, fetch })).toEqual(expected);
  });
});
