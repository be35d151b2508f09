import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";

type LoginPhase =
  | "idle"
  | "checking"
  | "starting"
  /** The user signs in somewhere else, in most cases in the browser. */
  | "waiting"
  | "confirming"
  | "done"
  | "failed"
  /** The user is known, but account or models couldn't be confirmed: no new sign-in is needed. */
  | "recovery";

export type LoginStage = "auth" | "providers" | "attempt" | "exchange" | "verify" | "timeout";

export interface LoginFailure {
  readonly stage: LoginStage;
  readonly cause?: unknown;
}

export interface LoginSnapshot {
  readonly phase: LoginPhase;
  readonly auth: AuthStatusSnapshot | null;
  readonly verified: boolean;
  /** The page on which the user signs in. */
  readonly attemptUrl?: string | undefined;
  readonly browserError?: boolean | undefined;
  readonly pending?: "models" | "device_limit" | undefined;
  readonly message?: string | undefined;
  readonly failure?: LoginFailure | undefined;
  readonly verificationError?: string | undefined;
  /** Whether a name and an employee id are enough; nothing until the engine was asked. */
  readonly employeeSupported?: boolean | undefined;
  readonly employeeFlow: boolean;
}
