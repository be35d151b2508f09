import {
  KNOWLEDGE_REPLY_CODES,
  KNOWLEDGE_WORKSPACE_CODES,
  type KnowledgeCredentialReply,
  type KnowledgeReplyCode,
  type KnowledgeWorkspaceCode,
} from "@ostrel/protocol/knowledge";

/** A failed knowledge operation. Its message is shown to the user or logged: it never holds a token. */
export class KnowledgeError extends Error {
  override readonly name = "KnowledgeError";
  readonly code: string;
  /** The write may have taken effect. */
  readonly uncertain: boolean;

  constructor(code: string, message: string, options: { readonly uncertain?: boolean } = {}) {
    super(message);
    this.code = code;
    this.uncertain = options.uncertain ?? false;
  }

  /** Set when the workspace's folder is what is wrong. */
  get workspaceCode(): KnowledgeWorkspaceCode | undefined {
    return KNOWLEDGE_WORKSPACE_CODES.find((code) => code === this.code);
  }
}

export function isKnowledgeReplyCode(code: unknown): code is KnowledgeReplyCode {
  return KNOWLEDGE_REPLY_CODES.some((known) => known === code);
}

/** The operation's end as a value. Never rejects. */
export async function knowledgeReply<T>(operation: () => Promise<T>): Promise<KnowledgeCredentialReply<T>> {
  try {
    return { ok: true, result: await operation() };
  } catch (error) {
    const { code, uncertain } = error instanceof KnowledgeError ? error : { code: "", uncertain: false };
    return {
      ok: false,
      error: { code: isKnowledgeReplyCode(code) ? code : "request_failed", ...(uncertain && { uncertain }) },
    };
  }
}
