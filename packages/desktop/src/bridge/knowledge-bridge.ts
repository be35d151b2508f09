import { CHANNELS, type KnowledgeOperations, type Unsubscribe } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { BridgeHost } from "@ostrel/shell/bridge-host";

/** The knowledge members check nothing: the host's knowledge services check every request themselves. */
export function createKnowledgeBridge(host: BridgeHost) {
  const pass = (channel: string) => (input: unknown) => host.invoke(channel, input);
  return {
    knowledgeCredential: pass(CHANNELS.knowledgeCredential),
    knowledgeCredentialCancel: pass(CHANNELS.knowledgeCredentialCancel),
    knowledgeWorkspaceStatus: pass(CHANNELS.knowledgeWorkspaceStatus),
    knowledgeProjects: pass(CHANNELS.knowledgeProjects),
    knowledgeConnect: pass(CHANNELS.knowledgeConnect),
    knowledge: pass(CHANNELS.knowledge),
    verifyKnowledgeNexilToken: (input: unknown) =>
      host.invoke(CHANNELS.verifyKnowledgeNexilToken, { token: isPlainRecord(input) ? input["token"] : undefined }),
    cancelKnowledge(): void {
      host.invoke(CHANNELS.cancelKnowledge).catch(() => {
        // Nothing was running, or the page is on its way out.
      });
    },
    onKnowledgeChanged: (callback: (change: unknown) => void): Unsubscribe =>
      host.on(CHANNELS.onKnowledgeChanged, (change) => callback(change)),
  } satisfies Record<keyof KnowledgeOperations | "onKnowledgeChanged", unknown>;
}
