import { systemTimers, type Timers, withTimeout } from "@ostrel/protocol/async";
import type { KnowledgeCredentialReply } from "@ostrel/protocol/knowledge";
import {
  credentialCodeOf,
  KnowledgeCancellationUnconfirmedError,
  KnowledgeCredentialError,
  KnowledgeInteractionError,
  KnowledgeNoninteractiveUnsupportedError,
} from "./credentialError";

const REQUEST_TIMEOUT_MS = 35_000;
const CANCEL_TIMEOUT_MS = 5_000;

export interface CredentialRequestOptions {
  readonly signal?: AbortSignal | undefined;
  /** A write: it may have taken effect even if no answer comes. */
  readonly mutating?: boolean;
  /** Asks the host to stop, and resolves once it has. */
  readonly cancel?: (() => Promise<unknown>) | undefined;
  readonly cancelTimeout?: number;
  readonly timeout?: number;
  readonly timers?: Timers;
}

function toError({ code, uncertain }: { readonly code: string; readonly uncertain: boolean }): Error {
  switch (code) {
    case "credential_interaction_required":
      return new KnowledgeInteractionError(uncertain);
    case "credential_noninteractive_unsupported":
      return new KnowledgeNoninteractiveUnsupportedError(uncertain);
    case "credential_cancel_unconfirmed":
      return new KnowledgeCancellationUnconfirmedError(uncertain);
    default:
      return new KnowledgeCredentialError(credentialCodeOf(code), uncertain);
  }
}

/**
 * One request to the host. When it takes too long or is given up, it fails only after the host has confirmed that it
 * stopped, or was silent for too long: so nobody starts anew while the first one may still be writing.
 */
export async function runKnowledgeCredentialRequest<T>(
  request: () => Promise<KnowledgeCredentialReply<T>>,
  options: CredentialRequestOptions = {},
): Promise<T> {
  const { signal, mutating = false, cancel, timers = systemTimers } = options;
  const { cancelTimeout = CANCEL_TIMEOUT_MS, timeout = REQUEST_TIMEOUT_MS } = options;
  if (signal?.aborted) throw new KnowledgeCredentialError("cancelled");

  let ending: Promise<never> | undefined;
  const handshake = async (code: "timeout" | "cancelled"): Promise<never> => {
    try {
      if (cancel) await withTimeout(cancel, { timeoutMs: cancelTimeout, timers });
    } catch {
      throw new KnowledgeCancellationUnconfirmedError(mutating);
    }
    throw new KnowledgeCredentialError(code, mutating);
  };
  let interrupt = () => {};
  const interrupted = new Promise<void>((resolve) => {
    interrupt = resolve;
  });
  const end = (code: "timeout" | "cancelled") => {
    ending ??= handshake(code);
    ending.catch(() => {}); // the error is thrown to the code that waits below
    interrupt();
  };
  const onAbort = () => end("cancelled");
  signal?.addEventListener("abort", onAbort, { once: true });
  const stopTimer = timers.after(timeout, () => end("timeout"));
  try {
    const reply = await Promise.race([request(), interrupted]);
    if (ending || !reply) return await (ending ?? handshake("cancelled"));
    if (reply.ok) return reply.result;
    throw toError({ code: reply.error.code, uncertain: mutating && reply.error.uncertain === true });
  } catch (error) {
    if (ending) return await ending;
    throw error instanceof KnowledgeCredentialError ? error : new KnowledgeCredentialError("request_failed", mutating);
  } finally {
    stopTimer();
    signal?.removeEventListener("abort", onAbort);
  }
}
