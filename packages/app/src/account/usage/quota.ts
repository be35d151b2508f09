import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";

/** The daily allowance of an account, as the engine reports it and as the views show it. Its day is that of UTC+8. */

const DAY_MS = 24 * 60 * 60 * 1000;
const DAY_OFFSET_MS = 8 * 60 * 60 * 1000;

/** The models that cost most, in the order in which their groups are preferred. */
const STRONG_GROUPS = ["strong-pro-canary", "strong"] as const;

const QUOTA_UNAVAILABLE_REASONS = [
  "missing",
  "expired",
  "disabled",
  "network_error",
  "superseded",
  "http_error",
  "invalid_response",
] as const;
export type QuotaReason = (typeof QUOTA_UNAVAILABLE_REASONS)[number] | "not_synced" | "stale";

type QuotaViewStatus = "ready" | "unavailable" | "disabled" | "stale";
type QuotaRowState = QuotaViewStatus | "unknown" | "unlimited" | "dormant";

export interface ModelQuotaRow {
  readonly id: "ordinary" | "strong";
  readonly state: QuotaRowState;
  /** 0 to 100, with one decimal. */
  readonly remainingPercent: number | null;
  readonly remainingUsd: number | null;
  readonly limitUsd: number | null;
  readonly usedUsd: number | null;
  readonly remainingPoints: number | null;
  readonly limitPoints: number | null;
  /** Of the strong models: their share of the plan. */
  readonly maxPercent: number | null;
  /** The strong models are limited by the plan's balance, not by their own. */
  readonly limitedByTotal: boolean;
  readonly resetAt: string | null;
}

export interface ModelQuotaView {
  readonly status: QuotaViewStatus;
  readonly reason?: QuotaReason;
  readonly quotaDate: string | null;
  readonly rows: readonly [ordinary: ModelQuotaRow, strong: ModelQuotaRow];
}

export class ModelQuotaProtocolError extends Error {
  override readonly name = "ModelQuotaProtocolError";
  constructor() {
    super("Invalid Engine model quota response");
  }
}

type Amount = number | null;

/** A number, also as text, that is finite and not negative. */
function amount(value: unknown): Amount {
  const isText = typeof value === "string" && value.trim() !== "";
  if (typeof value !== "number" && !isText) return null;
  const number = Number(value);
  return Number.isFinite(number) && number >= 0 ? number : null;
}

export function isDateText(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const time = Date.parse(`${value}T00:00:00Z`);
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value);
}

export function quotaDayOf(clock: number | Date): string {
  const time = new Date(clock).getTime();
  if (Number.isNaN(time)) throw new TypeError("Model quota clock must be a valid date");
  return new Date(time + DAY_OFFSET_MS).toISOString().slice(0, 10);
}

/** When the quota day of an instant ends. */
export function nextQuotaDay(day: string): number {
  return Date.parse(`${day}T00:00:00Z`) - DAY_OFFSET_MS + DAY_MS;
}

const EMPTY_ROW = {
  remainingPercent: null,
  remainingUsd: null,
  limitUsd: null,
  usedUsd: null,
  remainingPoints: null,
  limitPoints: null,
  maxPercent: null,
  limitedByTotal: false,
  resetAt: null,
} as const;

function uniformView(
  status: Exclude<QuotaViewStatus, "ready">,
  reason?: QuotaReason,
  quotaDate: string | null = null,
): ModelQuotaView {
  const row = <Id extends string>(id: Id) => ({ id, state: status, ...EMPTY_ROW });
  return { status, ...(reason && { reason }), quotaDate, rows: [row("ordinary"), row("strong")] };
}

export const unavailableQuota = (reason: QuotaReason): ModelQuotaView => uniformView("unavailable", reason);

/** What belongs to another day has to be read again. */
export function recheckQuotaDay(view: ModelQuotaView, now: number | Date = Date.now()): ModelQuotaView {
  const isOld = view.status === "ready" && view.quotaDate !== quotaDayOf(now);
  return isOld ? uniformView("stale", "stale", view.quotaDate) : view;
}

