import { translate } from "../../i18n/translate";

/** The states of the agent's work, and which of them open a disclosure by themselves. */

const STATUS_TEXTS = {
  pending: { glyph: "·", key: "subagent.status.pending" },
  running: { glyph: "◌", key: "subagent.status.running" },
  completed: { glyph: "✓", key: "subagent.status.completed" },
  error: { glyph: "!", key: "subagent.status.error" },
  "waiting-approval": { glyph: "?", key: "subagent.status.waitingApproval" },
  interrupted: { glyph: "–", key: "subagent.status.interrupted" },
  warning: { glyph: "!", key: "subagent.status.warning" },
  unknown: { glyph: "?", key: "subagent.status.unknown" },
  killed: { glyph: "×", key: "subagent.status.killed" },
} as const;

export type ActivityStatus = keyof typeof STATUS_TEXTS;

export function activityStatusLabel(status: ActivityStatus): string {
  return translate(STATUS_TEXTS[status].key);
}

/** Stands for the status where there is no icon. */
export function activityStatusGlyph(status: ActivityStatus): string {
  return STATUS_TEXTS[status].glyph;
}

/** What counts most comes first. */
export const ACTIVITY_STATUS_PRIORITY = [
  "error",
  "waiting-approval",
  "killed",
  "warning",
  "running",
  "pending",
  "interrupted",
  "unknown",
  "completed",
] as const satisfies readonly ActivityStatus[];

export function foldActivityStatus(statuses: Iterable<string | undefined>): ActivityStatus {
  const present = new Set(statuses);
  return ACTIVITY_STATUS_PRIORITY.find((status) => present.has(status)) ?? "completed";
}

export function isLiveActivityStatus(status: string): boolean {
  return status === "running" || status === "pending";
}

/** Whether a call that writes has written: what waits, failed or was cut off has changed nothing. */
export function hasTakenEffect(status: ActivityStatus): boolean {
  return status === "running" || status === "completed";
}

export function isCriticalActivityStatus(status: string): boolean {
  return status === "error" || status === "waiting-approval";
}

/** The status of a whole turn. While it is live, it waits for the user or runs, whatever its calls have done. */
export function settleActivityStatus(status: ActivityStatus, live: boolean): ActivityStatus {
  if (live) return status === "waiting-approval" ? status : "running";
  return isLiveActivityStatus(status) ? "interrupted" : status;
}

/** The status of one call. If it still seems to run although its turn is over, it was cut off. */
export function settleLiveStatus<Status extends string>(status: Status, live: boolean): Status | "interrupted" {
  return !live && isLiveActivityStatus(status) ? "interrupted" : status;
}

// Open or closed

/** What the user or the caller chose for one disclosure; on "auto" the status decides. */
export type DisclosurePolicy = "auto" | "user-open" | "user-closed";

/** When a disclosure on "auto" opens by itself. */
export type AutoOpenPolicy = "active-or-critical" | "critical-only" | "manual";

export function shouldAutoOpen(
  policy: DisclosurePolicy,
  status: ActivityStatus,
  autoOpen: AutoOpenPolicy | boolean = "active-or-critical",
): boolean {
  if (policy !== "auto") return policy === "user-open";
  if (autoOpen === "manual") return false;
  if (isCriticalActivityStatus(status)) return true;
  return (autoOpen === true || autoOpen === "active-or-critical") && isLiveActivityStatus(status);
}
