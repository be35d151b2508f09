import { memo } from "react";
import { useLocale } from "../../i18n/useLocale";
import { useSecondClock } from "../../ui/hooks";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { formatProgressStatus, type ProgressModel } from "../model/wording";

export interface ProgressStatusTextProps {
  readonly model: ProgressModel;
  /** Whose renders are counted. */
  readonly scope: string;
  readonly className?: string | undefined;
}

const GENERIC_PROGRESS = /^(?:处理中|processing)/i;

/** "Processing…" turns into "Waiting for model response" when the engine has been silent. */
export const ProgressStatusText = memo(function ProgressStatusText(props: ProgressStatusTextProps) {
  const { model, scope, className } = props;
  useLocale();
  bumpPerformanceAuditCount("progressStatusRenders", scope);
  const text = formatProgressStatus(model, model.signalAt);
  const mayChange = !model.stopping && !model.retry && GENERIC_PROGRESS.test(text);
  const now = useSecondClock(mayChange, model.signalAt);
  return <span className={className}>{mayChange ? formatProgressStatus(model, now) : text}</span>;
});
