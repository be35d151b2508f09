import { waitWithAbort } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import { callEngine, type RequestTransport } from "../../util/engineHttp";

/** What fills the context, as the engine breaks it down. */
export interface ContextUsage {
  readonly agent: string;
  readonly model: {
    readonly providerID: string;
    readonly modelID: string;
    readonly limit: { readonly context: number; readonly input?: number; readonly output: number };
  };
  readonly total: number;
  /** Whether the provider reported the total. */
  readonly source: "api" | "estimate";
  readonly estimated: number;
  readonly calibration: number;
  readonly categories: readonly ContextCategory[];
  readonly compaction: { readonly auto: boolean; readonly count: number; readonly threshold: number };
}

interface ContextCategory {
  readonly id: ContextCategoryID;
  readonly tokens: number;
  readonly items: readonly { readonly name: string; readonly tokens: number }[];
}

/** The names stand as they are in every language. */
export const CONTEXT_CATEGORY_LABELS = {
  system: "System prompt",
  tools: "Tool definitions",
  rules: "Rules",
  skills: "Skills",
  mcp: "MCP & dynamic tools",
  subagents: "Subagent definitions",
  conversation: "Conversation",
} as const;
type ContextCategoryID = keyof typeof CONTEXT_CATEGORY_LABELS;

const CONTEXT_USAGE_TIMEOUT_MS = 15_000;
const MAX_CACHED = 100;

function invalid(): never {
  throw new Error("Invalid context usage response");
}

function record(value: unknown) {
  return isPlainRecord(value) ? value : invalid();
}

function text(value: unknown): string {
  return typeof value === "string" ? value : invalid();
}

/** A finite number, by default from 0 on. */
function count(value: unknown, isAllowed = (number: number) => number >= 0): number {
  return typeof value === "number" && Number.isFinite(value) && isAllowed(value) ? value : invalid();
}

function list<T>(value: unknown, parse: (item: unknown) => T): T[] {
  return Array.isArray(value) ? value.map(parse) : invalid();
}

function isCategoryID(value: unknown): value is ContextCategoryID {
  return typeof value === "string" && Object.hasOwn(CONTEXT_CATEGORY_LABELS, value);
}

export function parseContextUsage(value: unknown): ContextUsage {
  const usage = record(value);
  const model = record(usage["model"]);
  const limit = record(model["limit"]);
  const compaction = record(usage["compaction"]);
  const { source } = usage;
  const { auto } = compaction;
  if ((source !== "api" && source !== "estimate") || typeof auto !== "boolean") return invalid();
  const size = (number: number) => number > 0;
  return {
    agent: text(usage["agent"]),
    model: {
      providerID: text(model["providerID"]),
      modelID: text(model["modelID"]),
      limit: {
        context: count(limit["context"], size),
        ...(limit["input"] !== undefined && { input: count(limit["input"], size) }),
        output: count(limit["output"], size),
      },
    },
    total: count(usage["total"]),
    source,
    estimated: count(usage["estimated"]),
    calibration: count(usage["calibration"]),
    categories: list(usage["categories"], (item) => {
      const { id, tokens, items } = record(item);
      if (!isCategoryID(id)) return invalid();
      const parts = list(items, (part) => ({
        name: text(record(part)["name"]),
        tokens: count(record(part)["tokens"]),
      }));
      return { id, tokens: count(tokens), items: parts };
    }),
    compaction: { auto, count: count(compaction["count"]), threshold: count(compaction["threshold"]) },
  };
}

export interface ContextUsageModel {
  readonly agent?: string | undefined;
  readonly providerID?: string | undefined;
  readonly modelID?: string | undefined;
}

const cache = new Map<string, { readonly transport: RequestTransport; readonly usage: ContextUsage }>();
const reads = new Map<
  string,
  { readonly transport: RequestTransport; readonly controller: AbortController; readonly result: Promise<ContextUsage> }
>();

function usageKey(directory: string, sessionID: string, { agent, providerID, modelID }: ContextUsageModel): string {
  return JSON.stringify([directory, sessionID, agent ?? "", providerID ?? "", modelID ?? ""]);
}

