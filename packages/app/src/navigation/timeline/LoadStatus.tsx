import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { capabilityErrorMessage } from "../../session/actions/capabilityClient";
import { Button } from "../../ui/Button";
import { type TimelineLoader, TimelineStalledError, type TimelineState } from "./pageLoader";

export interface LoadStatusProps {
  readonly state: TimelineState;
  readonly loader: TimelineLoader;
  readonly query: string;
  /** Entries on show. */
  readonly count: number;
  readonly disabled: boolean;
}

function statusText({ loading, pages, hasMore, stopped }: TimelineState, query: string, count: number): string {
  if (loading) {
    return translate(query ? "conversation.history.searchPages" : "conversation.history.loadPages", { n: pages });
  }
  const rest = hasMore ? "conversation.history.loadedRecords" : "conversation.history.allRecords";
  return translate(stopped ? "conversation.history.pausedRecords" : rest, { n: count });
}

function nextStep({ loading, stopped, error }: TimelineState): MessageKey {
  if (loading) return "conversation.history.cancel";
  if (error) return "conversation.history.retry";
  return stopped ? "conversation.history.continue" : "conversation.history.earlier";
}

/** How much of the history is read, and one button to go on or to stop, which keeps the focus. */
export function LoadStatus({ state, loader, query, count, disabled }: LoadStatusProps) {
  const { loading, pages, hasMore, error } = state;
  const problem =
    error instanceof TimelineStalledError
      ? translate("shell.timelineStalled")
      : capabilityErrorMessage(error, translate("shell.timelineFailed"));
  return (
    <>
      <p role="status" className="timeline-status">
        {statusText(state, query, count)}
        {(loading || hasMore) && (
          <Button
            size="s"
            tone="quiet"
            disabled={disabled}
            onClick={() => (loading ? loader.cancel() : void loader.load())}
          >
            {translate(nextStep(state))}
          </Button>
        )}
      </p>
      {!loading && error !== undefined && (
        <p role="alert" className="timeline-error">
          {problem}
          {pages === 0 && translate("conversation.history.partial")}
        </p>
      )}
    </>
  );
}
