import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";

const MESSAGES = {
  auth: "Workspace authentication is not ready",
  models: "Workspace models are not ready",
  cancelled: "Workspace preparation cancelled",
  timeout: "Workspace preparation timed out",
  superseded: "Workspace preparation superseded",
} as const;

export type WorkspaceAdmissionFailure = keyof typeof MESSAGES;

/** Why a workspace can't take work now. */
export class WorkspaceAdmissionError extends Error {
  override readonly name = "WorkspaceAdmissionError";
  readonly kind: WorkspaceAdmissionFailure;
  readonly auth: AuthStatusSnapshot | undefined;

  constructor(kind: WorkspaceAdmissionFailure, auth?: AuthStatusSnapshot) {
    super(MESSAGES[kind]);
    this.kind = kind;
    this.auth = auth;
  }
}