function remaining(limit: Amount, used: Amount, reported: Amount): Amount {
  if (reported !== null) return limit === null ? reported : Math.min(limit, reported);
  if (limit === 0) return 0;
  return limit === null || used === null ? null : Math.max(0, limit - used);
}

function percentLeft(limit: Amount, left: Amount): Amount {
  if (limit === null || left === null) return null;
  return limit === 0 ? 0 : Math.min(100, Math.round((left / limit) * 1000) / 10);
}

/** Amounts come in the account's unit; which one, only the whole reply tells. */
function createUnits(quota: PlainRecord, record: PlainRecord) {
  const texts = [record["unit"], quota["display_unit"]].filter((unit) => typeof unit === "string");
  const [unit = "legacy"] = new Set(texts).size > 1 ? ["unknown"] : texts;
  const rateAmount = amount(quota["points_per_cny"]);
  const rate = rateAmount === 0 ? null : rateAmount;
  const isKnown = ["legacy", "points", "usd", "cny"].includes(unit);
  return {
    isPoints: unit === "points",
    /** Limits of the plan and of a group can be compared. */
    isComparable: isKnown && unit !== "usd",
    money(value: unknown): Amount {
      if (!isKnown) return null;
      const known = amount(value);
      if (unit !== "points") return known;
      return known === null || rate === null ? null : amount(known / rate);
    },
    points(money: Amount): Amount {
      const isConvertible = unit === "points" || unit === "cny";
      return !isConvertible || money === null || rate === null ? null : amount(money * rate);
    },
  };
}
type Units = ReturnType<typeof createUnits>;

function resetTime(quotaDate: string, text?: unknown): string {
  const hasZone = typeof text === "string" && /(?:z|[+-]\d{2}:\d{2})$/i.test(text);
  const given = hasZone ? Date.parse(text) : Number.NaN;
  return new Date(Number.isNaN(given) ? nextQuotaDay(quotaDate) : given).toISOString();
}

interface Plan {
  readonly row: ModelQuotaRow;
  readonly isUnlimited: boolean;
}

function readPlan(record: PlainRecord, date: string, { isPoints, money, points }: Units): Plan {
  const rawLimit = amount(record["daily_limit_usd"]);
  // A limit of 0 is no limit.
  const isUnlimited = record["unlimited"] === true || rawLimit === 0;
  const limitUsd = isUnlimited ? null : money(record["daily_limit_usd"]);
  const usedUsd = money(record["used_usd"]);
  const remainingUsd = isUnlimited ? null : remaining(limitUsd, usedUsd, money(record["remaining_usd"]));
  const rawRemaining = remaining(rawLimit, amount(record["used_usd"]), amount(record["remaining_usd"]));
  const limitPoints = isUnlimited ? null : isPoints ? rawLimit : points(limitUsd);
  const remainingPoints = isUnlimited ? null : isPoints ? rawRemaining : points(remainingUsd);
  const isUnknown = remainingUsd === null && remainingPoints === null;
  return {
    isUnlimited,
    row: {
      ...EMPTY_ROW,
      id: "ordinary",
      state: isUnlimited ? "unlimited" : isUnknown ? "unknown" : "ready",
      remainingPercent: isPoints ? percentLeft(limitPoints, remainingPoints) : percentLeft(limitUsd, remainingUsd),
      remainingUsd,
      limitUsd,
      usedUsd,
      remainingPoints,
      limitPoints,
      resetAt: resetTime(date),
    },
  };
}

function readGroups(list: unknown): ReadonlyMap<string, PlainRecord> {
  if (list === undefined || list === null) return new Map();
  if (!Array.isArray(list)) throw new ModelQuotaProtocolError();
  return new Map(
    list.map((entry: unknown) => {
      if (!isPlainRecord(entry) || typeof entry["group_key"] !== "string") throw new ModelQuotaProtocolError();
      return [entry["group_key"], entry];
    }),
  );
}

const isDormant = (usage: PlainRecord | undefined) => usage?.["is_dormant"] === true || usage?.["status"] === "dormant";

