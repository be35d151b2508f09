/*
 * Renders the remaining model quota, either as a section with one meter per row or as compact text
 * lines. ModelQuotaWidget takes the data from useModelQuota and hands it to ModelQuotaPanel, which
 * picks the layout by variant. Both layouts get a row's wording from valueText and the general
 * notice from noticeKey, and both hold back notice and figures while loading is set. The refresh
 * callback serves the button of the detailed layout; the compact lines do not use it.
 */
import { RotateCw } from "lucide-react";
import type { MessageKey } from "../../i18n/catalogue";
import { joinPhrases } from "../../i18n/format";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import type { ModelQuotaRow, ModelQuotaView } from "./quota";
import { useModelQuota } from "./useModelQuota";
import "./ModelQuotaWidget.css";

/**
 * Inclusive: a ready row at exactly 20 percent is marked low, one at 20.1 is not.
 */
const LOW_PERCENT = 20;
/**
 * Reset times are printed in this zone whatever the device is set to: 16:00 UTC reads as 00:00 on
 * the following day.
 */
const BEIJING = "Asia/Shanghai";

export type QuotaVariant = "settings" | "sidebar" | "account";

export interface ModelQuotaPanelProps {
  readonly view: ModelQuotaView;
  readonly loading?: boolean;
  readonly refreshing?: boolean;
  readonly onRefresh?: (() => void) | undefined;
  readonly variant?: QuotaVariant;
}

/** The day's model quota of the account. */
export function ModelQuotaWidget({ variant = "settings" }: { readonly variant?: QuotaVariant }) {
  const { refresh, ...quota } = useModelQuota();
  return <ModelQuotaPanel {...quota} onRefresh={refresh} variant={variant} />;
}

export function ModelQuotaPanel({ variant = "settings", ...props }: ModelQuotaPanelProps) {
  useLocale();
  return variant === "settings" ? <QuotaDetails {...props} /> : <QuotaLines {...props} variant={variant} />;
}

/**
 * The status decides first; the reason counts only for a status other than the three named here.
 * Undefined means there is nothing to report.
 */
function noticeKey({ status, reason }: ModelQuotaView): MessageKey | undefined {
  if (status === "ready") return undefined;
  if (status === "stale") return "ws.quota.stale";
  if (status === "disabled") return "ws.quota.disabled";
  if (reason === "missing" || reason === "expired") return "ws.quota.login";
  if (reason === "not_synced") return "ws.quota.unsynced";
  return reason === "invalid_response" || reason === "http_error" ? "ws.quota.service" : "ws.quota.failed";
}

const formatNumber = (value: number, digits: number) =>
  new Intl.NumberFormat(getLocale(), { maximumFractionDigits: digits }).format(value);

/**
 * A tiny positive rest would round to 0 and look used up, so 0.004 becomes "< 0.01", while 0
 * itself stays "0".
 */
const formatPoints = (value: number) => (value > 0 && value < 0.01 ? "< 0.01" : formatNumber(value, 2));

/**
 * The order of the checks matters. Loading hides everything, then come the states that are put
 * into words whatever the percentage, then a known percentage, even of a stale row. A stale row
 * with 42.36 left shows 42.4; without a figure it says that a refresh is pending.
 */
function valueText({ state, remainingPercent }: ModelQuotaRow, loading: boolean): string {
  if (loading) return translate("ws.loading");
  if (state === "unlimited") return translate("ws.quota.unlimited");
  if (state === "disabled" || state === "dormant") return translate("ws.quota.off");
  if (remainingPercent !== null) return translate("ws.quota.percent", { n: formatNumber(remainingPercent, 1) });
  if (state === "unavailable") return translate("ws.quota.unavailable");
  return translate(state === "stale" ? "ws.quota.refreshPending" : "ws.quota.syncPending");
}

/**
 * The key is built from the id, so a new row id needs its own ws.quota message.
 */
const label = ({ id }: ModelQuotaRow) => translate(`ws.quota.${id}`);

interface QuotaLinesProps extends Omit<ModelQuotaPanelProps, "variant"> {
  readonly variant: "sidebar" | "account";
}

/** Two short lines, for narrow places. */
function QuotaLines({ view, loading = false, variant }: QuotaLinesProps) {
  const notice = loading ? undefined : noticeKey(view);
  return (
    <section
      className="quota-lines"
      data-variant={variant}
      data-testid="model-quota"
      aria-label={translate("ws.quota.today")}
      title={notice && translate(notice)}
    >
      {view.rows.map((row) => {
        const text = valueText(row, loading);
        // valueText may have answered with words for a row that still carries a percentage; such a
        // row must not be shown as a number here.
        const hasPercent = !loading && row.remainingPercent !== null && !HIDES_PERCENT.has(row.state);
        return (
          <div key={row.id} title={variant === "sidebar" ? `${label(row)} · ${text}` : undefined}>
            <span className="grow">{label(row)}</span>
            <span className="num" role="img" aria-label={text}>
              {hasPercent && row.remainingPercent !== null ? (
                <>
                  {translate("ws.quota.remaining")}
                  <b>{formatNumber(row.remainingPercent, 1)}%</b>
                  {translate("ws.quota.remainingSuffix")}
                </>
              ) : (
                text
              )}
            </span>
          </div>
        );
      })}
    </section>
  );
}

