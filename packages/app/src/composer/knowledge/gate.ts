import { readAccountSummary } from "@ostrel/protocol/knowledge";
import { isCount, isPlainRecord } from "@ostrel/protocol/records";
import { getWorkspaceKnowledgeBinding, WORKSPACE_KNOWLEDGE_POLICY_PROMPT } from "../../state/knowledgeLink";
import { readKnowledgeProjectName } from "../../state/knowledgeProjectNames";
import { isValidKnowledgeSelection, type KnowledgeSelection } from "../../state/knowledgeSelection";
import type { KnowledgeCall } from "./bridge";

/**
 * A prompt can be answered with the knowledge of a project. Which one is settled before the prompt is queued; the host
 * prepares the context right before it is posted. After each step the account, the link and the target must still be
 * those that the user chose, or nothing is sent.
 */

export interface SessionKnowledgeStatus {
  readonly version: 1;
  readonly sessionID: string;
  readonly mode: "off" | "session";
  readonly generation: number;
  readonly binding: SessionKnowledgeBinding | null;
}

interface SessionKnowledgeBinding {
  readonly endpoint: string;
  readonly projectId: string;
  readonly actorID: string;
  readonly accountVersion?: number;
}

function isBinding(value: unknown): value is SessionKnowledgeBinding {
  return (
    isPlainRecord(value) && ["endpoint", "projectId", "actorID"].every((field) => typeof value[field] === "string")
  );
}

function isSessionKnowledgeStatus(value: unknown, sessionID: string): value is SessionKnowledgeStatus {
  if (!isPlainRecord(value) || value["version"] !== 1 || value["sessionID"] !== sessionID) return false;
  const { mode, generation, binding } = value;
  return isCount(generation) && (mode === "off" ? binding === null : mode === "session" && isBinding(binding));
}

export function validateSessionKnowledgeStatus(value: unknown, sessionID: string): SessionKnowledgeStatus {
  if (isSessionKnowledgeStatus(value, sessionID)) return value;
  throw new Error("当前服务不支持会话知识库，请更新并重启 Ostrel");
}

export interface KnowledgeTarget {
  readonly directory: string;
  readonly sessionID: string;
  /** The window still shows the workspace from which the user sends. */
  readonly active: () => boolean;
}

/** Links a chosen project to the session, if the user wanted that. The answer goes into the queue. */
export async function linkSessionKnowledgeSelection({
  selection,
  directory,
  sessionID,
  active,
  call,
}: KnowledgeTarget & {
  readonly selection: KnowledgeSelection;
  readonly call: KnowledgeCall;
}): Promise<KnowledgeSelection> {
  const { endpoint, actorID, projectId, generation, accountVersion } = selection;
  if (selection.references || selection.scope !== "session") return selection;
  const account = readAccountSummary(await call({ action: "account-summary" }));
  if (account?.runtimeApply !== "ready" || account.accountVersion !== accountVersion) {
    throw new Error("知识库连接已变化，请重新选择项目");
  }
  const readStatus = async (request: Parameters<KnowledgeCall>[0]) => {
    const status = validateSessionKnowledgeStatus(await call(request), sessionID);
    if (!active()) throw new Error("发送目标已变化，知识库选择已保留");
    return status;
  };
  const known = await readStatus({ action: "session-status", sessionID, expectedDirectory: directory });
  const { binding } = known;
  const isLinked =
    known.generation === generation + 1 &&
    binding?.projectId === projectId &&
    binding.endpoint === endpoint &&
    binding.actorID === actorID;
  // An earlier attempt has linked it already.
  if (isLinked) return { ...selection, scope: "once", generation: known.generation };
  const linked = await readStatus({
    action: "session-link",
    sessionID,
    projectId,
    expectedDirectory: directory,
    expectedEndpoint: endpoint,
    expectedActorID: actorID,
    expectedAccountVersion: accountVersion,
    generation,
  });
  return { ...selection, scope: "once", generation: linked.generation };
}

/** The project that session or workspace are linked to, when the user chose none for this prompt. */
export async function resolveBoundKnowledgeSelection({
  directory,
  sessionID,
  active,
  call,
}: KnowledgeTarget & { readonly call?: KnowledgeCall | undefined }): Promise<KnowledgeSelection | undefined> {
  if (!call) return undefined;
  const assertActive = () => {
    if (!active()) throw new Error("发送目标已变化，草稿已保留");
  };
  const status = validateSessionKnowledgeStatus(
    await call({ action: "session-status", sessionID, expectedDirectory: directory }),
    sessionID,
  );
  assertActive();
  const { binding, generation } = status;
  if (status.mode === "off" || !binding) {
    const link = getWorkspaceKnowledgeBinding(directory);
    if (!link) return undefined;
    const account = readAccountSummary(await call({ action: "account-summary" }));
    assertActive();
    const { endpoint, actor } = account?.profile ?? {};
    const isSameAccount = endpoint === link.endpoint && actor?.id === link.actorID;
    if (!isSameAccount || account?.runtimeApply !== "ready") {
      throw new Error("工作区知识关联的账号已变化，请重新关联或取消关联");
    }
    const { maintain, ...project } = link;
    return {
      ...project,
      accountVersion: account.accountVersion,
      generation,
      scope: "once",
      contextScope: "once",
      references: [{ projectId: link.projectId, projectName: link.projectName }],
      publishProjectId: maintain ? link.projectId : null,
      workspaceMaintenance: maintain,
    };
  }
  const selection: KnowledgeSelection = {
    endpoint: binding.endpoint,
    projectId: binding.projectId,
    actorID: binding.actorID,
    ...(binding.accountVersion !== undefined && { accountVersion: binding.accountVersion }),
    generation,
    projectName: readKnowledgeProjectName(binding),
    scope: "once",
  };
  // Throws for a selection that can't be sent, now instead of when the prompt's turn comes.
  buildPrepareContextRequest(directory, sessionID, selection);
  return selection;
}

