/** What the composer does for the cloud once it is on show: take a task, or connect the account. */
export type CloudComposerIntent = "compose" | "connect";

let pending: CloudComposerIntent | undefined;

export function setPendingCloudComposerIntent(intent: CloudComposerIntent): void {
  pending = intent;
}

/** Gives the intent away: a second composer finds none. */
export function takePendingCloudComposerIntent(): CloudComposerIntent | undefined {
  const intent = pending;
  pending = undefined;
  return intent;
}
