import { readAccountSummary } from "@ostrel/protocol/knowledge";
import { chineseText } from "../../i18n/translate";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { getWorkspaceKnowledgeBinding } from "../../state/knowledgeLink";
import type { ComposerCore } from "../composerCore";
import { callKnowledgeBridge, knowledgeBridgeCall } from "../knowledge/bridge";
import { linkSessionKnowledgeSelection, resolveBoundKnowledgeSelection } from "../knowledge/gate";
import { findKnowledgeReferences } from "../knowledge/references";
import type { Submission } from "./checks";
import { refuse, runOrRefuse } from "./refusal";

/** References in the text must come from the knowledge service that the user is signed in to. */
export async function checkReferences(text: string): Promise<void> {
  await runOrRefuse(async () => {
    const references = findKnowledgeReferences(text);
    if (references.length === 0) return;
    const account = readAccountSummary(
      await callKnowledgeBridge({ action: "account-summary" }).catch(() =>
        refuse("无法核对知识库来源，请检查账号连接"),
      ),
    );
    const endpoint = account?.profile?.endpoint;
    if (!endpoint) throw new Error("请先连接知识库账号，以核对来源 Nexil");
    const isForeign = references.some(({ nexil }) => nexil !== endpoint.replace(/\/+$/, ""));
    if (isForeign) throw new Error("来源 Nexil 与当前账号不一致，请检查来源或切换账号");
  }, chineseText("conversation.notice.checkKnowledge"));
}

/** The project that the prompt is to be answered with: the chosen one, else the one that session or workspace have. */
export async function settleKnowledge(core: ComposerCore, { selection }: Submission, sessionID: string) {
  const { directory } = core;
  const target = { directory, sessionID, active: () => isWindowAt(directory) };
  const call = knowledgeBridgeCall();
  if (!selection) {
    const bound = runOrRefuse(
      () => resolveBoundKnowledgeSelection({ ...target, call }),
      chineseText("conversation.notice.defaultUnavailable"),
    );
    // A new conversation in a workspace without a knowledge project needs none: its prompt is sent even if the window
    // has left the workspace.
    const isUnbound = core.sessionID === "" && !getWorkspaceKnowledgeBinding(directory);
    return bound.catch((error) => (isUnbound && !isWindowAt(directory) ? undefined : Promise.reject(error)));
  }
  const required = call ?? (() => Promise.reject(new Error(chineseText("conversation.notice.desktopKnowledge"))));
  return runOrRefuse(
    () => linkSessionKnowledgeSelection({ ...target, selection, call: required }),
    chineseText("conversation.notice.defaultSave"),
  );
}
