import type { MessageInfo, ModelLimit, ModelRef, ProviderInventory } from "@ostrel/protocol/engine";
import { isCompactionSummaryWithoutError } from "../../thread/models/records";

/** How full a model's context is, estimated from the tokens of the last answer. Asks the engine nothing. */

type PressureSeverity = "normal" | "warning" | "danger";

interface PressureMeasure {
  readonly used: number;
  readonly limit: number;
  readonly ratio: number;
}

export interface ContextPressure {
  readonly messageID: string;
  readonly model: ModelRef;
  /** All tokens against the whole context. */
  readonly context: PressureMeasure;
  /** What the next request carries, where the model limits that. */
  readonly input?: PressureMeasure;
  readonly severity: PressureSeverity;
  readonly dominant: "context" | "input";
  readonly tokens: {
    readonly input: number;
    readonly output: number;
    readonly reasoning: number;
    readonly cacheRead: number;
    readonly cacheWrite: number;
  };
  /** The answer came from another model than the one whose limits count. */
  readonly estimated: boolean;
}

const WARNING_RATIO = 0.7;
const DANGER_RATIO = 0.9;
const NOTHING_READ = { input: 0, reasoning: 0, cache: { read: 0, write: 0 } };

function pressureSeverity(ratio: number): PressureSeverity {
  if (ratio >= DANGER_RATIO) return "danger";
  return ratio >= WARNING_RATIO ? "warning" : "normal";
}

function isPositive(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}

function findLimit(providers: ProviderInventory, { providerID, modelID }: ModelRef): ModelLimit | undefined {
  const provider = providers.all.find(({ id }) => id === providerID);
  const limit = Object.values(provider?.models ?? {}).find(({ id }) => id === modelID)?.limit;
  const isValid =
    limit &&
    isPositive(limit.context) &&
    isPositive(limit.output) &&
    (limit.input === undefined || isPositive(limit.input));
  return isValid ? limit : undefined;
}

export function estimateContextPressure(
  messages: readonly MessageInfo[] | undefined,
  providers: ProviderInventory | undefined,
  selectedModel?: ModelRef,
): ContextPressure | undefined {
  const message = messages?.findLast(({ role, tokens }) => role === "assistant" && isPositive(tokens?.output));
  if (!message?.id || !message.tokens || !providers?.all) return undefined;
  const { providerID, modelID } = message;
  const own = providerID && modelID ? { providerID, modelID } : undefined;
  const model = selectedModel ?? own;
  const limit = model && findLimit(providers, model);
  const { output } = message.tokens;
  // Of all that a compaction has read, only its summary stays.
  const { input, reasoning, cache } = isCompactionSummaryWithoutError(message) ? NOTHING_READ : message.tokens;
  const tokens = { input, output, reasoning, cacheRead: cache?.read, cacheWrite: cache?.write };
  const counts = Object.values(tokens);
  if (!limit || !counts.every((count) => Number.isFinite(count) && count >= 0)) return undefined;
  const measure = (used: number, max: number): PressureMeasure => ({ used, limit: max, ratio: used / max });
  const context = measure(
    counts.reduce((total, count) => total + count, 0),
    limit.context,
  );
  // The next request carries the last answer too.
  const next = limit.input === undefined ? undefined : measure(input + tokens.cacheRead + output, limit.input);
  return {
    messageID: message.id,
    model,
    context,
    ...(next && { input: next }),
    severity: pressureSeverity(Math.max(context.ratio, next?.ratio ?? 0)),
    dominant: next && next.ratio > context.ratio ? "input" : "context",
    tokens,
    estimated: own?.providerID !== model.providerID || own.modelID !== model.modelID,
  };
}
