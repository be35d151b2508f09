/** Replies of the host's knowledge operations, with their closed sets of codes. */

export const KNOWLEDGE_REPLY_CODES = [
  "unsupported",
  "credential_invalid",
  "credential_missing",
  "credential_store_unavailable",
  "credential_store_timeout",
  "credential_interaction_required",
  "credential_noninteractive_unsupported",
  "credential_cancel_unconfirmed",
  "nexil_unauthorized",
  "nexil_forbidden",
  "nexil_personal_required",
  "nexil_invalid_response",
  "nexil_unreachable",
  "nexil_timeout",
  "invalid_request",
  "invalid_response",
  "request_failed",
  "timeout",
  "cancelled",
] as const;
export type KnowledgeReplyCode = (typeof KNOWLEDGE_REPLY_CODES)[number];

/** Reply of the credential and workspace operations. */
export type KnowledgeCredentialReply<T = unknown> =
  | { ok: true; result: T }
  /** `uncertain`: the failed action may have taken effect. */
  | { ok: false; error: { code: KnowledgeReplyCode; uncertain?: true } };

export const KNOWLEDGE_CREDENTIAL_ACTIONS = ["status", "test", "save", "delete", "authorize"] as const;
export type KnowledgeCredentialAction = (typeof KNOWLEDGE_CREDENTIAL_ACTIONS)[number];

export interface KnowledgeCredentialRequest {
  action: KnowledgeCredentialAction;
  /** Only with "save" and "test"; at most 8,192 characters. */
  token?: string;
  /** Needed to cancel the action, and by "authorize". */
  requestID?: string;
}

export const KNOWLEDGE_TOKEN_MAX_LENGTH = 8192;

export const KNOWLEDGE_WORKSPACE_CODES = [
  "workspace_missing",
  "workspace_not_directory",
  "workspace_denied",
  "workspace_unavailable",
  "workspace_changed",
] as const;
export type KnowledgeWorkspaceCode = (typeof KNOWLEDGE_WORKSPACE_CODES)[number];

/** The service may answer with codes of its own; these have a meaning for host or pages. */
export type KnowledgeServiceCode =
  | "busy"
  | "unavailable"
  | "cancelled"
  | "request"
  | "unsupported"
  | "forbidden"
  | "uncertain"
  | "conflict"
  | (string & {});

/** Reply of the general knowledge request. */
export type KnowledgeServiceReply<T = unknown> =
  | { ok: true; value: T }
  | {
      ok: false;
      code: KnowledgeServiceCode;
      message: string;
      workspace?: { code: KnowledgeWorkspaceCode; directory: string };
    };

export const KNOWLEDGE_ACTIONS = [
  "account-summary",
  "project-list",
  "account-check",
  "documents",
  "search",
  "read",
  "publication-status",
  "publication-recover",
  "workspace-connect",
  "session-status",
  "session-link",
  "prepare-context",
] as const;
export type KnowledgeAction = (typeof KNOWLEDGE_ACTIONS)[number];

/** An action with its own fields; the service checks them. */
export interface KnowledgeRequestInput {
  action: KnowledgeAction;
  [field: string]: unknown;
}

/**
 * "configuration": the account or its configuration changed, so project lists are stale. "session": the knowledge state
 * of one session changed.
 */
export interface KnowledgeChange {
  kind: "configuration" | "session" | (string & {});
  [field: string]: unknown;
}
