import type { MessageInfo, ProviderInventory } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine } from "../../../test/engine";
import { estimateContextPressure } from "./contextPressure";
import {
  compactionState,
  contextUsageSegments,
  formatTokensCompact,
  formatTokensRounded,
  parseContextUsage,
  readContextUsage,
} from "./contextUsage";
import { effortOptionsOf, selectedEffortIndex } from "./effort";

const PROVIDERS: ProviderInventory = {
  connected: ["p"],
  default: {},
  all: [
    {
      id: "p",
      models: {
        m: {
          id: "m",
          limit: { context: 1_000, input: 500, output: 100 },
          variants: { low: {}, Medium: {}, extended: {}, turbo: {} },
        },
        n: { id: "n", limit: { context: 2_000, output: 100 }, variants: { extended: {}, xhigh: {} } },
      },
    },
  ],
};

function answer(input: number, output: number, read = 0): MessageInfo {
  const tokens = { input, output, reasoning: 0, cache: { read, write: 0 } };
  return {
    id: `msg_${input}`,
    sessionID: "s",
    role: "assistant",
    time: { created: 1 },
    providerID: "p",
    modelID: "m",
    tokens,
  };
}

describe("the estimate", () => {
  test.each([
    [answer(599, 100), "normal", "input", true],
    [answer(400, 55), "danger", "input", false],
    [answer(300, 50), "warning", "input", false],
  ])("%o", (message, severity, dominant, large) => {
    const pressure = estimateContextPressure(
      [message],
      PROVIDERS,
      large ? { providerID: "p", modelID: "n" } : undefined,
    );
    expect(pressure).toMatchObject({ severity, estimated: large, dominant: large ? "context" : dominant });
  });

  test("counts only the summary once a conversation is compacted", () => {
    const summary: MessageInfo = { ...answer(900, 50), summary: true };
    expect(estimateContextPressure([summary], PROVIDERS)?.context.ratio).toBe(0.05);
    const failed: MessageInfo = { ...summary, error: { name: "UnknownError", data: { message: "" } } };
    expect(estimateContextPressure([failed], PROVIDERS)?.context.ratio).toBe(0.95);
  });

  test("takes the last answer that has one, and gives up on doubtful numbers", () => {
    expect(estimateContextPressure([answer(10, 5), answer(20, 0)], PROVIDERS)?.messageID).toBe("msg_10");
    expect(estimateContextPressure([answer(Number.NaN, 5)], PROVIDERS)).toBeUndefined();
    expect(estimateContextPressure([answer(1, 5)], PROVIDERS, { providerID: "p", modelID: "gone" })).toBeUndefined();
    expect(estimateContextPressure([answer(1, 5)], undefined)).toBeUndefined();
  });
});

const USAGE = {
  agent: "build",
  model: { providerID: "p", modelID: "m", limit: { context: 1_000, output: 100 } },
  total: 1_200,
  source: "api",
  estimated: 1,
  calibration: 1,
  categories: [
    { id: "system", tokens: 300, items: [{ name: "a", tokens: 300 }] },
    { id: "tools", tokens: 0, items: [] },
    { id: "conversation", tokens: 900, items: [] },
  ],
  compaction: { auto: true, count: 700, threshold: 800 },
};

describe("the engine's breakdown", () => {
  test("fills at most the whole bar, by the shares of its parts", () => {
    expect(contextUsageSegments(parseContextUsage(USAGE))).toEqual([
      { id: "system", percent: 25 },
      { id: "conversation", percent: 75 },
    ]);
  });

  test("is refused as a whole when a part is wrong", () => {
    for (const change of [
      { total: -1 },
      { compaction: undefined },
      { categories: [{ id: "x", tokens: 1, items: [] }] },
    ]) {
      expect(() => parseContextUsage({ ...USAGE, ...change })).toThrow("Invalid context usage response");
    }
  });

  test.each([
    [{ auto: false }, "api", { state: "disabled" }],
    [{ threshold: 0 }, "api", { state: "unknown" }],
    [{}, "estimate", { state: "unreported", threshold: 800 }],
    [{}, "api", { state: "ready", threshold: 800, remaining: 100 }],
    [{ count: 900 }, "api", { state: "exceeded", threshold: 800, remaining: 0 }],
  ])("with %o from %s compaction is %o", (change, source, expected) => {
    const compaction = { ...USAGE.compaction, ...change };
    expect(compactionState(parseContextUsage({ ...USAGE, source, compaction }))).toEqual(expected);
  });

  test("is asked for once by all who want it; leaving ends only one's own wait", async () => {
    const clock = testClock();
    const engine = testEngine([{ get: "/session/s/context", reply: USAGE, delayMs: 1 }], clock);
    const leaving = new AbortController();
    const [left, stayed] = [
      readContextUsage(engine, "/w", "s", { modelID: "m" }, leaving.signal),
      readContextUsage(engine, "/w", "s", { modelID: "m" }),
    ];
    leaving.abort(new Error("gone"));
    await expect(left).rejects.toThrow("gone");
    await clock.advance(1);
    expect((await stayed).total).toBe(1_200);
    expect(engine.requests.map(({ path }) => path)).toEqual(["/session/s/context?modelID=m"]);
  });
});

test.each([
  [999, "999", "999"],
  [1_500, "1.5K", "2K"],
  [2_000_000, "2.0M", "2M"],
])("%d tokens are %s or %s", (tokens, compact, rounded) => {
  expect([formatTokensCompact(tokens), formatTokensRounded(tokens)]).toEqual([compact, rounded]);
});

test("the effort slider speaks of levels and sends the provider's names", () => {
  const { canonical, custom } = effortOptionsOf(PROVIDERS, { providerID: "p", modelID: "m" });
  expect(canonical.map(({ label, value }) => `${label}=${value}`)).toEqual([
    "low=low",
    "medium=Medium",
    "xhigh=extended",
  ]);
  expect(custom.map(({ value }) => value)).toEqual(["turbo"]);
  expect(effortOptionsOf(PROVIDERS, { providerID: "p", modelID: "n" }).canonical).toEqual([
    { label: "xhigh", value: "xhigh" },
  ]);
  expect(selectedEffortIndex(canonical, "extra-high")).toBe(-1);
  expect(selectedEffortIndex(canonical, "very high")).toBe(2);
});
