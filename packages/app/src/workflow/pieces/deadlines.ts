import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { getLocale, translate } from "../../i18n/translate";

export type RunDeadline = Pick<WorkflowRun, "deadline" | "status">;

const MINUTE_MS = 60_000;
const TICKING: ReadonlySet<string> = new Set(["running", "pausing", "paused"]);

function dateOf({ deadline }: Pick<RunDeadline, "deadline">): Date | undefined {
  if (deadline === undefined || !(deadline > 0)) return undefined;
  const date = new Date(deadline);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** The time until which the run may go on, while it goes on. */
export function liveDeadline(run: RunDeadline): number | undefined {
  return TICKING.has(run.status) ? dateOf(run)?.getTime() : undefined;
}

export function workflowDeadlineLabel(run: Pick<RunDeadline, "deadline">): string {
  const date = dateOf(run);
  if (!date) return translate("wb.workflow.noDeadline");
  const format = new Intl.DateTimeFormat(getLocale(), {
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
  return translate("wb.workflow.deadline", { date: format.format(date) });
}

export function workflowDeadlineText(run: RunDeadline, now: number): string {
  const deadline = liveDeadline(run);
  if (deadline === undefined) {
    const label = workflowDeadlineLabel(run);
    const isBroken = run.status === "interrupted" && dateOf(run) !== undefined;
    return isBroken ? translate("wb.workflow.interruptedDeadline", { label }) : label;
  }
  const label = remainingText(deadline - now);
  return run.status === "paused" ? translate("wb.workflow.pausedTimer", { label }) : label;
}

function remainingText(remaining: number): string {
  if (remaining <= 0) return translate("wb.workflow.expired");
  if (remaining < MINUTE_MS) return translate("wb.workflow.underMinute");
  return translate("wb.workflow.minutes", { count: Math.ceil(remaining / MINUTE_MS) });
}