function readStrongModels(quota: PlainRecord, date: string, plan: Plan, units: Units): ModelQuotaRow {
  const caps = readGroups(quota["group_caps"]);
  const usages = readGroups(quota["usage_by_group"]);
  const candidates = STRONG_GROUPS.filter((group) => caps.get(group)?.["enabled"] !== false);
  const isAwake = (group: string) => !isDormant(usages.get(group));
  const group =
    candidates.find((each) => caps.has(each) && isAwake(each)) ??
    candidates.find((each) => usages.has(each) && isAwake(each)) ??
    candidates.find((each) => caps.has(each)) ??
    candidates.find((each) => usages.has(each));
  if (!group) {
    const isOff = STRONG_GROUPS.some((each) => caps.get(each)?.["enabled"] === false);
    return { ...EMPTY_ROW, id: "strong", state: isOff ? "disabled" : "unknown" };
  }

  const cap = caps.get(group);
  const usage = usages.get(group);
  const { isUnlimited: isPlanUnlimited, row } = plan;
  const total = row.remainingUsd;
  const dormant = isDormant(usage);
  const maxPercent = amount(cap?.["max_percent"]) ?? amount(usage?.["max_percent"]);
  const groupLimit = amount(usage?.["limit_usd"]) ?? amount(cap?.["limit_usd"]);
  const shareLimit = row.limitUsd === null || maxPercent === null ? null : amount((row.limitUsd * maxPercent) / 100);
  const hasNoLimit = groupLimit === 0 || (groupLimit === null && maxPercent !== null);
  const isUnlimited = isPlanUnlimited && maxPercent !== 0 && hasNoLimit;
  const limit = maxPercent === 0 ? 0 : isUnlimited ? null : (groupLimit ?? shareLimit);
  const usedUsd = amount(usage?.["used_usd"]);
  const own = isUnlimited ? null : remaining(limit, usedUsd, amount(usage?.["remaining_usd"]));

  const effective = (): Amount => {
    if (dormant) return null;
    if (own === 0 || (!isPlanUnlimited && total === 0)) return 0;
    if (isPlanUnlimited) return own;
    return !units.isComparable || own === null || total === null ? null : Math.min(own, total);
  };
  const left = effective();
  const isTotalDecisive = total !== null && (total === 0 || units.isComparable);
  const limitedByTotal = !dormant && !isPlanUnlimited && isTotalDecisive && (own === null ? total === 0 : total < own);
  const hasPoints = !dormant && !isUnlimited;
  return {
    id: "strong",
    state: dormant ? "dormant" : isUnlimited ? "unlimited" : left === null ? "unknown" : "ready",
    remainingPercent: percentLeft(limit, left),
    remainingUsd: left,
    limitUsd: limit,
    usedUsd,
    remainingPoints: hasPoints ? units.points(left) : null,
    limitPoints: hasPoints ? units.points(limit) : null,
    maxPercent,
    limitedByTotal,
    resetAt: resetTime(date, usage?.["reset_at"]),
  };
}

export function buildModelQuotaView(reply: unknown, now: number | Date = Date.now()): ModelQuotaView {
  if (!isPlainRecord(reply)) throw new ModelQuotaProtocolError();
  const { status, enabled, quota = null } = reply;
  if (status === "unavailable") {
    return unavailableQuota(QUOTA_UNAVAILABLE_REASONS.find((each) => each === reply["reason"]) ?? "invalid_response");
  }
  if (status !== "ready" || typeof enabled !== "boolean") throw new ModelQuotaProtocolError();
  if (!enabled) return uniformView("disabled");
  if (quota === null) return unavailableQuota("not_synced");
  const record = isPlainRecord(quota) ? quota["quota"] : undefined;
  if (!isPlainRecord(quota) || !isPlainRecord(record) || !isDateText(record["date"])) {
    throw new ModelQuotaProtocolError();
  }
  const { date } = record;
  if (date !== quotaDayOf(now)) return uniformView("stale", "stale", date);
  const units = createUnits(quota, record);
  const plan = readPlan(record, date, units);
  return { status: "ready", quotaDate: date, rows: [plan.row, readStrongModels(quota, date, plan, units)] };
}
