import type { PublicErrorMetadata } from "@ostrel/protocol/engine";
import { RotateCcw } from "lucide-react";
import { useContext, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { normalizeModelErrorMetadata } from "../../util/engineErrors";
import "../../ui/Notice.css";
import { StateMark } from "../../ui/StateMark";
import {
  type BackgroundState,
  buildErrorPresentation,
  joinErrorLines,
  publicErrorGuidance,
  shownErrorText,
  validTraceId,
} from "../models/errorPresentation";
import { ShownSinceContext } from "./backgroundTurns";
import { TraceDiagnostic } from "./TraceDiagnostic";
import "./TranscriptErrorBanner.css";

interface ErrorBannerAction {
  readonly label: string;
  readonly onClick: () => void;
  readonly disabled?: boolean | undefined;
  readonly testId: string;
}

export interface TranscriptErrorBannerProps {
  message: string;
  /** When it happened, unless that is now. */
  time?: number | undefined;
  testId?: string | undefined;
  action?: ErrorBannerAction | undefined;
  /** "inline" stands in the composer. */
  variant?: "terminal" | "inline" | undefined;
  mode?: "code" | "doc" | undefined;
  publicError?: PublicErrorMetadata | undefined;
  traceID?: string | undefined;
  backgroundState?: BackgroundState;
}

const HEADLINE_MAX_CHARS = 300;
/** An error is announced only if it is newer than this: its row may leave the page and come back later. */
const NEWS_MS = 10_000;

/** Says what went wrong, what to do about it, and on request everything else. */
export function TranscriptErrorBanner(props: TranscriptErrorBannerProps) {
  const { message, testId = "error-banner", action, variant = "terminal", mode = "code", backgroundState } = props;
  const shownSince = useContext(ShownSinceContext);
  const [isNews] = useState(() => (props.time ?? Date.now()) >= Math.max(shownSince, Date.now() - NEWS_MS));
  const publicError = normalizeModelErrorMetadata(props.publicError);
  const traceID = validTraceId(props.traceID);
  const isContinuing = publicError?.recovery === "continuing";
  const presentation = buildErrorPresentation(message, mode);
  const guidance = publicErrorGuidance(publicError, backgroundState) ?? presentation.guidance;
  const headline = isContinuing
    ? translate("conversation.safeRecovery")
    : (publicError?.action && joinErrorLines(shownErrorText(message)).slice(0, HEADLINE_MAX_CHARS)) ||
      presentation.summary;
  const detail = isContinuing ? shownErrorText(message) : presentation.detail;
  const isInline = variant === "inline" || isContinuing;
  return (
    <div
      className={`notice ${isContinuing ? "" : "error "}${isInline ? "composer-error-notice" : "transcript-error-bubble"}`}
      data-testid={testId}
      data-error-kind={presentation.kind}
      data-error-state={isContinuing ? "continuing" : "terminal"}
      role={isContinuing ? "status" : isNews ? "alert" : undefined}
    >
      <StateMark state={isContinuing ? "running" : "error"} />
      <div className="grow error-words">
        <b>{headline}</b>
        {guidance && <p>{guidance}</p>}
        <TraceDiagnostic traceID={traceID} />
        {!traceID && <RequestID id={publicError?.requestID} />}
        <ErrorDetails
          mode={mode}
          detail={detail === headline ? undefined : detail}
          truncated={presentation.truncated === true}
          requestID={traceID && publicError?.requestID}
          hasTrace={traceID !== undefined}
        />
      </div>
      {action && !isContinuing && (
        <Button size="s" data-testid={action.testId} disabled={action.disabled} onClick={action.onClick}>
          <RotateCcw className="i i-s" />
          {action.label}
        </Button>
      )}
    </div>
  );
}

function RequestID({ id }: { id: string | undefined }) {
  if (!id) return null;
  return (
    <p className="error-request" data-testid="error-request-id">
      {translate("conversation.requestID", { id })}
    </p>
  );
}

interface ErrorDetailsProps {
  mode: "code" | "doc";
  detail: string | undefined;
  truncated: boolean;
  requestID: string | undefined;
  hasTrace: boolean;
}

function ErrorDetails({ mode, detail, truncated, requestID, hasTrace }: ErrorDetailsProps) {
  if (!detail && !requestID) return null;
  const isDoc = mode === "doc";
  const summary = isDoc
    ? translate("doc.thread.errorDetails")
    : translate(hasTrace ? "conversation.errorDetails" : "conversation.originalError");
  return (
    <Disclosure data-testid={isDoc ? "doc-error-details" : "error-details"} summary={summary}>
      <RequestID id={requestID} />
      {detail && (
        <pre className="error-detail" data-testid={isDoc ? "doc-error-diagnostic" : undefined}>
          {detail}
        </pre>
      )}
      {truncated && <p>{translate("doc.thread.errorTruncated")}</p>}
    </Disclosure>
  );
}
