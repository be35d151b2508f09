import { isPlainRecord } from "./records";

/** Replies of the host's knowledge operations, with their closed sets of codes and what they carry. */

/**
 * The knowledge service that this build works with: a setting of the build. The default is an address that can never
 * belong to anybody, so that no token leaves the machine before somebody has chosen a service.
 */
export const BUILTIN_KNOWLEDGE_ENDPOINT = "https://nexil.invalid";

/** The variable that the engine reads the token from when it is set in its environment. */
export const DEFAULT_KNOWLEDGE_TOKEN_ENV = "NEXIL_ACCESS_TOKEN";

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

/** The user that a token belongs to, as the knowledge service reports it. */
export interface KnowledgeActor {
  readonly id: string;
  readonly username?: string;
  readonly name?: string;
}

export interface KnowledgeProfile {
  readonly endpoint: string;
  readonly actor: KnowledgeActor;
}

export type KnowledgeConfiguration =
  | "none"
  | "saved"
  | "storage_locked"
  | "authorization_required"
  | "storage_unavailable"
  | "credential_invalid";

export interface KnowledgeAccountSummary {
  readonly configuration: KnowledgeConfiguration;
  /** "ready": the engine works with the saved account. */
  readonly runtimeApply: "ready" | "pending";
  /** Grows with each change of the account; what was chosen under another version is no longer valid. */
  readonly accountVersion: number;
  readonly profile?: KnowledgeProfile;
  readonly lastCheck?: { readonly outcome: "passed" | "failed"; readonly checkedAt: number };
}

/** The summary in an answer of the host, or nothing when it is none. */
export function readAccountSummary(value: unknown): KnowledgeAccountSummary | undefined {
  const isSummary = (candidate: unknown): candidate is KnowledgeAccountSummary =>
    isPlainRecord(candidate) &&
    typeof candidate["configuration"] === "string" &&
    Number.isSafeInteger(candidate["accountVersion"]);
  return isSummary(value) ? value : undefined;
}

export interface KnowledgeProject {
  readonly id: string;
  readonly name: string;
  readonly role: string;
  readonly description?: string;
  readonly catalog?: {
    readonly kind?: string;
    readonly description?: string;
    readonly package?: {
      readonly version?: string;
      readonly status?: string;
      readonly maintainer?: string;
      readonly entryPath?: string;
    };
  };
}

export interface KnowledgeProjectList extends KnowledgeProfile {
  readonly summary: KnowledgeAccountSummary;
  readonly projects: readonly KnowledgeProject[];
  readonly accountVersion: number;
  /** True for an earlier list, shown because the service couldn't be asked. */
  readonly cached?: boolean;
}

/** The default project of a workspace, as the engine's command-line tool keeps it. */
export interface KnowledgeWorkspaceStatus {
  readonly connection: string;
  readonly verified?: boolean;
  readonly workspace?: string;
  readonly endpoint?: string;
  readonly projectId?: string;
  readonly tokenEnv?: string;
}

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
