import { KNOWLEDGE_REPLY_CODES, type KnowledgeReplyCode } from "@ostrel/protocol/knowledge";

/** What a notice about credentials may say; everything else reads as "request_failed". */
export type KnowledgeCredentialCode = KnowledgeReplyCode | "invalid_target" | "network_error";

const KNOWLEDGE_CREDENTIAL_CODES: readonly KnowledgeCredentialCode[] = [
  ...KNOWLEDGE_REPLY_CODES,
  "invalid_target",
  "network_error",
];

export function credentialCodeOf(code: unknown): KnowledgeCredentialCode {
  return KNOWLEDGE_CREDENTIAL_CODES.find((known) => known === code) ?? "request_failed";
}

/** A failed credential operation. It never carries the token. */
export class KnowledgeCredentialError extends Error {
  override name = "KnowledgeCredentialError";
  readonly code: KnowledgeCredentialCode;
  /** The write may have taken effect. */
  readonly uncertain: boolean;

  constructor(code: KnowledgeCredentialCode, uncertain = false, message = `Knowledge Nexil: ${code}`) {
    super(message);
    if (code === "cancelled") this.name = "AbortError";
    this.code = code;
    this.uncertain = uncertain;
  }
}

export class KnowledgeInteractionError extends KnowledgeCredentialError {
  override name = "KnowledgeInteractionError";
  constructor(uncertain = false) {
    super("credential_interaction_required", uncertain, "Knowledge credential authorization is required");
  }
}

export class KnowledgeNoninteractiveUnsupportedError extends KnowledgeCredentialError {
  override name = "KnowledgeNoninteractiveUnsupportedError";
  constructor(uncertain = false) {
    super("credential_noninteractive_unsupported", uncertain, "Quiet credential access is unavailable");
  }
}

export class KnowledgeCancellationUnconfirmedError extends KnowledgeCredentialError {
  override name = "KnowledgeCancellationUnconfirmedError";
  constructor(uncertain = false) {
    super("credential_cancel_unconfirmed", uncertain, "Knowledge credential cancellation was not acknowledged");
  }
}
