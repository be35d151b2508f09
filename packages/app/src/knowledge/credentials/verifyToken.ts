import { systemTimers, type Timers, withTimeout } from "@ostrel/protocol/async";
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { KnowledgeActor } from "@ostrel/protocol/knowledge";
import { asPlainRecord } from "@ostrel/protocol/records";
import { readActor } from "./credentialClient";
import { credentialCodeOf, KnowledgeCredentialError } from "./credentialError";

const VERIFY_TIMEOUT_MS = 12_000;

/** Asks the host whose token this is. The token isn't stored. */
export async function verifyKnowledgeToken(
  bridge: Pick<OstrelBridge, "verifyKnowledgeNexilToken"> | undefined,
  token: string,
  signal: AbortSignal,
  timers: Timers = systemTimers,
): Promise<KnowledgeActor> {
  const verify = bridge?.verifyKnowledgeNexilToken;
  if (!verify) throw new KnowledgeCredentialError("unsupported");
  const reason = () => new KnowledgeCredentialError("nexil_timeout");
  try {
    const answer = await withTimeout(() => verify({ token }), { signal, timeoutMs: VERIFY_TIMEOUT_MS, timers, reason });
    const { ok, code, actor } = asPlainRecord(answer) ?? {};
    if (ok !== true) throw new KnowledgeCredentialError(credentialCodeOf(code));
    const owner = readActor(actor);
    if (!owner) throw new KnowledgeCredentialError("nexil_invalid_response");
    return owner;
  } catch (error) {
    if (error instanceof KnowledgeCredentialError) throw error;
    throw new KnowledgeCredentialError(signal.aborted ? "cancelled" : "nexil_unreachable");
  }
}
