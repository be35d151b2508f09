/*
 * Shows a year of account usage as totals, a heatmap and model shares, next to the model quota and
 * the switch for the sidebar quota. useUsage runs a loader for the present owner and date range,
 * stores the states the loader reports, and uses the latest only while it still matches that
 * request. Until then it returns an empty local result, so the parts below have stats to draw from
 * the start. The source and error of the result, together with the syncing flag, choose the
 * wording.
 */
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useAuthStatus } from "../../runtime/account/authStatus";
import { useOptionalRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { Switch } from "../../ui/Choice";
import { useLocalCalendarDay } from "../../ui/hooks";
import { ApiResponseError } from "../../util/engineHttp";
import { type AccountReadScope, accountOwnerKey, getAccountReadScope } from "./accountReads";
import { createUsageOverviewReader, EngineUsageUnavailableError, type UsageLoadResult } from "./client";
import { computeLocalUsage, emptyLocalUsage } from "./localUsage";
import { ModelQuotaWidget } from "./ModelQuotaWidget";
import { UsageHeatmap } from "./UsageHeatmap";
import "./UsagePane.css";
import { createUsageLoader, type UsageLoadState } from "./usageLoader";
import { recentUsageRange, type UsageStats } from "./usageStats";

const MODEL_ROWS = 4;

/** "999", "1.0K", "12.3M". */
function formatCompactCount(value: number): string {
  // Units run from large to small and the first that fits wins: 12345678 is divided by 1e6 and
  // gives "12.3M". Below 1000 none fits, the empty array leaves size undefined, and the fraction
  // is cut off.
  const [size, unit] =
    (
      [
        [1e9, "B"],
        [1e6, "M"],
        [1e3, "K"],
      ] as const
    ).find(([each]) => value >= each) ?? [];
  return size ? `${(value / size).toFixed(1)}${unit}` : String(Math.trunc(value));
}

/** Why the figures are those of the loaded conversations. */
function usageFallbackReason(error: unknown): string {
  if (error instanceof EngineUsageUnavailableError) {
    const { reason, httpStatus } = error;
    if (reason === "missing") return translate("ws.usage.missing");
    if (["expired", "disabled", "superseded"].includes(reason)) return translate("ws.usage.expired");
    if (reason === "invalid_response") return translate("ws.usage.invalid");
    if (reason === "http_error") {
      // The status brings its own leading space and brackets, so the message closes up when there
      // is none.
      return translate("ws.usage.http", { status: httpStatus === undefined ? "" : ` (HTTP ${httpStatus})` });
    }
    return translate(reason === "network_error" ? "ws.usage.network" : "ws.usage.unavailable");
  }
  // Errors of any other kind get the general text, with no status to name.
  if (!(error instanceof ApiResponseError)) return translate("ws.usage.localFallback");
  return error.status === 404
    ? translate("ws.usage.unsupported")
    : translate("ws.usage.engineHttp", { status: error.status });
}

interface ShownUsage {
  readonly result: UsageLoadResult;
  readonly syncing: boolean;
}

/** The usage of the last year. It is loaded again for another account, and on another day. */
function useUsage(): ShownUsage {
  const runtime = useOptionalRuntime();
  const { directory } = useRuntimeBoot();
  const owner = accountOwnerKey(directory, useAuthStatus(directory));
  const scope = runtime ? getAccountReadScope(runtime) : undefined;
  const today = useLocalCalendarDay();
  // The initializer gives one object for the life of the component. It is an effect dependency,
  // and a new one at each render would start the loader over and over.
  const [empty] = useState(emptyLocalUsage);
  const [stored, setStored] = useState<{ readonly scope: AccountReadScope | undefined; state: UsageLoadState }>();
  const { from, to } = recentUsageRange(undefined, today);
  // A string compares by value, so an equal owner and range do not restart the effect. The same
  // string goes to load and is matched against state.owner below, which thus covers the dates as
  // well as the account.
  const request = JSON.stringify([owner, from, to]);

  useEffect(() => {
    const loader = createUsageLoader({
      client: runtime ? createUsageOverviewReader(runtime, directory, owner) : undefined,
      // Read from the store at the time of the call, not when the effect ran.
      local: () => (runtime ? computeLocalUsage(runtime.store.get()) : empty),
      subscribeLocal: runtime?.store.subscribe,
      range: { from, to },
      onChange(state) {
        // A late answer for a scope that is no longer current is dropped. Without a runtime there
        // is no scope, and the state is taken as it comes.
        if (!scope || scope.current()) setStored({ scope, state });
      },
    });
    void loader.load(request);
    return loader.dispose;
  }, [runtime, directory, scope, owner, from, to, request, empty]);

  // After a change of account or day, stored still holds the previous answer until the new loader
  // reports. Comparing scope and request keeps those figures off the screen in between.
  const isCurrent = stored?.scope === scope && stored?.state.owner === request && (!scope || scope.current());
  const shown = isCurrent ? stored?.state : undefined;
  // Without a runtime nothing counts as syncing; with one, the time before the first matching
  // state does too.
  return {
    result: shown?.result ?? { stats: empty, source: "local" },
    syncing: runtime !== null && (!shown || shown.loading),
  };
}

export interface UsagePaneProps {
  readonly showSidebarQuota: boolean;
  readonly onShowSidebarQuotaChange: (shown: boolean) => void;
}

/** What the account has used in the last year. */
export function UsagePane({ showSidebarQuota, onShowSidebarQuotaChange }: UsagePaneProps) {
  useLocale();
  const { result, syncing } = useUsage();
  const { stats, source, error } = result;
  const isEngine = source === "engine";

  const scopeText = () => {
    if (isEngine) return translate("ws.usage.year");
    const { loadedSessions: sessions, loadedWorkspaces: workspaces } = stats;
    return sessions > 0 ? translate("ws.usage.loaded", { sessions, workspaces }) : translate("ws.usage.noSessions");
  };
  // Syncing goes first, so the reason for an error is not given while a load is still running.
  const note = () => {
    if (syncing) return translate("ws.usage.syncing");
    if (isEngine) return translate("ws.usage.actual");
    return error === undefined ? translate("ws.usage.tokenHint") : usageFallbackReason(error);
  };
  // Shown when the total is 0, which is not yet a final answer while syncing.
  const emptyNote = () => {
    if (syncing) return translate("ws.usage.loading");
    return translate(isEngine ? "ws.usage.emptyPortal" : "ws.usage.emptyLocal");
  };
  // Engine totals are labelled as tokens; local ones as estimated tokens, with input and output
  // listed apart.
  return (
    <div className="usage-pane" data-testid="usage-pane" data-source={source}>
      <p className="usage-scope" data-source={source}>
        <span className={isEngine ? "mark done" : "mark idle"} aria-hidden="true" />
        {scopeText()} <span className="muted">{note()}</span>
      </p>
      <dl className="usage-metrics">
        <Metric
          label={translate("ws.usage.activeDays")}
          value={String(stats.activeDays)}
          detail={translate("ws.usage.lastYear")}
        />
        <Metric
          label={translate(isEngine ? "ws.usage.tokens" : "ws.usage.estimatedTokens")}
          value={formatCompactCount(stats.totalTokens)}
          detail={
            isEngine
              ? translate("ws.usage.portal")
              : translate("ws.usage.io", {
                  input: formatCompactCount(stats.inputTokens),
                  output: formatCompactCount(stats.outputTokens),
                })
          }
        />
        <Metric
          label={translate("ws.usage.requests")}
          value={formatCompactCount(stats.requests)}
          detail={translate("ws.usage.activityOnly")}
        />
      </dl>
      <section>
        <header>
          <h4>{translate("ws.usage.heatmap")}</h4>
          <span className="muted num">{translate("ws.usage.range", { from: stats.from, to: stats.to })}</span>
        </header>
        <UsageHeatmap stats={stats} />
        {stats.totalTokens === 0 && <p className="muted">{emptyNote()}</p>}
      </section>
      <ModelQuotaWidget />
      <ModelShares stats={stats} hasError={error !== undefined} isEngine={isEngine} />
      <div className="setting">
        <span className="grow">{translate("settings.showSidebarQuota")}</span>
        <Switch
          label={translate("settings.showSidebarQuota")}
          checked={showSidebarQuota}
          onChange={onShowSidebarQuotaChange}
        />
      </div>
    </div>
  );
}

/**
 * Expects finished text; the callers do the formatting.
 */
function Metric({ label, value, detail }: Readonly<Record<"label" | "value" | "detail", string>>) {
  return (
    <div>
      <dt>{label}</dt>
      <dd className="num">{value}</dd>
      <dd className="muted">{detail}</dd>
    </div>
  );
}

interface ModelSharesProps {
  readonly stats: UsageStats;
  /**
   * Has a bearing only on the empty text of a local result.
   */
  readonly hasError: boolean;
  readonly isEngine: boolean;
}

function ModelShares({ stats, hasError, isEngine }: ModelSharesProps) {
  const rows = stats.models.slice(0, MODEL_ROWS);
  // Bars are measured against the first row, which relies on models being sorted by tokens,
  // largest first: 200 and 50 give 100% and 25%. The check for 0 below avoids dividing by it.
  const most = rows[0]?.tokens ?? 0;
  const emptyKey = isEngine ? "ws.usage.noPortalModels" : hasError ? "ws.usage.noLocalModels" : "ws.usage.modelHint";
  return (
    <section>
      <header>
        <h4>{translate("ws.usage.models")}</h4>
        <span className="muted">{translate(rows.length > 0 ? "ws.usage.byTokens" : "ws.usage.noLoaded")}</span>
      </header>
      {rows.map(({ id, tokens }) => (
        <div key={id} className="usage-model">
          <span className="cut" title={id}>
            {id}
          </span>
          <span className="usage-bar" aria-hidden="true">
            <i style={{ width: `${most > 0 ? (tokens / most) * 100 : 0}%` }} />
          </span>
          <span className="num">{formatCompactCount(tokens)}</span>
        </div>
      ))}
      {rows.length === 0 && <p className="muted">{translate(emptyKey)}</p>}
    </section>
  );
}