export function cachedContextUsage(
  directory: string,
  sessionID: string,
  model: ContextUsageModel = {},
  transport?: RequestTransport,
): ContextUsage | undefined {
  const cached = cache.get(usageKey(directory, sessionID, model));
  return !transport || cached?.transport === transport ? cached?.usage : undefined;
}

async function fetchUsage(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  model: ContextUsageModel,
  signal: AbortSignal,
): Promise<ContextUsage> {
  const { agent, providerID, modelID } = model;
  const query = new URLSearchParams(
    Object.entries({ agent, providerID, modelID }).flatMap(([name, value]) => (value ? [[name, value]] : [])),
  ).toString();
  const path = `/session/${encodeURIComponent(sessionID)}/context${query && `?${query}`}`;
  return parseContextUsage(await callEngine(transport, path, { directory, signal }));
}

function aborted(message: string): DOMException {
  return new DOMException(message, "AbortError");
}

function startRead(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  model: ContextUsageModel,
): Promise<ContextUsage> {
  const key = usageKey(directory, sessionID, model);
  if (cache.get(key)?.transport !== transport) cache.delete(key);
  const controller = new AbortController();
  const timer = setTimeout(
    () => controller.abort(aborted("Context usage request timed out")),
    CONTEXT_USAGE_TIMEOUT_MS,
  );
  const isLatest = () => reads.get(key)?.controller === controller;
  const result = fetchUsage(transport, directory, sessionID, model, controller.signal)
    .then((usage) => {
      if (isLatest()) {
        if (cache.size > MAX_CACHED) cache.clear();
        cache.set(key, { transport, usage });
      }
      return usage;
    })
    .finally(() => {
      clearTimeout(timer);
      if (isLatest()) reads.delete(key);
    });
  reads.set(key, { transport, controller, result });
  return result;
}

/** Calls for the same breakdown during a read share it. The signal ends only the caller's own wait. */
export async function readContextUsage(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  model: ContextUsageModel = {},
  signal?: AbortSignal,
): Promise<ContextUsage> {
  if (signal?.aborted) throw signal.reason ?? aborted("Context usage read aborted");
  const running = reads.get(usageKey(directory, sessionID, model));
  if (running?.transport === transport) return waitWithAbort(running.result, signal);
  running?.controller.abort(aborted("Context usage request superseded"));
  return waitWithAbort(startRead(transport, directory, sessionID, model), signal);
}

// In words and shares

export type CompactionState =
  | { readonly state: "disabled" | "unknown" }
  | { readonly state: "unreported"; readonly threshold: number }
  | { readonly state: "ready" | "exceeded"; readonly threshold: number; readonly remaining: number };

export function compactionState({ source, compaction }: ContextUsage): CompactionState {
  const { auto, count: used, threshold } = compaction;
  if (!auto) return { state: "disabled" };
  if (threshold <= 0) return { state: "unknown" };
  if (source !== "api") return { state: "unreported", threshold };
  return { state: used > threshold ? "exceeded" : "ready", threshold, remaining: Math.max(0, threshold - used) };
}

export interface UsageSegment {
  readonly id: ContextCategoryID | undefined;
  /** Of the whole bar. */
  readonly percent: number;
}

export function contextUsageSegments({ total, model, categories }: ContextUsage): UsageSegment[] {
  const filled = Math.min(100, (total / model.limit.context) * 100);
  const sum = categories.reduce((all, { tokens }) => all + tokens, 0);
  if (sum === 0) return [{ id: undefined, percent: filled }];
  return categories
    .filter(({ tokens }) => tokens > 0)
    .map(({ id, tokens }) => ({ id, percent: (tokens / sum) * filled }));
}

function formatTokens(tokens: number, decimals: number): string {
  if (tokens < 1_000) return String(tokens);
  if (tokens < 1_000_000) return `${(tokens / 1_000).toFixed(decimals)}K`;
  return `${(tokens / 1_000_000).toFixed(decimals)}M`;
}

/** "1.5K" */
export function formatTokensCompact(tokens: number): string {
  return formatTokens(tokens, 1);
}

/** "2K" */
export function formatTokensRounded(tokens: number): string {
  return formatTokens(tokens, 0);
}
