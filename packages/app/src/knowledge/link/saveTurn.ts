import { type KnowledgeProjectList, readAccountSummary } from "@ostrel/protocol/knowledge";
import type { KnowledgeCall } from "../../composer/knowledge/bridge";
import { validateSessionKnowledgeStatus } from "../../composer/knowledge/gate";
import { isSessionOwnershipBlocked } from "../../composer/queue/sessionDriver";
import { parseModelRef } from "../../composer/rules/models";
import { readComposerPrefs } from "../../composer/rules/preferences";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { WorkspaceKnowledgeBinding } from "../../state/knowledgeBindings";
import type { KnowledgeSaveTurnRequest } from "../../state/knowledgeLink";
import { sendQueue } from "../../state/sendQueue";
import { latestUserMessageID } from "../../thread/models/records";
import { canWriteKnowledgeProject } from "./projects";
import { buildSaveTurnPrompt } from "./prompts";

export interface SaveTurnContext {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
  readonly call: KnowledgeCall;
  readonly isCurrent: () => boolean;
  readonly isSaved: (turnID: string) => boolean;
}

/** The turn is the conversation's last one, and nothing is under way. */
function isTurnAtRest({ turnID, ...request }: KnowledgeSaveTurnRequest, context: SaveTurnContext): boolean {
  const { runtime, directory, sessionID, isSaved } = context;
  const instance = runtime.store.get().instances[directory];
  const status = instance?.statuses[sessionID]?.type ?? "idle";
  return (
    request.directory === directory &&
    request.sessionID === sessionID &&
    latestUserMessageID(instance?.messages[sessionID] ?? []) === turnID &&
    !isSessionOwnershipBlocked(runtime, directory, sessionID) &&
    status !== "busy" &&
    status !== "retry" &&
    !isSaved(turnID)
  );
}

/**
 * Queues a prompt that has the agent publish the verified results of the last turn. False when the user has moved on
 * meanwhile; throws what stands against it.
 */
export async function saveTurnKnowledge(
  list: KnowledgeProjectList,
  target: WorkspaceKnowledgeBinding,
  request: KnowledgeSaveTurnRequest,
  context: SaveTurnContext,
): Promise<boolean> {
  const { directory, sessionID, call, isCurrent } = context;
  if (!isTurnAtRest(request, context)) throw new Error("对话状态已变化，请等当前任务完成后再试");
  const project = list.projects.find(({ id }) => id === target.projectId);
  if (!project || !canWriteKnowledgeProject(project)) throw new Error("这个项目当前没有发布权限");
  const status = validateSessionKnowledgeStatus(
    await call({ action: "session-status", sessionID, expectedDirectory: directory }),
    sessionID,
  );
  if (!isCurrent()) return false;
  const summary = readAccountSummary(await call({ action: "account-summary" }));
  if (!isCurrent()) return false;
  const isSameAccount =
    summary?.accountVersion === list.accountVersion &&
    summary.profile?.endpoint === target.endpoint &&
    summary.profile.actor.id === target.actorID &&
    summary.runtimeApply === "ready";
  if (!isSameAccount) throw new Error("账号已变化，请重新选择");
  if (!isTurnAtRest(request, context)) throw new Error("对话已变化，请重新选择要沉淀的结果");

  const text = buildSaveTurnPrompt(request.turnID, target);
  if (sendQueue.entriesOf(directory, sessionID).some((entry) => entry.text === text))
    throw new Error("这份整理已在发送队列中，请先查看原请求");
  const { model: modelRef, variant } = readComposerPrefs(sessionID);
  const model = parseModelRef(modelRef);
  const { endpoint, actorID, projectId, projectName } = target;
  sendQueue.enqueue({
    directory,
    sessionID,
    text,
    request: {
      parts: [{ type: "text", text }],
      agent: "build",
      ...(model && { model }),
      ...(variant && { variant }),
    },
    knowledge: {
      endpoint,
      actorID,
      projectId,
      projectName,
      accountVersion: list.accountVersion,
      generation: status.generation,
      scope: "once",
      contextScope: "once",
      references: [{ projectId, projectName }],
      publishProjectId: projectId,
    },
  });
  return true;
}
