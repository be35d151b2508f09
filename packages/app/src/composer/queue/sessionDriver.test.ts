import { describe, expect, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { testPage } from "../../../test/page";
import {
  createSessionOwnershipController,
  holdNewSession,
  isSessionOwnershipBlocked,
  type SessionOwnershipController,
} from "./sessionDriver";

const ROUTE = "/session/s/ownership";
const record = (fields: object = {}) => ({
  sessionID: "s",
  owned: false,
  available: true,
  epoch: 1,
  pid: null,
  mode: null,
  ...fields,
});
const MINE = record({ owned: true, available: false, epoch: 2, pid: 7, mode: "attached" });
const FOREIGN = record({ available: false, epoch: 5, pid: 9, mode: "run" });
const refusal = (code: string, retryable: boolean) => ({
  name: "SessionOwnershipError",
  data: { code, retryable },
});

function open(...answers: readonly EngineAnswer[]) {
  const { clock, engine } = testPage({ engine: answers });
  const runtime = { transport: engine };
  const ownership = createSessionOwnershipController(runtime, "/w", "s", clock);
  return {
    clock,
    engine,
    runtime,
    ownership,
    isBlocked: () => isSessionOwnershipBlocked(runtime, "/w", "s"),
    posts: () => engine.requests.filter(({ method }) => method === "POST").map(({ path, body }) => [path, body]),
  };
}

async function attach({
  ownership,
  clock,
}: {
  ownership: SessionOwnershipController;
  clock: { advance(ms: number): unknown };
}) {
  ownership.attach();
  await clock.advance(0);
}

describe("a session", () => {
  test("may be driven from when it is attached until the page lets it go", async () => {
    const page = open(
      { get: ROUTE, reply: record() },
      { post: ROUTE, reply: MINE },
      { post: `${ROUTE}/release`, reply: record() },
    );
    expect(page.isBlocked()).toBe(true);
    await attach(page);
    expect([page.ownership.getSnapshot().phase, page.isBlocked()]).toEqual(["ready", false]);
    page.ownership.dispose();
    expect(page.isBlocked()).toBe(false);
    const clientID = expect.any(String);
    expect(page.posts()).toEqual([
      [ROUTE, { clientID }],
      [`${ROUTE}/release`, { clientID, epoch: 2 }],
    ]);
  });

  test("that is left while its engine is busy soon frees the connection", async () => {
    const { clock, engine } = testPage({ engine: [{ get: ROUTE, reply: MINE, delayMs: 90_000 }] });
    const ends: string[] = [];
    const fetch: typeof engine.fetch = (input, init) => {
      init?.signal?.addEventListener("abort", () => ends.push(ROUTE));
      return engine.fetch(input, init);
    };
    const ownership = createSessionOwnershipController({ transport: { ...engine, fetch } }, "/w", "s", clock);
    await attach({ ownership, clock });
    ownership.dispose();
    await clock.advance(5_000);
    expect(ends).toEqual([ROUTE]);
  });

  test("that another process drives isn't taken without being asked", async () => {
    const page = open({ get: ROUTE, reply: FOREIGN }, { post: ROUTE, reply: FOREIGN });
    await attach(page);
    expect(page.ownership.getSnapshot().value?.pid).toBe(9);
    page.ownership.refresh();
    await page.clock.advance(60_000);
    expect([page.isBlocked(), page.posts().length]).toEqual([true, 1]);

    page.engine.answer({ post: ROUTE, reply: { ...MINE, epoch: 6 } });
    page.ownership.takeover(5);
    await page.clock.advance(0);
    expect([page.isBlocked(), page.posts().at(-1)?.[1]]).toEqual([
      false,
      expect.objectContaining({ takeoverEpoch: 5 }),
    ]);
  });

  test("that was taken meanwhile: the refusal tells of the new holder", async () => {
    const page = open({ get: ROUTE, reply: record() }, { post: ROUTE, status: 409, reply: { data: FOREIGN } });
    await attach(page);
    expect(page.ownership.getSnapshot()).toMatchObject({ phase: "ready", value: { owned: false, epoch: 5 } });
  });

  test("is given back when its attaching ends after the page has gone on", async () => {
    const page = open({ get: ROUTE, reply: record() }, { post: ROUTE, reply: MINE, delayMs: 100 });
    await attach(page);
    page.ownership.dispose();
    await page.clock.advance(100);
    expect(page.posts().at(-1)).toEqual([`${ROUTE}/release`, expect.objectContaining({ epoch: 2 })]);
  });
});

describe("an engine", () => {
  test("without the route leaves every session free", async () => {
    const page = open();
    await attach(page);
    expect([page.ownership.getSnapshot().phase, page.isBlocked()]).toEqual(["unsupported", false]);
  });

  test("that is busy takes nothing away: until it answers, its last answer holds", async () => {
    const page = open({ get: ROUTE, reply: record(), delayMs: 90_000, times: 1 }, { get: ROUTE, reply: MINE });
    page.engine.answer({ post: ROUTE, reply: MINE, delayMs: 90_000 });
    const phases = new Set<string>();
    page.ownership.subscribe(() => phases.add(page.ownership.getSnapshot().phase));
    await attach(page);
    await page.clock.advance(180_000);
    page.engine.answer({ get: ROUTE, reply: MINE, delayMs: 90_000 });
    page.ownership.refresh();
    await page.clock.advance(60_000);
    expect([...phases]).toEqual(["checking", "ready"]);
    expect(page.isBlocked()).toBe(false);
  });

  test("that has lost the route counts as an error", async () => {
    const page = open({ get: ROUTE, reply: FOREIGN, times: 1 }, { post: ROUTE, reply: FOREIGN });
    await attach(page);
    page.ownership.refresh();
    await page.clock.advance(0);
    expect(page.ownership.getSnapshot()).toMatchObject({ phase: "error", error: "connection" });
    expect(page.isBlocked()).toBe(true);
  });

  test("that failed is asked again three times, ever later", async () => {
    const busy = { post: ROUTE, status: 503, reply: refusal("OWNERSHIP_LOCK_TIMEOUT", true) };
    const page = open({ get: ROUTE, reply: record() }, busy);
    await attach(page);
    const tries: number[] = [];
    for (let second = 1; second <= 40; second += 1) {
      await page.clock.advance(1_000);
      const before = page.posts().length;
      page.ownership.refresh();
      await page.clock.advance(0);
      if (page.posts().length > before) tries.push(second);
    }
    expect(tries).toEqual([2, 6, 14]);
    expect(page.ownership.getSnapshot()).toMatchObject({ phase: "error", error: "busy" });
  });

  test("that refuses for good isn't asked again", async () => {
    const page = open({ get: ROUTE, reply: record() }, { post: ROUTE, status: 403 });
    await attach(page);
    await page.clock.advance(60_000);
    page.ownership.refresh();
    await page.clock.advance(0);
    expect(page.ownership.getSnapshot().error).toBe("authentication");
    expect(page.posts()).toHaveLength(1);
  });
});

describe("a conversation that was just created", () => {
  test("is held until it is let go, beside its view", async () => {
    const page = open({ get: ROUTE, reply: record() }, { post: ROUTE, reply: MINE, delayMs: 60_000 });
    const holding = holdNewSession(page.runtime, "/w", "s", page.clock);
    await page.clock.advance(60_000);
    const release = await holding;
    // The view's own controller is still asking.
    expect([page.ownership.getSnapshot().phase, page.isBlocked()]).toEqual(["checking", false]);
    release();
    expect(page.isBlocked()).toBe(true);
  });

  test("can't be used when somebody else has it or the engine is gone", async () => {
    const foreign = open({ get: ROUTE, reply: FOREIGN }, { post: ROUTE, reply: FOREIGN });
    const refused = expect(holdNewSession(foreign.runtime, "/w", "s", foreign.clock)).rejects.toThrow("本地控制权");
    await foreign.clock.advance(0);
    await refused;
    foreign.engine.answer({ get: ROUTE, cut: "before" });
    await expect(holdNewSession(foreign.runtime, "/w", "s", foreign.clock)).rejects.toThrow("本地控制权");
  });
});
