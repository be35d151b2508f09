import type { KnowledgeServiceReply, KnowledgeWorkspaceCode } from "@ostrel/protocol/knowledge";
import { getDesktopBridge } from "../../util/bridge";

/** A request to the host's knowledge service: the value, or an error with the host's own text. */
export type KnowledgeCall = (request: {
  readonly action: string;
  readonly [field: string]: unknown;
}) => Promise<unknown>;

export interface WorkspaceSendFailure {
  readonly code: KnowledgeWorkspaceCode;
  readonly directory: string;
}

/** Nothing was sent because the workspace's folder is gone, denied or another one. */
export class WorkspaceSendError extends Error {
  override readonly name = "WorkspaceSendError";
  readonly failure: WorkspaceSendFailure;

  constructor(message: string, failure: WorkspaceSendFailure) {
    super(message);
    this.failure = failure;
  }
}

const MAX_DIRECTORY_CHARS = 8_192;

/** The error of a failed reply. */
function toKnowledgeError(reply: Extract<KnowledgeServiceReply, { ok: false }>): Error {
  const { message, workspace } = reply;
  const directory = workspace?.directory ?? "";
  const isWorkspaceFailure = workspace && directory !== "" && directory.length <= MAX_DIRECTORY_CHARS;
  return isWorkspaceFailure ? new WorkspaceSendError(message, { code: workspace.code, directory }) : new Error(message);
}

/** Missing where the host has no knowledge service. */
export function knowledgeBridgeCall(): KnowledgeCall | undefined {
  const knowledge = getDesktopBridge()?.knowledge;
  if (!knowledge) return undefined;
  return async (request) => {
    const reply = await knowledge(request);
    if (!reply.ok) throw toKnowledgeError(reply);
    return reply.value;
  };
}

export const callKnowledgeBridge: KnowledgeCall = async (request) => {
  const call = knowledgeBridgeCall();
  if (!call) throw new Error("本次知识库查询需要桌面 Ostrel");
  return call(request);
};
