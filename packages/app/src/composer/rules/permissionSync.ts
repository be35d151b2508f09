import type { PermissionLevel } from "../../util/settingsCore";
import { levelFromTrustState, type TrustState } from "./permissionLevels";

/** What the composer does about the permission level when it shows a conversation. */

export type ReconcileResult =
  | { readonly kind: "stale" }
  | { readonly kind: "ready"; readonly level: PermissionLevel }
  | { readonly kind: "failed"; readonly phase: "permission-read" | "permission-write"; readonly error: unknown };

/** Reads the conversation's level and makes it the desired one. */
export async function reconcilePermissionLevel(options: {
  readonly desired?: PermissionLevel | undefined;
  readonly read: () => Promise<TrustState>;
  readonly apply: (level: PermissionLevel) => Promise<void>;
  readonly isCurrent: () => boolean;
}): Promise<ReconcileResult> {
  const { desired, read, apply, isCurrent } = options;
  const stale = { kind: "stale" } as const;
  const readLevel = async () => {
    const state = await read();
    return levelFromTrustState(state.active, state.autoActive);
  };
  let level: PermissionLevel;
  try {
    level = await readLevel();
  } catch (error) {
    return isCurrent() ? { kind: "failed", phase: "permission-read", error } : stale;
  }
  if (!isCurrent()) return stale;
  if (desired === undefined || desired === level) return { kind: "ready", level };
  try {
    await apply(desired);
  } catch (error) {
    if (!isCurrent()) return stale;
    // The change may have worked although its answer says otherwise.
    const now = await readLevel().catch(() => undefined);
    if (!isCurrent()) return stale;
    if (now !== desired) return { kind: "failed", phase: "permission-write", error };
  }
  return isCurrent() ? { kind: "ready", level: desired } : stale;
}

export interface PermissionSync {
  readonly phase: "pending" | "failed" | "ready";
  readonly sendBlocked: boolean;
  readonly selectorBlocked: boolean;
  readonly retryable: boolean;
}

export function permissionSyncState(input: {
  readonly applying: boolean;
  readonly sessionPending: boolean;
  readonly syncFailed: boolean;
  readonly pendingPlanExit: boolean;
}): PermissionSync {
  const isPending = input.applying || input.sessionPending;
  const phase = isPending ? "pending" : input.syncFailed ? "failed" : "ready";
  return {
    phase,
    sendBlocked: phase !== "ready" || input.pendingPlanExit,
    selectorBlocked: isPending || input.pendingPlanExit,
    retryable: phase === "failed",
  };
}
