import { Check, Circle, CircleSlash } from "lucide-react";
import type { ReactNode } from "react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { appendTraceIdLine, isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { isWorkflowStatus, workflowStatusLabel } from "../model/labels";
import "./pieces.css";

const MARKS: Readonly<Record<string, MarkState>> = {
  running: "running",
  pausing: "running",
  cancelling: "running",
  failed: "error",
  paused: "paused",
  interrupted: "paused",
  waiting: "queued",
};

const ICONS: Readonly<Record<string, ReactNode>> = {
  succeeded: <Check className="i i-s" aria-hidden="true" />,
  cancelled: <CircleSlash className="i i-s" aria-hidden="true" />,
  superseded: <CircleSlash className="i i-s" aria-hidden="true" />,
  pending: <Circle className="i i-s" aria-hidden="true" />,
};

export interface WorkflowStatusBadgeProps {
  readonly status: string;
  /** Whether the status stands there in words too. */
  readonly label?: boolean | undefined;
  readonly reason?: string | undefined;
  /** The status may be out of date. */
  readonly stale?: boolean | undefined;
  readonly traceID?: string | undefined;
}

/** The status of a run, a step or an attempt. */
export function WorkflowStatusBadge({
  status,
  label = true,
  reason,
  stale = false,
  traceID,
}: WorkflowStatusBadgeProps) {
  useLocale();
  const text = (stale ? translate("wb.lastConfirmed") : "") + workflowStatusLabel(status);
  const withReason = reason ? joinLabel(text, reason) : text;
  const description = isFailedOrInterrupted({ status }) ? appendTraceIdLine(withReason, traceID) : withReason;
  const saysMore = description !== text;
  return (
    <span
      className="workflow-status"
      data-status={status}
      data-stale={stale || undefined}
      data-tip={saysMore ? description : undefined}
    >
      <StatusGlyph status={status} stale={stale} />
      {!label || saysMore ? <span className="sr">{description}</span> : undefined}
      {label && <span aria-hidden={saysMore || undefined}>{text}</span>}
    </span>
  );
}

function StatusGlyph({ status, stale }: { readonly status: string; readonly stale: boolean }) {
  const mark = MARKS[status];
  if (mark === "running" && stale) return <StateMark state="unknown" />;
  if (mark) return <StateMark state={mark} />;
  const icon = isWorkflowStatus(status) ? ICONS[status] : undefined;
  return icon ? <span className="workflow-status-icon">{icon}</span> : <StateMark state="unknown" />;
}
