import { asPlainRecord, sanitizeDisplayName, stringOrEmpty } from "@ostrel/protocol/records";
import { inLanguage } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { normalizePeerDeliveryStatus, type PeerDeliveryStatus } from "../../thread/models/peerMessages";
import { callEngine, type EngineCallOptions, EngineError } from "../../util/engineHttp";
import { isSessionId } from "../../util/ids";
import { sendPageEvent } from "../../util/pageEvents";

/** Conversations can write to each other. The failures are texts for the user, as the callers show them. */

export const PEER_MESSAGE_MAX_CHARS = 32_000;
const LIST_TIMEOUT_MS = 15_000;
const SEND_TIMEOUT_MS = 20_000;

export interface PeerSession {
  readonly id: string;
  readonly name: string;
  readonly ref: string;
  readonly kind: "peer" | "subagent";
  readonly status: "idle" | "busy" | "retry";
  readonly directory: string;
}

export interface PeerSendReceipt {
  readonly success: boolean;
  readonly status: PeerDeliveryStatus;
  readonly targetSessionID?: string;
  readonly msgID?: string;
  readonly output: string;
}

async function peerRequest(
  { transport }: EngineRuntime,
  sessionID: string,
  route: string,
  options: EngineCallOptions,
): Promise<unknown> {
  if (!isSessionId(sessionID)) throw new Error("请先打开一个本地对话");
  try {
    return await callEngine(transport, `/session/${encodeURIComponent(sessionID)}${route}`, options);
  } catch (error) {
    const status = error instanceof EngineError ? error.status : undefined;
    if (status === 409) sendPageEvent("ostrel:session-ownership-changed");
    if (status === undefined) throw error;
    throw new Error(
      FAILURES.get(status) ??
        inLanguage(
          `请求未完成（HTTP ${status}），请核对目标对话后再操作`,
          `The request did not complete (HTTP ${status}). Check the target conversation before you go on`,
        ),
    );
  }
}

const UNSUPPORTED = "当前 Engine 暂不支持联系对话，或该对话已不存在";
const FORBIDDEN = "没有权限联系这个对话，请检查当前会话状态";
const FAILURES: ReadonlyMap<number, string> = new Map([
  [409, "当前对话正由其他终端控制，请先刷新控制权后再发送"],
  [404, UNSUPPORTED],
  [501, UNSUPPORTED],
  [401, FORBIDDEN],
  [403, FORBIDDEN],
]);

const KINDS = ["peer", "subagent"] as const;
const STATUSES = ["idle", "busy", "retry"] as const;

export async function listPeerSessions(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  signal?: AbortSignal,
): Promise<readonly PeerSession[]> {
  const options = { directory, signal, timeoutMs: LIST_TIMEOUT_MS };
  const { subagents, peers } = asPlainRecord(await peerRequest(runtime, sessionID, "/peers", options)) ?? {};
  if (!Array.isArray(subagents) || !Array.isArray(peers)) throw unknownList();
  const sessions = new Map<string, PeerSession>();
  for (const entry of [...subagents, ...peers]) {
    const session = readPeer(entry);
    if (!sessions.has(session.id)) sessions.set(session.id, session);
  }
  sessions.delete(sessionID);
  return [...sessions.values()];
}

const unknownList = () => new Error("对话列表格式无法识别，请更新 Engine");

function readPeer(entry: unknown): PeerSession {
  const { id, name, slug, ref, directory, ...fields } = asPlainRecord(entry) ?? {};
  const kind = KINDS.find((each) => each === fields["kind"]);
  const status = STATUSES.find((each) => each === fields["status"]);
  if (!isSessionId(id) || !kind || !status || typeof directory !== "string" || directory === "") throw unknownList();
  return {
    id,
    name: sanitizeDisplayName(name) || sanitizeDisplayName(slug) || id,
    ref: stringOrEmpty(ref),
    kind,
    status,
    directory,
  };
}

/** Sends a text, or subscribes to the moment when the other conversation is idle, or both. */
export async function sendPeerMessage(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  targetID: string,
  message: string,
  notifyWhenIdle: boolean,
): Promise<PeerSendReceipt> {
  const text = message.trim();
  const isSendable =
    isSessionId(targetID) &&
    targetID !== sessionID &&
    (text !== "" || notifyWhenIdle) &&
    message.length <= PEER_MESSAGE_MAX_CHARS;
  if (!isSendable) throw new Error("请选择其他对话，并填写消息或订阅空闲通知");
  const body = { to: targetID, ...(text !== "" && { message: text }), notifyWhenIdle };
  const options = { directory, method: "POST", body, timeoutMs: SEND_TIMEOUT_MS } as const;
  const answer = asPlainRecord(await peerRequest(runtime, sessionID, "/peers/send", options));
  const { success, status, targetSessionID, msgID, output } = answer ?? {};
  if (targetSessionID !== undefined && targetSessionID !== targetID) {
    throw new Error("返回的投递目标不一致，请先核对目标对话");
  }
  if (typeof success !== "boolean") throw new Error("投递结果无法确认，请先查看目标对话，避免重复发送");
  return {
    success,
    status: normalizePeerDeliveryStatus(status, success),
    ...(isSessionId(targetSessionID) && { targetSessionID }),
    ...(typeof msgID === "string" && msgID !== "" && { msgID }),
    output: stringOrEmpty(output),
  };
}

/** Asks the shell to open the conversation that a message came from. */
export async function openPeerSourceSession(
  runtime: EngineRuntime,
  fromDirectory: string,
  sessionID: string,
): Promise<void> {
  if (!isSessionId(sessionID)) throw new Error("来源对话无法识别");
  const session = await runtime.api.getSession(fromDirectory, sessionID);
  if (session?.id !== sessionID || !session.directory || session.time?.archived !== undefined) {
    throw new Error("该对话已归档或不可用");
  }
  sendPageEvent("ostrel:peer-open-session", { fromDirectory, directory: session.directory, sessionID });
}
