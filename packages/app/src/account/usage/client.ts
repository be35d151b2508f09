import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { callEngine, type RequestTransport } from "../../util/engineHttp";
import { bindAccountReadOwner, createAccountCache } from "./accountReads";
import { isDateText } from "./quota";
import { recentUsageRange, type UsageRange, type UsageStats, usageGrid, usageRangeDayCount } from "./usageStats";

const ENGINE_USAGE_TIMEOUT_MS = 20_000;

interface UsageOfDay {
  readonly date: string;
  readonly tokens: number;
  readonly requests: number;
  readonly cost?: number;
}

interface UsageOfModel {
  readonly id: string;
  readonly tokens: number;
  readonly requests: number;
  readonly cost?: number;
}

/** What the engine reports of the account, checked. */
interface EngineUsageOverview extends UsageRange {
  readonly source: "engine";
  readonly summary: {
    readonly totalCost: number;
    readonly totalTokens: number;
    readonly totalRequests: number;
    readonly cumulativeTokens: number;
  };
  readonly trend: readonly UsageOfDay[];
  readonly heatmap: readonly UsageOfDay[];
  readonly models: readonly UsageOfModel[];
  readonly fetchedAt: number;
}

class AdminUsageProtocolError extends Error {
  override readonly name = "AdminUsageProtocolError";
}

/** The engine can't read the account's usage now. */
export class EngineUsageUnavailableError extends Error {
  override readonly name = "EngineUsageUnavailableError";
  readonly reason: string;
  readonly httpStatus: number | undefined;

  constructor(reason: string, httpStatus?: number) {
    super(`Engine usage unavailable (${reason})`);
    this.reason = reason;
    this.httpStatus = httpStatus;
  }
}

/** A number of at least 0, also as text. */
function count(value: unknown): number | undefined {
  const isText = typeof value === "string" && value.trim() !== "";
  if (typeof value !== "number" && !isText) return undefined;
  const number = Number(value);
  return Number.isFinite(number) && number >= 0 ? number : undefined;
}

function requireCount(value: unknown, message: string): number {
  const number = count(value);
  if (number === undefined) throw new AdminUsageProtocolError(message);
  return number;
}

function requireList(value: unknown, message: string): readonly unknown[] {
  const list: unknown = isPlainRecord(value) ? value["items"] : value;
  if (!Array.isArray(list)) throw new AdminUsageProtocolError(message);
  return list;
}

function readFigures(entry: PlainRecord, what: string) {
  const message = `Invalid admin usage ${what}`;
  const cost = entry["cost"];
  const isFree = cost === undefined || cost === null;
  return {
    tokens: requireCount(entry["tokens"], message),
    requests: requireCount(entry["requests"], message),
    ...(!isFree && { cost: requireCount(cost, `Invalid admin usage ${what === "model" ? "model cost" : "cost"}`) }),
  };
}

function readDays(value: unknown, kind: "trend" | "heatmap"): readonly UsageOfDay[] {
  return requireList(value, `Invalid admin usage ${kind}`).map((entry) => {
    if (!isPlainRecord(entry) || !isDateText(entry["date"]))
      throw new AdminUsageProtocolError("Invalid admin usage day");
    return { date: entry["date"], ...readFigures(entry, "day") };
  });
}

function readModels(value: unknown): readonly UsageOfModel[] {
  return requireList(value, "Invalid admin usage models").map((entry) => {
    const id = isPlainRecord(entry) ? entry["model"] : undefined;
    if (!isPlainRecord(entry) || typeof id !== "string" || id.trim() === "") {
      throw new AdminUsageProtocolError("Invalid admin usage model");
    }
    return { id, ...readFigures(entry, "model") };
  });
}

