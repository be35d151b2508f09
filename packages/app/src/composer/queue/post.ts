import type { Timers } from "@ostrel/protocol/async";
import type { PromptRequest, ProviderInventory } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { getSessionIndex } from "../../session/lists/metadataIndex";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { EngineError, mayHaveHappened } from "../../util/engineHttp";
import { callKnowledgeBridge } from "../knowledge/bridge";
import {
  buildPrepareContextRequest,
  KnowledgeDeliveryUnknownError,
  parseKnowledgeContextAnswer,
  sendWithKnowledge,
} from "../knowledge/gate";
import { assertParentModelUnchanged, checkDelegationSupport, reconcileRequestModel } from "../rules/models";
import { confirmQueuedDelivery } from "./delivery";
import { joinSystemText } from "./dispatchRules";

/** What is posted, with a model that is there now. Throws when there is none. */
export function resolveQueuedRequest(
  { request }: SendQueueEntry,
  providers: ProviderInventory | undefined,
): PromptRequest {
  const resolved = reconcileRequestModel(request, providers);
  assertParentModelUnchanged(request, resolved);
  if (!resolved) throw new Error(translate("compact.noModel"));
  return resolved;
}

export async function postQueuedPrompt(
  runtime: EngineRuntime,
  entry: SendQueueEntry,
  request: PromptRequest,
  { isCurrent, timers }: { readonly isCurrent: () => boolean; readonly timers: Timers },
): Promise<void> {
  const { directory, sessionID, messageID, sentAt, knowledge } = entry;
  await checkDelegationSupport(runtime.api, request);
  await sendWithKnowledge({
    selection: knowledge,
    messageID,
    active: isCurrent,
    prepare: async (selection) =>
      parseKnowledgeContextAnswer(
        await callKnowledgeBridge(buildPrepareContextRequest(directory, sessionID, selection)),
      ),
    send: async (addition) => {
      const system = joinSystemText(request.system, addition);
      await runtime.actions.sendPrompt(directory, sessionID, { ...request, ...(system !== undefined && { system }) });
      if (!messageID || sentAt === undefined) return;
      getSessionIndex(runtime.store.get().instances[directory])?.recordAccepted(sessionID, messageID, sentAt);
    },
    confirmDelivery: () => confirmQueuedDelivery(runtime, entry, timers),
  });
}

/** The connection broke or timed out: the engine may have the prompt, whatever the page was told. */
export function isDeliveryUnknown(error: unknown): boolean {
  return error instanceof KnowledgeDeliveryUnknownError || (error instanceof EngineError && mayHaveHappened(error));
}

/** The engine hasn't quite ended the turn before, or another window has begun one. */
export function isTooEarly(error: unknown): boolean {
  return error instanceof EngineError && error.status === 409 && /\bbusy\b/i.test(error.detail ?? "");
}
