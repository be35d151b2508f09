import type { CloudOperationInput, CloudStreamFrame } from "@ostrel/protocol/bridge";
import type { EngineTransport } from "../../runtime/wire/transport";
import { getDesktopBridge } from "../../util/bridge";
import type { CloudStatus, CloudTaskRecord } from "./records";

/** A refused cloud operation; its message is for the user. */
export class CloudTaskError extends Error {
  override readonly name = "CloudTaskError";
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** What to tell the user of a failure. */
export const failureText = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

/** The agent's question was answered or withdrawn meanwhile. */
export function isCloudQuestionClosedError(error: unknown): boolean {
  if (!(error instanceof CloudTaskError) || error.status !== 409) return false;
  return error.code === "question_closed" || (error.code === "conflict" && error.message === "question_closed");
}

// Through the host, which alone talks to the service

export function hasCloudBridge(): boolean {
  return getDesktopBridge()?.cloudTaskOperation !== undefined;
}

export type CloudExtra = Pick<CloudOperationInput, "after" | "entry" | "body">;

/** Resolves with what the service replied; the caller checks what it needs of it. */
export async function performCloudOperation(
  directory: string,
  taskID: string,
  action: string,
  extra: CloudExtra = {},
): Promise<unknown> {
  const operate = getDesktopBridge()?.cloudTaskOperation;
  if (!operate) throw new CloudTaskError(501, "unsupported", "当前客户端不支持此云端操作，请更新桌面客户端");
  const reply = await operate({ directory, taskID, action, ...extra });
  if (!reply.ok) throw new CloudTaskError(400, reply.code, reply.message);
  return reply.value;
}

export interface CloudStreamInput {
  readonly directory: string;
  readonly taskID: string;
  readonly after: number;
}

export function openCloudTraceStream(input: CloudStreamInput, onFrame: (frame: CloudStreamFrame) => void): () => void {
  const open = getDesktopBridge()?.cloudTaskStream;
  if (!open) throw new CloudTaskError(501, "unsupported", "当前客户端不支持云端实时记录，请更新桌面客户端");
  return open({ ...input, action: "trace-stream" }, onFrame);
}

// Through the engine

export interface CloudSubmission {
  readonly sessionID?: string | undefined;
  readonly title: string;
  readonly objective: string;
  readonly model?: { readonly providerID: string; readonly modelID: string } | undefined;
  readonly variant?: string | undefined;
}

export interface EngineCloudApi {
  status(transport: EngineTransport, directory: string): Promise<CloudStatus>;
  /** Connects the signed-in account with the cloud service. */
  pair(transport: EngineTransport, directory: string): Promise<void>;
  submit(transport: EngineTransport, directory: string, task: CloudSubmission): Promise<CloudTaskRecord>;
  list(transport: EngineTransport, directory: string): Promise<readonly CloudTaskRecord[]>;
  answer(
    transport: EngineTransport,
    directory: string,
    taskID: string,
    reply: { readonly requestID: string; readonly answers: readonly (readonly string[])[] },
  ): Promise<void>;
  steer(
    transport: EngineTransport,
    directory: string,
    taskID: string,
    text: string,
  ): Promise<{ readonly task: CloudTaskRecord }>;
  cancel(transport: EngineTransport, directory: string, taskID: string): Promise<CloudTaskRecord>;
}

async function refuse(): Promise<never> {
  throw new CloudTaskError(403, "feature_unavailable", "云端功能暂未开放");
}

/** The engine of this release has no cloud routes: every operation is refused at once. */
export const engineCloudApi: EngineCloudApi = {
  status: refuse,
  pair: refuse,
  submit: refuse,
  list: refuse,
  answer: refuse,
  steer: refuse,
  cancel: refuse,
};