export function buildPrepareContextRequest(
  directory: string,
  sessionID: string,
  selection?: KnowledgeSelection,
): Parameters<KnowledgeCall>[0] {
  const request = { action: "prepare-context", sessionID, expectedDirectory: directory };
  if (!selection) return request;
  const { projectId, endpoint, actorID, accountVersion, generation, references, projectDetails = [] } = selection;
  if (selection.workspaceMaintenance !== undefined) {
    const link = getWorkspaceKnowledgeBinding(directory);
    const isSameLink =
      link?.endpoint === endpoint &&
      link.actorID === actorID &&
      link.projectId === projectId &&
      link.maintain === selection.workspaceMaintenance;
    if (!isSameLink) throw new Error("工作区知识关联已变化，请重新发送");
  }
  if (!isValidKnowledgeSelection(selection) || !Number.isSafeInteger(accountVersion)) {
    throw new Error("本次知识库选择已失效，请重新选择");
  }
  return {
    ...request,
    selection: { projectId, endpoint, actorID, accountVersion, generation },
    ...(references && {
      references: references.map((reference) => reference.projectId),
      publishProjectId: selection.publishProjectId,
    }),
    ...(projectDetails.length > 0 && { projectDetails: structuredClone(projectDetails) }),
  };
}

const MAX_SYSTEM_CHARS = 4_096;

export interface KnowledgeContext {
  /** Goes along with the prompt's system text. */
  readonly system?: string;
}

export function parseKnowledgeContextAnswer(value: unknown): KnowledgeContext {
  if (!isPlainRecord(value)) throw new Error("知识库默认项目核对失败，请重新选择");
  const { system } = value;
  if (system === undefined) return {};
  const isValid =
    typeof system === "string" && system.trim() !== "" && system.length <= MAX_SYSTEM_CHARS && !system.includes("\0");
  if (!isValid) throw new Error("知识库默认项目上下文无效");
  return { system };
}

/** The post failed, and it isn't known whether the engine has the prompt. */
export class KnowledgeDeliveryUnknownError extends Error {
  override readonly name = "KnowledgeDeliveryUnknownError";

  constructor() {
    super("发送结果待确认，请先检查状态，避免重复发送");
  }
}

/** The attempt was held back before anything went out. */
export class SendHeldBackError extends Error {
  override readonly name = "SendHeldBackError";

  constructor() {
    super("本次发送已取消，请重试");
  }
}

export type DeliveryAnswer = "accepted" | "missing" | "unknown";

export interface KnowledgeSend {
  readonly selection?: KnowledgeSelection | undefined;
  readonly messageID?: string | undefined;
  /** Whether this attempt may still go out; asked after each wait. */
  readonly active: () => boolean;
  readonly prepare: (selection: KnowledgeSelection) => Promise<KnowledgeContext>;
  readonly send: (addition?: string) => Promise<void>;
  /** Asks the engine for the message after a failed post. */
  readonly confirmDelivery?: ((messageID: string) => Promise<DeliveryAnswer>) | undefined;
}

export async function sendWithKnowledge(options: KnowledgeSend): Promise<void> {
  const { selection, messageID, active, prepare, send, confirmDelivery } = options;
  const assertActive = () => {
    if (!active()) throw new SendHeldBackError();
  };
  if (!selection) {
    assertActive();
    return send();
  }
  if (!messageID || !isValidKnowledgeSelection(selection)) throw new Error("本次知识库选择已失效，请重新选择");
  assertActive();
  const { system } = await prepare(selection);
  assertActive();
  if (system === undefined) throw new Error("本次知识库选择未通过核对，请重新选择");
  const addition = selection.workspaceMaintenance ? `${system}\n\n${WORKSPACE_KNOWLEDGE_POLICY_PROMPT}` : system;
  try {
    await send(addition);
  } catch (error) {
    const answer = (await confirmDelivery?.(messageID).catch(() => "unknown" as const)) ?? "unknown";
    if (answer === "accepted") return;
    throw answer === "unknown" ? new KnowledgeDeliveryUnknownError() : error;
  }
}
