import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";

const SIGNED_OUT_STATUSES = ["missing", "expired", "disabled", "superseded"] as const;

/** Statuses that only the user can change, by signing in. */
export type SignedOutStatus = (typeof SIGNED_OUT_STATUSES)[number];

export const AUTH_STATUSES: readonly AuthStatusSnapshot["status"][] = [
  "ready",
  "network_error",
  ...SIGNED_OUT_STATUSES,
];

export function isSignedOut(status: string | undefined): status is SignedOutStatus {
  return SIGNED_OUT_STATUSES.some((each) => each === status);
}
