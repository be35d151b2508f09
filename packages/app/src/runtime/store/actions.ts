import type { QuestionRecord, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../../i18n/translate";
import { ApiResponseError } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";
import type { EngineClient } from "../wire/engineClient";
import type { EngineStore } from "./engineStore";
import type { LoadActions } from "./loadActions";
import { createPermissionReplies } from "./permissionReplies";
import { isActive } from "./questionTable";
import { normalizeAutoMode, putMessage, type StoreRecords } from "./records";
import { compareIds } from "./sortedArray";

type ChangeActions = Omit<
  EngineStore,
  keyof LoadActions | "store" | "dispatch" | "applyEvents" | "hydrateSession" | "dispose" | "holdSession"
>;

/** What the user does. Most effects come back as events. */
export function createChangeActions(
  client: EngineClient,
  records: StoreRecords,
  loadSession: (directory: string, sessionID: string) => Promise<void>,
): ChangeActions {
  const { box, questions } = records;

  function storeAutoMode(directory: string, sessionID: string, reply: unknown) {
    const autoMode = normalizeAutoMode(reply);
    const instance = records.instance(directory);
    if (!autoMode || !instance) return autoMode;
    box.update(() => {
      instance.autoModes[sessionID] = autoMode;
      const session = instance.sessions.find((each) => each.id === sessionID);
      if (session) session.autoMode = autoMode;
    });
    return autoMode;
  }

  async function takeReverted(directory: string, sessionID: string, reply: SessionInfo | undefined): Promise<void> {
    if (isPlainRecord(reply) && reply.id) records.upsertSession(directory, reply);
    // The engine has done it. That the messages couldn't be read shows in the conversation, with a way to retry.
    await loadSession(directory, sessionID).catch(() => {});
  }

  async function answerQuestion(
    directory: string,
    sessionID: string,
    given: QuestionRecord,
    outcome: "answered" | "cancelled",
    send: (question: QuestionRecord) => Promise<void>,
  ): Promise<void> {
    if (sessionID !== given.sessionID) throw new Error("问题不属于当前会话");
    if (records.isDeleted(directory, sessionID)) return;
    const running = questions.pendingReply(directory, sessionID, given.id);
    if (running) return running;
    const question = questions.find(directory, sessionID, given.id) ?? given;
    if (!isActive(question)) return;
    questions.observe(directory, question);
    const operation: Promise<void> = Promise.resolve()
      .then(() => send(question))
      .then(() => {
        const isRegistered = questions.pendingReply(directory, sessionID, given.id) === operation;
        if (isRegistered) questions.settle(directory, sessionID, given.id, outcome);
      })
      .finally(() => {
        if (questions.endReply(directory, sessionID, given.id, operation)) questions.publish(directory);
      });
    questions.trackReply(directory, sessionID, given.id, operation);
    questions.publish(directory);
    return operation;
  }

  async function remove(directory: string, sessionID: string): Promise<void> {
    const instance = records.ensureInstance(directory);
    box.update(() => {
      instance.deleting[sessionID] = true;
    });
    try {
      await client.deleteSession(directory, sessionID);
    } catch (error) {
      const isGone = error instanceof ApiResponseError && error.status === 404;
      if (!isGone && !records.pendingDeletes.get(directorySessionKey(directory, sessionID))?.confirmedByEvent) {
        box.update(() => {
          delete instance.deleting[sessionID];
        });
        throw error;
      }
    }
    records.markDeleted(directory, sessionID);
    box.update(() => records.removeSessionData(directory, instance, sessionID));
  }

  return {
    ensureInstance: records.ensureInstance,
    upsertSession: records.upsertSession,

    insertMessage(directory, { info, parts }) {
      const instance = records.instance(directory);
      if (!instance?.hydrated[info.sessionID]) return;
      box.update(() => {
        const messages = instance.messages[info.sessionID] ?? [];
        instance.messages[info.sessionID] = messages;
        putMessage(messages, info);
        instance.parts[info.id] = [...parts].sort((a, b) => compareIds(a.id, b.id));
      });
    },

    async refreshAutoMode(directory, sessionID) {
      return storeAutoMode(directory, sessionID, await client.getAutoMode(directory, sessionID));
    },

    async setAutoMode(directory, sessionID, active) {
      const instance = records.instance(directory);
      const before = instance?.autoModes[sessionID];
      const wished = { ...(before ?? { optIn: false }), active };
      if (instance) {
        box.update(() => {
          instance.autoModes[sessionID] = wished;
        });
      }
      try {
        await client.setAutoMode(directory, sessionID, active);
      } catch (error) {
        // The page must not say "manual" while the engine goes on approving by itself.
        if (instance && instance.autoModes[sessionID] === wished) {
          box.update(() => {
            if (before) instance.autoModes[sessionID] = before;
            else delete instance.autoModes[sessionID];
          });
        }
        throw error;
      }
    },

    async setTrustMode(directory, sessionID, active) {
      const reply = await client.setTrustMode(directory, sessionID, active);
      const state = normalizeAutoMode(reply);
      if (!state) throw new Error(chineseText("conversation.notice.trustAuto"));
      if (typeof state.trust !== "boolean") throw new Error(chineseText("conversation.notice.trustMissing"));
      if (state.trust !== active)
        throw new Error(
          chineseText(active ? "conversation.notice.trustExpectedOn" : "conversation.notice.trustExpectedOff"),
        );
      storeAutoMode(directory, sessionID, state);
      return state;
    },

    async revertToMessage(directory, sessionID, messageID) {
      await takeReverted(directory, sessionID, await client.revertMessage(directory, sessionID, messageID));
    },
    async unrevertSession(directory, sessionID) {
      await takeReverted(directory, sessionID, await client.unrevert(directory, sessionID));
    },

    createSession: (directory, title) => client.createSession(directory, title),
    deleteSession(directory, sessionID) {
      const key = directorySessionKey(directory, sessionID);
      const running = records.pendingDeletes.get(key);
      if (running) return running.operation;
      const operation = Promise.resolve()
        .then(() => remove(directory, sessionID))
        .finally(() => records.pendingDeletes.delete(key));
      records.pendingDeletes.set(key, { confirmedByEvent: false, operation });
      return operation;
    },

    sendPrompt: (directory, sessionID, request) => client.promptAsync(directory, sessionID, request),
    stop: (directory, sessionID) => client.abort(directory, sessionID),

    replyPermission: createPermissionReplies(client, records),
    replyQuestion: (directory, sessionID, question, answers) =>
      answerQuestion(directory, sessionID, question, "answered", async (current) => {
        const reply = await client.replyQuestion(directory, current.id, answers, current.status === "timed-out");
        if (isPlainRecord(reply) && reply["accepted"] === false) {
          throw new Error("引擎未接受此问题回复，请刷新后重试");
        }
      }),
    rejectQuestion: (directory, sessionID, question) =>
      answerQuestion(directory, sessionID, question, "cancelled", async (current) => {
        await client.rejectQuestion(directory, current.id);
      }),

    cancelRequests(directory, sessionID) {
      const instance = records.instance(directory);
      if (!instance) return;
      questions.cancelSession(directory, sessionID);
      questions.publish(directory);
      box.update(() => {
        instance.statuses[sessionID] = { type: "idle" };
        instance.permissions[sessionID] = [];
        delete instance.activity[sessionID];
        delete instance.errors[sessionID];
      });
    },
  };
}
