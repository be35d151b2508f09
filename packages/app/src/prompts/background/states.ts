/** What work outside the visible turn does, the most important first. */
const BACKGROUND_ACTIVITY_STATE_ORDER = [
  "needs-action",
  "running",
  "pausing",
  "cancelling",
  "failed",
  "interrupted",
  "paused",
  "cancelled",
  "processing-result",
  "waiting-result",
  "unknown",
] as const;

export type BackgroundActivityState = (typeof BACKGROUND_ACTIVITY_STATE_ORDER)[number];

export const ACTIVE_BACKGROUND_STATES: ReadonlySet<BackgroundActivityState> = new Set([
  "running",
  "pausing",
  "cancelling",
]);

/** A turn with one of these still waits for something. */
export function isPendingBackgroundState(state: BackgroundActivityState): boolean {
  return state !== "failed" && state !== "cancelled";
}

/** Each state once. What isn't one, such as the status of a node, is left out. */
export function orderBackgroundActivityStates(states: Iterable<string>): readonly BackgroundActivityState[] {
  const present = new Set(states);
  return BACKGROUND_ACTIVITY_STATE_ORDER.filter((state) => present.has(state));
}