function parseEngineUsageOverview(reply: unknown, requested?: UsageRange): EngineUsageOverview {
  if (!isPlainRecord(reply)) throw new AdminUsageProtocolError("Invalid Engine usage overview");
  const { status, reason, from, to, summary } = reply;
  if (status === "unavailable") {
    const httpStatus = count(reply["httpStatus"]);
    throw new EngineUsageUnavailableError(
      typeof reason === "string" && reason.trim() !== "" ? reason : "unavailable",
      httpStatus === undefined ? undefined : Math.round(httpStatus),
    );
  }
  const isComplete = ["summary", "trend", "heatmap", "models"].every((key) => key in reply);
  if (status !== "ready" || !isComplete) throw new AdminUsageProtocolError("Invalid Engine usage overview");
  if (!isDateText(from) || !isDateText(to) || usageRangeDayCount(from, to) === undefined) {
    throw new AdminUsageProtocolError("Invalid Engine usage range");
  }
  if (requested && (requested.from !== from || requested.to !== to)) {
    throw new AdminUsageProtocolError("Engine usage range does not match the request");
  }
  const figure = (key: string) =>
    requireCount(isPlainRecord(summary) ? summary[key] : undefined, "Invalid admin usage summary");
  return {
    source: "engine",
    from,
    to,
    summary: {
      totalCost: figure("totalCost"),
      totalTokens: figure("totalTokens"),
      totalRequests: figure("totalRequests"),
      cumulativeTokens: figure("cumulativeTokens"),
    },
    trend: readDays(reply["trend"], "trend"),
    heatmap: readDays(reply["heatmap"], "heatmap"),
    models: readModels(reply["models"]),
    fetchedAt: Date.now(),
  };
}

function toUsageStats({ from, to, summary, heatmap, models }: EngineUsageOverview): UsageStats {
  const days = new Map<string, { tokens: number; requests: number; outputTokens: number }>();
  for (const { date, tokens, requests } of heatmap) {
    if (date < from || date > to) continue;
    const known = days.get(date);
    days.set(date, {
      tokens: (known?.tokens ?? 0) + tokens,
      requests: (known?.requests ?? 0) + requests,
      outputTokens: 0,
    });
  }
  return {
    from,
    to,
    days: usageGrid({ from, to }, days),
    requests: summary.totalRequests,
    totalTokens: summary.totalTokens,
    inputTokens: 0,
    outputTokens: 0,
    reasoningTokens: 0,
    cacheReadTokens: 0,
    cacheWriteTokens: 0,
    activeDays: [...days.values()].filter(({ tokens }) => tokens > 0).length,
    models: models
      .map(({ id, tokens, requests }) => ({ id, tokens, requests }))
      .sort((a, b) => b.tokens - a.tokens || a.id.localeCompare(b.id)),
    loadedSessions: 0,
    loadedWorkspaces: 0,
  };
}

export interface UsageSource {
  getOverview(range?: UsageRange, signal?: AbortSignal): Promise<EngineUsageOverview>;
}

function createEngineUsageClient(transport: RequestTransport, directory?: string): UsageSource {
  return {
    async getOverview(range, signal) {
      if (range && usageRangeDayCount(range.from, range.to) === undefined) {
        throw new TypeError("Usage range must contain valid from/to dates spanning at most 365 days");
      }
      const query = range ? `?${new URLSearchParams({ from: range.from, to: range.to })}` : "";
      const options = { directory, signal, timeoutMs: ENGINE_USAGE_TIMEOUT_MS };
      return parseEngineUsageOverview(await callEngine(transport, `/auth/usage${query}`, options), range);
    },
  };
}

const readShared = createAccountCache<EngineUsageOverview>();

/** Reads of the same account and range share one request. */
export function createUsageOverviewReader(runtime: EngineRuntime, directory: string, owner: string): UsageSource {
  const bound = bindAccountReadOwner(runtime, directory, owner);
  const client = createEngineUsageClient(runtime.transport, directory);
  return {
    getOverview: (range = recentUsageRange(), signal) =>
      readShared(bound, {
        key: JSON.stringify([directory, owner, range.from, range.to]),
        load: () => client.getOverview(range),
        isCacheable: (overview) => overview.from === range.from && overview.to === range.to,
        signal,
      }),
  };
}

export interface UsageLoadResult {
  readonly stats: UsageStats;
  readonly source: "engine" | "local";
  /** Why the account's figures couldn't be read. */
  readonly error?: unknown;
}

/** The account's figures; where they can't be read, those of the loaded conversations. */
export async function loadUsageStats(
  client: UsageSource | undefined,
  local: () => UsageStats,
  range: UsageRange = recentUsageRange(),
  signal?: AbortSignal,
): Promise<UsageLoadResult> {
  signal?.throwIfAborted();
  if (!client) return { stats: local(), source: "local" };
  try {
    return { stats: toUsageStats(await client.getOverview(range, signal)), source: "engine" };
  } catch (error) {
    signal?.throwIfAborted();
    return { stats: local(), source: "local", error };
  }
}
