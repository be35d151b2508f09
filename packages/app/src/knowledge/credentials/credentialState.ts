import { DEFAULT_KNOWLEDGE_TOKEN_ENV } from "@ostrel/protocol/knowledge";
import type { KnowledgeCredentialSnapshot } from "./credentialClient";
import type { KnowledgeCredentialCode } from "./credentialError";

export type KnowledgeCredentialOperation = "status" | "test" | "save" | "remove" | "authorize";
type KnowledgeCredentialSuccess =
  | "test"
  | "save"
  | "remove"
  | "authorize"
  | "local_verified"
  | "local_verified_draft"
  | "local_remove";

export type KnowledgeCredentialNotice =
  | { readonly kind: "success"; readonly code: KnowledgeCredentialSuccess; readonly identity?: string }
  | {
      readonly kind: "error";
      readonly code: KnowledgeCredentialCode;
      /** Whether a write took effect is open. */
      readonly uncertain?: true;
    };

export interface KnowledgeCredentialState {
  readonly endpoint: string;
  readonly tokenEnv: string;
  /** As it is typed; gone as soon as an action has taken it. */
  readonly token: string;
  readonly editingToken: boolean;
  readonly snapshot: KnowledgeCredentialSnapshot | null;
  readonly phase: "idle" | "loading" | "ready" | "error" | "unsupported";
  readonly operation: KnowledgeCredentialOperation | null;
  readonly notice: KnowledgeCredentialNotice | null;
  readonly deleteConfirmation: boolean;
  readonly authorizationRequired: boolean;
  readonly authorizationCancelling: boolean;
  readonly authorizationCancellationUnconfirmed: boolean;
  /** "local": a page without a way to the engine's credential. */
  readonly storage: "engine" | "local";
  readonly localImportAvailable: boolean;
  readonly localCleanupPending: boolean;
}

export const UNREAD_CREDENTIAL: KnowledgeCredentialState = {
  endpoint: "",
  tokenEnv: DEFAULT_KNOWLEDGE_TOKEN_ENV,
  token: "",
  editingToken: false,
  snapshot: null,
  phase: "idle",
  operation: null,
  notice: null,
  deleteConfirmation: false,
  authorizationRequired: false,
  authorizationCancelling: false,
  authorizationCancellationUnconfirmed: false,
  storage: "engine",
  localImportAvailable: false,
  localCleanupPending: false,
};

export const UNCERTAIN_WRITE: KnowledgeCredentialNotice = {
  kind: "error",
  code: "credential_store_timeout",
  uncertain: true,
};

export const isUncertain = (notice: KnowledgeCredentialNotice | null) =>
  notice?.kind === "error" && notice.uncertain === true;
export const failure = (code: KnowledgeCredentialCode, uncertain = false): KnowledgeCredentialNotice => ({
  kind: "error",
  code,
  ...(uncertain && { uncertain }),
});

/** Only what a status says: who a token belongs to was true at its check, not later. */
export const statusOf = ({ target, credential }: KnowledgeCredentialSnapshot): KnowledgeCredentialSnapshot => ({
  target,
  credential,
});
