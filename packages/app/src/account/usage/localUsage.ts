import type { MessageInfo } from "@ostrel/protocol/engine";
import type { EngineState } from "../../runtime/store/engineStore";
import { localDayKey } from "../../util/day";
import { recentUsageRange, type UsageStats, usageGrid } from "./usageStats";

/** Keeps only numbers that can be counted. */
const tokenCount = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : 0;

function tokensOf({ tokens }: MessageInfo) {
  return {
    inputTokens: tokenCount(tokens?.input),
    outputTokens: tokenCount(tokens?.output),
    reasoningTokens: tokenCount(tokens?.reasoning),
    cacheReadTokens: tokenCount(tokens?.cache?.read),
    cacheWriteTokens: tokenCount(tokens?.cache?.write),
  };
}
type TokenCounts = ReturnType<typeof tokensOf>;

const spent = ({ inputTokens, outputTokens, reasoningTokens }: TokenCounts) =>
  inputTokens + outputTokens + reasoningTokens;

const isTime = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);

/** The answers that this window has loaded, each once. */
function* loadedAnswers({ instances }: EngineState): Iterable<MessageInfo> {
  const seen = new Set<string>();
  for (const instance of Object.values(instances)) {
    for (const message of Object.values(instance?.messages ?? {}).flatMap((list) => list ?? [])) {
      if (message.role !== "assistant" || message.summary === true || seen.has(message.id)) continue;
      seen.add(message.id);
      yield message;
    }
  }
}

/** Counts the use of models in the loaded conversations. */
export function computeLocalUsage(state: EngineState, now: number | Date = Date.now(), days?: number): UsageStats {
  const range = recentUsageRange(days, now);
  const byDay = new Map<string, { tokens: number; requests: number; outputTokens: number }>();
  const models = new Map<string, { id: string; tokens: number; requests: number }>();
  const totals = { inputTokens: 0, outputTokens: 0, reasoningTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };
  let requests = 0;

  for (const message of loadedAnswers(state)) {
    const counts = tokensOf(message);
    const { created, completed } = message.time;
    const hasUsed = Object.values(counts).some((value) => value > 0);
    if (!hasUsed && !completed && !message.error) continue;
    const time = [completed, created].find(isTime);
    if (time === undefined) continue;
    const date = localDayKey(time);
    if (date < range.from || date > range.to) continue;
    const day = byDay.get(date) ?? { tokens: 0, requests: 0, outputTokens: 0 };
    byDay.set(date, day);
    const id = message.modelID ?? message.providerID ?? "unknown";
    const model = models.get(id) ?? { id, tokens: 0, requests: 0 };
    models.set(id, model);
    for (const total of [day, model]) {
      total.tokens += spent(counts);
      total.requests += 1;
    }
    day.outputTokens += counts.outputTokens;
    requests += 1;
    totals.inputTokens += counts.inputTokens;
    totals.outputTokens += counts.outputTokens;
    totals.reasoningTokens += counts.reasoningTokens;
    totals.cacheReadTokens += counts.cacheReadTokens;
    totals.cacheWriteTokens += counts.cacheWriteTokens;
  }

  const instances = Object.values(state.instances).flatMap((instance) => instance ?? []);
  return {
    ...range,
    days: usageGrid(range, byDay),
    requests,
    ...totals,
    totalTokens: spent(totals),
    activeDays: [...byDay.values()].filter(({ tokens }) => tokens > 0).length,
    models: [...models.values()].sort((a, b) => b.tokens - a.tokens || b.requests - a.requests),
    loadedSessions: instances.reduce(
      (sum, { messages, hydrated }) => sum + Object.keys(messages).filter((id) => hydrated[id]).length,
      0,
    ),
    loadedWorkspaces: instances.length,
  };
}

export const emptyLocalUsage = (): UsageStats => computeLocalUsage({ instances: {} });
