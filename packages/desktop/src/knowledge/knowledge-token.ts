import { KNOWLEDGE_TOKEN_MAX_LENGTH } from "@ostrel/protocol/knowledge";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { KnowledgeCliView } from "./knowledge-cli";
import { parseActor } from "./knowledge-defaults";
import { KnowledgeError, knowledgeReply } from "./knowledge-error";

/** Asks whose token this is. Neither the host nor the engine stores it. */
export async function verifyKnowledgeNexilToken(input: unknown, cli: Pick<KnowledgeCliView, "credential">) {
  const reply = await knowledgeReply(async () => {
    const token = asPlainRecord(input)?.["token"];
    if (typeof token !== "string" || token.trim() === "" || token.length > KNOWLEDGE_TOKEN_MAX_LENGTH) {
      throw new KnowledgeError("credential_invalid", "No token to check");
    }
    const result = asPlainRecord(await cli.credential("test", { token }, { directory: "" }));
    const actor = parseActor(asPlainRecord(result?.["verification"])?.["actor"]);
    if (!actor) throw new KnowledgeError("nexil_invalid_response", "The check names nobody");
    return actor;
  });
  return reply.ok ? { ok: true, actor: reply.result } : { ok: false, code: reply.error.code };
}
