import type { KnowledgeServiceCode, KnowledgeServiceReply, KnowledgeWorkspaceCode } from "@ostrel/protocol/knowledge";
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

/** A refusal of the host's knowledge service, with the host's own text. */
export class KnowledgeServiceError extends Error {
  override name = "KnowledgeServiceError";
  readonly code: KnowledgeServiceCode;

  constructor(message: string, code: KnowledgeServiceCode) {
    super(message);
    this.code = code;
  }
}

/** Nothing was sent because the workspace's folder is gone, denied or another one. */
export class WorkspaceSendError extends KnowledgeServiceError {
  override name = "WorkspaceSendError";
  readonly failure: WorkspaceSendFailure;

  constructor(message: string, failure: WorkspaceSendFailure) {
    super(message, failure.code);
    this.failure = failure;
  }
}

const MAX_DIRECTORY_CHARS = 8_192;

/** The error of a failed reply. */
function toKnowledgeError(reply: Extract<KnowledgeServiceReply, { ok: false }>): KnowledgeServiceError {
  const { message, code, workspace } = reply;
  const directory = workspace?.directory ?? "";
  const isWorkspaceFailure = workspace && directory !== "" && directory.length <= MAX_DIRECTORY_CHARS;
  return isWorkspaceFailure
    ? new WorkspaceSendError(message, { code: workspace.code, directory })
    : new KnowledgeServiceError(message, code);
}

/** The service's answer. `missing` is what to say where the host has no such service. */
export async function askKnowledgeService(request: Parameters<KnowledgeCall>[0], missing: string): Promise<unknown> {
  const reply = await getDesktopBridge()?.knowledge?.(request);
  if (!reply) throw new KnowledgeServiceError(missing, "unsupported");
  if (!reply.ok) throw toKnowledgeError(reply);
  return reply.value;
}

export const callKnowledgeBridge: KnowledgeCall = (request) =>
  askKnowledgeService(request, "本次知识库查询需要桌面 Ostrel");

/** Missing where the host has no knowledge service. */
export function knowledgeBridgeCall(): KnowledgeCall | undefined {
  return getDesktopBridge()?.knowledge ? callKnowledgeBridge : undefined;
}
