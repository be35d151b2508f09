import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import { deferredRecordKey } from "../../../runtime/history/deferredHistory";
import {
  getHistoryWindowState,
  type HistoryWindowState,
  type NativeHistoryError,
  updateHistoryWindowState,
  useHistoryWindowState,
} from "../../../runtime/history/historyWindows";
import { Button } from "../../../ui/Button";
import { Notice } from "../../../ui/Notice";

export interface HistoryPartialState {
  /** Something of these messages was too large to load with the rest. */
  readonly partial: boolean;
  readonly pending: boolean;
  readonly error: NativeHistoryError["reason"] | undefined;
}

function historyPartialState(window: HistoryWindowState, messageIDs: readonly string[]): HistoryPartialState {
  const { deferred = [], nativePending, nativeErrors = new Map<string, NativeHistoryError>() } = window;
  const own = deferred.filter((record) => messageIDs.includes(record.messageID));
  const [failed] = [...nativeErrors].filter(
    ([key, { messageID, revision, invalidated }]) =>
      messageIDs.includes(messageID) &&
      own.some(
        (record) =>
          deferredRecordKey(record) === key &&
          record.revision === revision &&
          (record.invalidated ?? 0) === invalidated,
      ),
  );
  return {
    partial: own.length > 0,
    pending: nativePending !== undefined && messageIDs.includes(nativePending),
    error: failed?.[1].reason,
  };
}

interface HistoryPartialNoticeProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly messageIDs: readonly string[];
}

/** Stands where a large record is missing, until it is loaded. */
export function HistoryPartialNotice({ directory, sessionID, messageIDs }: HistoryPartialNoticeProps) {
  useLocale();
  const { partial, pending, error } = historyPartialState(useHistoryWindowState(directory, sessionID), messageIDs);
  if (!partial) return null;
  if (error) {
    return (
      <Notice
        tone="error"
        role="alert"
        className="session-history-load-error"
        data-testid="native-history-error"
        title={translate(error === "large" ? "history.native.large" : "history.native.failed")}
        action={
          error !== "large" && (
            <Button size="s" onClick={() => readAgain(directory, sessionID, messageIDs)}>
              {translate("thread.loadRetry")}
            </Button>
          )
        }
      />
    );
  }
  return pending ? (
    <p className="history-partial-message muted" role="status">
      {translate("history.native.loading")}
    </p>
  ) : null;
}

/** Marks the records as out of date: the loader of what is visible reads them again. */
function readAgain(directory: string, sessionID: string, messageIDs: readonly string[]): void {
  const { nativeErrors, deferred } = getHistoryWindowState(directory, sessionID);
  updateHistoryWindowState(directory, sessionID, {
    nativeErrors: new Map([...(nativeErrors ?? [])].filter(([, { messageID }]) => !messageIDs.includes(messageID))),
    deferred: deferred?.map((record) =>
      messageIDs.includes(record.messageID)
        ? { ...record, stale: true, invalidated: (record.invalidated ?? 0) + 1 }
        : record,
    ),
  });
}
