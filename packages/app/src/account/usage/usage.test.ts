import { expect, test } from "vitest";
import { answerMessage } from "../../../test/records";
import { createEngineInstance } from "../../runtime/store/engineStore";
import { computeLocalUsage } from "./localUsage";
import { buildModelQuotaView, quotaDayOf, recheckQuotaDay } from "./quota";
import { recentUsageRange, usageGrid } from "./usageStats";

const NOW = Date.parse("2026-12-26T09:00:00Z");

const reply = (quota: object, plan: object) => ({
  status: "ready",
  enabled: true,
  quota: { ...quota, quota: { date: "2026-12-26", daily_limit_usd: 100, used_usd: 25, ...plan } },
});
const rowsOf = (quota: object, plan: object = {}) => buildModelQuotaView(reply(quota, plan), NOW).rows;

test("a day of the quota begins at 16:00 UTC", () => {
  expect(quotaDayOf(Date.parse("2026-12-26T15:59:59Z"))).toBe("2026-12-26");
  expect(quotaDayOf(Date.parse("2026-12-26T16:00:00Z"))).toBe("2026-12-27");
  const view = buildModelQuotaView(reply({}, {}), NOW);
  expect(view.rows[0]).toMatchObject({ remainingPercent: 75, resetAt: "2026-12-26T16:00:00.000Z" });
  expect(recheckQuotaDay(view, NOW)).toBe(view);
  expect(recheckQuotaDay(view, Date.parse("2026-12-26T16:00:00Z"))).toMatchObject({ status: "stale" });
});

test("strong models end with their own share or with the plan, whichever comes first", () => {
  const caps = { group_caps: [{ group_key: "strong", enabled: true, max_percent: 40 }] };
  const used = (used_usd: number) => ({ ...caps, usage_by_group: [{ group_key: "strong", used_usd }] });
  expect(rowsOf(used(10))[1]).toMatchObject({ state: "ready", remainingUsd: 30, limitedByTotal: false });
  expect(rowsOf(used(10), { used_usd: 80 })[1]).toMatchObject({ remainingUsd: 20, limitedByTotal: true });
  expect(rowsOf({ group_caps: [{ group_key: "strong", enabled: false }] })[1]).toMatchObject({ state: "disabled" });
  expect(rowsOf({}, { daily_limit_usd: 0 })[0]).toMatchObject({ state: "unlimited", remainingPercent: null });
});

test("an answer that is no quota is refused, a missing one is told", () => {
  expect(() => buildModelQuotaView({ status: "ready" }, NOW)).toThrow("Invalid Engine model quota response");
  expect(buildModelQuotaView({ status: "ready", enabled: true, quota: null }, NOW)).toMatchObject({
    status: "unavailable",
    reason: "not_synced",
  });
  expect(buildModelQuotaView({ status: "unavailable", reason: "expired" }, NOW).reason).toBe("expired");
});

test("a year is shown in whole weeks that begin on Monday", () => {
  const range = recentUsageRange(10, new Date(2026, 11, 26));
  expect(range).toEqual({ from: "2026-12-17", to: "2026-12-26" });
  const days = usageGrid(range, new Map([["2026-12-17", { tokens: 5, requests: 1, outputTokens: 2 }]]));
  expect([days.length, days[0]?.date, days.at(-1)?.date]).toEqual([14, "2026-12-14", "2026-12-27"]);
  expect(days.filter(({ inRange }) => inRange)).toHaveLength(10);
  expect(days[3]).toMatchObject({ tokens: 5, inRange: true });
});

test("loaded conversations are counted once, without summaries", () => {
  const tokens = { input: 100, output: 20, reasoning: 5, cache: { read: 1000, write: 0 } };
  const answer = answerMessage("msg_1", NOW, { tokens, modelID: "lyra" });
  const summary = answerMessage("msg_2", NOW, { tokens, summary: true });
  const instance = { ...createEngineInstance(), messages: { ses_1: [answer, summary], ses_2: [answer] } };
  expect(computeLocalUsage({ instances: { "/a": instance, "/b": instance } }, NOW)).toMatchObject({
    requests: 1,
    totalTokens: 125,
    cacheReadTokens: 1000,
    activeDays: 1,
    models: [{ id: "lyra", tokens: 125, requests: 1 }],
  });
});
