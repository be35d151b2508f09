import { describeRequestFailure } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import type { HistoryWindowState } from "../../runtime/history/historyWindows";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import { Notice } from "../../ui/Notice";
import "./HistoryStates.css";

export function HydrationLoadingPlaceholder() {
  return (
    <div className="hydration-loading late" role="status" aria-live="polite" data-testid="session-hydration-loading">
      <BrandMark size={48} busy />
      <span className="sr">{translate("thread.loading")}</span>
    </div>
  );
}

export interface HistoryNoticesProps {
  readonly hydrated: boolean;
  readonly hydrationError: { readonly cause: unknown } | undefined;
  readonly window: HistoryWindowState;
  readonly onRetryHydration: () => void;
  readonly onRetryHistory: () => void;
}

/** What couldn't be loaded, above the rows. */
export function HistoryNotices(props: HistoryNoticesProps) {
  const { hydrated, hydrationError, window, onRetryHydration, onRetryHistory } = props;
  const { loading, error, failedRequest, incomplete } = window;
  if (!hydrated) {
    if (!hydrationError) return null;
    const retrying = translate("thread.loadRetrying");
    return (
      <Notice
        tone="error"
        data-testid="session-load-error"
        title={loading ? retrying : describeRequestFailure(hydrationError.cause, "session-load")}
        action={
          <Button
            size="s"
            busy={loading}
            disabled={loading}
            data-testid="session-load-retry"
            onClick={onRetryHydration}
          >
            {loading ? retrying : translate("thread.loadRetry")}
          </Button>
        }
      />
    );
  }
  return (
    <>
      {error !== undefined && (
        <Notice
          tone="error"
          className="session-history-load-error"
          data-testid="session-history-load-error"
          title={describeRequestFailure(error, failedRequest === "latest" ? "session-load" : "history-load")}
          action={
            <Button size="s" disabled={loading} data-testid="session-history-load-retry" onClick={onRetryHistory}>
              {translate("thread.loadRetry")}
            </Button>
          }
        />
      )}
      {incomplete && (
        <Notice className="session-history-load-error" role="alert" title={translate("history.content.incomplete")} />
      )}
    </>
  );
}