/**
 * Keep in step with the states valueText answers before it looks at the percentage, or the visible
 * text and the label would disagree.
 */
const HIDES_PERCENT: ReadonlySet<ModelQuotaRow["state"]> = new Set(["unlimited", "disabled", "dormant"]);

function resetText({ resetAt }: ModelQuotaRow): string | undefined {
  if (resetAt === null) return undefined;
  const date = new Intl.DateTimeFormat(getLocale(), {
    timeZone: BEIJING,
    month: "short",
    day: "numeric",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).format(new Date(resetAt));
  return translate("ws.quota.reset", { date });
}

function rowCaption({ id, state }: ModelQuotaRow): string {
  if (id === "ordinary") return translate("ws.quota.shared");
  if (state === "dormant") return translate("ws.quota.dormant");
  if (state === "disabled") return translate("ws.quota.strongDisabled");
  return translate(state === "unknown" ? "ws.quota.strongUnknown" : "ws.quota.strongShared");
}

function QuotaDetails({ view, loading = false, refreshing = false, onRefresh }: Omit<ModelQuotaPanelProps, "variant">) {
  const notice = loading ? undefined : noticeKey(view);
  // A row without a reset time adds nothing, because flatMap flattens the empty array away. Equal
  // texts merge: two rows with the same time leave one entry, which can go into the header; two
  // different times leave two, and each row then shows its own.
  const resets = new Set(view.rows.flatMap((row) => resetText(row) ?? []));
  const [onlyReset] = resets;
  const status = notice ? translate(notice) : resets.size === 1 ? onlyReset : translate("ws.quota.daily");
  return (
    <section className="quota-details" data-testid="model-quota" aria-label={translate("ws.quota.heading")}>
      <header>
        <h4>{translate("ws.quota.heading")}</h4>
        <span className="grow muted" role={notice && "status"}>
          {status}
        </span>
        <Button
          icon
          tone="quiet"
          size="s"
          aria-label={translate("ws.quota.refresh")}
          tip={translate("ws.quota.refresh")}
          disabled={refreshing || !onRefresh}
          onClick={onRefresh}
        >
          <RotateCw className="i i-s" />
        </Button>
      </header>
      {view.rows.map((row) => (
        <QuotaMeter key={row.id} row={row} loading={loading} ownReset={resets.size > 1 ? resetText(row) : undefined} />
      ))}
    </section>
  );
}

interface QuotaMeterProps {
  readonly row: ModelQuotaRow;
  readonly loading: boolean;
  /** When this row is reset, if the rows are reset at different times. */
  readonly ownReset: string | undefined;
}

function QuotaMeter({ row, loading, ownReset }: QuotaMeterProps) {
  const { id, state, maxPercent, remainingPercent, remainingPoints, limitPoints, limitedByTotal } = row;
  // Points and the meter need fresh data. A stale row may still show its percentage as text, but
  // its meter stays empty and is marked unknown.
  const isReady = !loading && state === "ready";
  const text = valueText(row, loading);
  const hasShare = id === "strong" && maxPercent !== null && state !== "disabled";
  const caption = hasShare
    ? translate("ws.quota.share", { n: maxPercent, limit: limitedByTotal ? translate("ws.quota.limit") : "" })
    : rowCaption(row);
  const hasPoints = isReady && remainingPoints !== null;
  const value = hasPoints ? translate("ws.quota.points", { n: formatPoints(remainingPoints) }) : text;
  // With 12.5 points left of 50 and 25 percent, the points are the main value, and the total and
  // percentage stand below. Without points the percentage is already the main value, so it is not
  // repeated.
  const below = hasPoints
    ? [
        limitPoints !== null && translate("ws.quota.totalPoints", { n: formatPoints(limitPoints) }),
        remainingPercent !== null && text,
      ]
        .filter(Boolean)
        .join(" · ")
    : "";
  const percent = isReady ? remainingPercent : null;
  // Zero and unknown both draw an empty bar; the data attributes tell them apart. They become
  // undefined instead of false because React would write out data-low="false", which a selector
  // for the bare attribute still matches.
  return (
    <div className="quota-row">
      <span className="grow">
        {label(row)}
        <small title={rowCaption(row)}>{[caption, ownReset].filter(Boolean).join(" · ")}</small>
      </span>
      <span
        className="quota-meter"
        role="meter"
        aria-label={translate("ws.quota.meter", { label: label(row) })}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent ?? 0}
        aria-valuetext={joinPhrases([value, below])}
        data-low={(percent !== null && percent <= LOW_PERCENT) || undefined}
        data-unknown={percent === null || undefined}
      >
        <i style={{ width: `${percent ?? 0}%` }} />
      </span>
      <span className="quota-value num">
        {value}
        {below && <small>{below}</small>}
      </span>
    </div>
  );
}
