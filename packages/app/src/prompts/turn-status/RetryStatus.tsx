import { TriangleAlert, Unplug } from "lucide-react";
import type { ReactNode } from "react";
import { ActivityDisclosure } from "../../activity/rows/ActivityDisclosure";
import { ActivityPayload } from "../../activity/rows/ActivityRows";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useSessionActivity } from "../../runtime/session-clients/activityTracker";
import { TraceDiagnostic } from "../../thread/errors/TraceDiagnostic";
import { recoveryActionDescription, recoveryStatusText, validTraceId } from "../../thread/models/errorPresentation";
import { redactedHead } from "../../thread/models/redaction";
import { Disclosure } from "../../ui/Disclosure";
import { useSecondClock } from "../../ui/hooks";
import { describeRetryMessage, type RetryStatusInfo, resolveRetryStatus } from "./retryStatusModel";

/** The fields of the conversation's notice that are read here. */
export interface RecoveryNotice {
  readonly message: string;
  readonly publicError?: { readonly requestID?: string | undefined } | undefined;
  readonly traceID?: string | undefined;
}

export interface RetryStatusProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly recoveryNotice?: RecoveryNotice | undefined;
  /** What goes on once the model answers again. */
  readonly waitingContext?: "compaction" | "continuation" | undefined;
}

const RAW_DETAIL_LIMIT = 2000;

/** One line about a retry, a recovery or a silent provider; nothing when all goes well. */
export function RetryStatus({ directory, sessionID, recoveryNotice, waitingContext }: RetryStatusProps) {
  useLocale();
  const activity = useSessionActivity(directory, sessionID);
  // A provider that goes on being silent sends no event that says so.
  const now = useSecondClock(resolveRetryStatus(activity, Number.POSITIVE_INFINITY) !== undefined);
  const status = resolveRetryStatus(activity, Math.max(now, activity.observedAt ?? 0));
  if (!status) return null;
  const isRetry = status.kind === "retry";
  const recovery = isRetry ? status.recovery : undefined;
  const title = recovery
    ? recoveryStatusText(recovery)
    : translate(isRetry ? "sessionFeedback.retryingShort" : "sessionFeedback.upstreamSlowShort");
  return (
    <div data-testid="session-feedback">
      <ActivityDisclosure
        status={isRetry ? "running" : "warning"}
        title={title}
        aria-label={title}
        data-feedback-kind={recovery ? "recovery" : status.kind}
        toggleTestId="session-feedback-toggle"
        leadingIcon={isRetry ? <Unplug className="i" /> : <TriangleAlert className="i" />}
        statusSlot={<StatusSlot status={status} waitingContext={waitingContext} />}
        autoOpenPolicy="critical-only"
        showChevron
      >
        <ActivityPayload role="region" aria-label={isRetry ? title : translate("sessionFeedback.upstreamSlow")}>
          {isRetry && <RetryDetail status={status} notice={recoveryNotice} />}
          <p className="muted">{translate("sessionFeedback.stopHint")}</p>
        </ActivityPayload>
      </ActivityDisclosure>
    </div>
  );
}

type RetryInfo = Extract<RetryStatusInfo, { kind: "retry" }>;

function StatusSlot(props: {
  readonly status: RetryStatusInfo;
  readonly waitingContext: RetryStatusProps["waitingContext"];
}): ReactNode {
  const { status, waitingContext } = props;
  if (status.kind === "upstream-slow") {
    return translate("sessionFeedback.waited", { n: Math.round(status.waitedMs / 1000) });
  }
  return (
    <>
      {translate("sessionFeedback.attempt", { n: status.attempt })} ·{" "}
      <span data-testid="session-feedback-phase" data-phase={status.phase}>
        {phaseText(status, waitingContext)}
      </span>
    </>
  );
}

function phaseText(
  { phase, recovery, remainingMs }: RetryInfo,
  waitingContext: RetryStatusProps["waitingContext"],
): string {
  if (recovery === "unknown") return "";
  if (phase === "backoff") return translate("sessionFeedback.nextRetry", { n: Math.ceil(remainingMs / 1000) });
  const isWaiting = phase === "awaiting-retry";
  if (!isWaiting && waitingContext === "compaction") return translate("compaction.retrySummarizing");
  if (!isWaiting && waitingContext === "continuation") return translate("compaction.retryContinuing");
  if (recovery) return translate(isWaiting ? "conversation.recoveryWaiting" : "conversation.recoveryStarted");
  return translate(isWaiting ? "sessionFeedback.awaitingRetry" : "sessionFeedback.awaitingResponse");
}

function RetryDetail({ status, notice }: { readonly status: RetryInfo; readonly notice: RecoveryNotice | undefined }) {
  const { recovery, message } = status;
  const reason = recovery ? recoveryActionDescription(recovery) : describeRetryMessage(message);
  const raw = redactedHead((recovery ? notice?.message : message) ?? "", RAW_DETAIL_LIMIT + 1);
  const detail = raw === reason ? "" : raw;
  const requestID = recovery ? notice?.publicError?.requestID : undefined;
  const traceID = recovery ? validTraceId(notice?.traceID) : undefined;
  const facts = (
    <>
      {requestID && <p>{translate("conversation.requestID", { id: requestID })}</p>}
      {detail && <pre>{detail.slice(0, RAW_DETAIL_LIMIT)}</pre>}
      {detail.length > RAW_DETAIL_LIMIT && <p className="muted">{translate("doc.thread.errorTruncated")}</p>}
    </>
  );
  return (
    <>
      <p>{reason}</p>
      {(requestID || detail || traceID) && (
        <div data-testid={recovery ? "session-recovery-diagnostic" : "session-retry-diagnostic"}>
          <TraceDiagnostic traceID={traceID} />
          {traceID && (requestID || detail) ? (
            <Disclosure summary={translate("conversation.errorDetails")}>{facts}</Disclosure>
          ) : (
            facts
          )}
        </div>
      )}
    </>
  );
}
