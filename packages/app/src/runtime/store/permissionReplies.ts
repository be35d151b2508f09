import type { PermissionReply, PermissionRequest } from "@ostrel/protocol/engine";
import { EngineError, mayHaveHappened } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import type { StoreActions } from "./engineStore";
import type { PendingPermissionReply, StoreRecords } from "./records";
import { removePermission, requestKey } from "./reducer";

const OUTCOME_UNKNOWN = "提交结果尚未确认，说明已保留；恢复连接后重试将先核对请求状态";

/**
 * Sends a reply to the agent's request at most once. When the outcome of a reply is unknown, the engine's list is read
 * before anything is sent again.
 */
export function createPermissionReplies(
  client: Pick<EngineClient, "replyPermission" | "listPermissions">,
  records: StoreRecords,
): StoreActions["replyPermission"] {
  const { pendingPermissionReplies: pending, permissionsToVerify: toVerify } = records;

  function run(
    directory: string,
    request: PermissionRequest,
    reply: PermissionReply,
    message: string | undefined,
  ): Promise<boolean> {
    const { sessionID, id } = request;
    const key = requestKey(directory, sessionID, id);
    const isListed = () => records.instance(directory)?.permissions[sessionID]?.some((each) => each.id === id) ?? false;
    const remove = () => {
      const instance = records.instance(directory);
      if (instance) records.box.update(() => removePermission(instance, sessionID, id));
    };

    /** Whether the engine still waits for a reply. */
    async function isPending(entry: PendingPermissionReply): Promise<boolean> {
      const listed: unknown = await client.listPermissions(directory);
      if (entry.confirmedByEvent || !isListed()) return false;
      if (!Array.isArray(listed)) throw new Error("无法确认权限请求状态，请恢复连接后重试");
      if (listed.some((each) => each?.id === id && each.sessionID === sessionID)) return true;
      remove();
      return false;
    }

    /** The same after a reply of unknown outcome. While the engine can't tell, the request stays marked. */
    async function verify(entry: PendingPermissionReply): Promise<boolean> {
      toVerify.add(key);
      let waits: boolean;
      try {
        waits = await isPending(entry);
      } catch {
        if (entry.confirmedByEvent) return false;
        throw new Error(OUTCOME_UNKNOWN);
      }
      toVerify.delete(key);
      return waits;
    }

    async function submit(entry: PendingPermissionReply): Promise<boolean> {
      if (toVerify.has(key)) {
        const waits = await isPending(entry);
        toVerify.delete(key);
        if (!waits) return entry.acceptedByEvent;
      }
      if (!isListed()) return entry.acceptedByEvent;
      const note = reply === "reject" ? message?.trim() : undefined;
      let answer: unknown;
      try {
        answer = await client.replyPermission(directory, id, reply, note || undefined);
      } catch (error) {
        if (entry.confirmedByEvent) return entry.acceptedByEvent;
        if (!isListed()) return false;
        if (isOutcomeUnknown(error) && !(await verify(entry))) return entry.acceptedByEvent;
        throw error;
      }
      if (entry.confirmedByEvent) return entry.acceptedByEvent;
      if (answer === true) {
        toVerify.delete(key);
        remove();
        return true;
      }
      const waits = await verify(entry);
      if (entry.confirmedByEvent) return entry.acceptedByEvent;
      if (!waits) return false;
      throw new Error(
        answer === false
          ? "引擎未接受此回复，权限请求可能已变化，请核对后重试"
          : "引擎未确认此回复，说明已保留，请核对后重试",
      );
    }

    const running = pending.get(key);
    if (running) return running.operation;
    if (!isListed()) return Promise.resolve(false);
    const entry: PendingPermissionReply = {
      reply,
      confirmedByEvent: false,
      acceptedByEvent: false,
      operation: Promise.resolve()
        .then(() => submit(entry))
        .finally(() => pending.delete(key)),
    };
    pending.set(key, entry);
    return entry.operation;
  }

  return async (directory, sessionID, request, reply, message) => {
    if (sessionID !== request.sessionID) throw new Error("权限请求不属于当前会话");
    return run(directory, request, reply, message);
  };
}

/** The engine may have taken the reply although no good answer came, or another client's before it. */
function isOutcomeUnknown(error: unknown): boolean {
  const isTaken = error instanceof EngineError && (error.status === 404 || error.status === 409);
  return isTaken || mayHaveHappened(error);
}
