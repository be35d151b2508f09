import type { WorkflowRunStatus } from "@ostrel/protocol/workflow";
import { memo, useEffect, useRef, useState } from "react";
import { useLocale } from "../../i18n/useLocale";
import { useIsVisible } from "../../ui/hooks";
import { startVisibleInterval } from "../../util/visibility";
import { liveDeadline, workflowDeadlineLabel, workflowDeadlineText } from "./deadlines";

const TICK_MS = 30_000;

export interface WorkflowDeadlineCountdownProps {
  readonly deadline: number | undefined;
  readonly status: WorkflowRunStatus;
  readonly testID: string;
}

/** How long the run may still go on. */
export const WorkflowDeadlineCountdown = memo(function WorkflowDeadlineCountdown(
  props: WorkflowDeadlineCountdownProps,
) {
  useLocale();
  const { status, testID } = props;
  const run = { status, ...(props.deadline !== undefined && { deadline: props.deadline }) };
  const place = useRef<HTMLSpanElement>(null);
  const isVisible = useIsVisible(place);
  const [now, setNow] = useState(() => Date.now());
  const deadline = liveDeadline(run);
  const isTicking = deadline !== undefined && deadline > now;
  useEffect(() => {
    if (!isVisible || !isTicking) return;
    return startVisibleInterval(() => setNow(Date.now()), TICK_MS);
  }, [isVisible, isTicking]);
  return (
    <span ref={place} className="num" data-testid={testID} data-tip={workflowDeadlineLabel(run)}>
      {workflowDeadlineText(run, now)}
    </span>
  );
});
