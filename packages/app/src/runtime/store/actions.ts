import type { AutoModeState, QuestionRecord, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../../i18n/translate";
import { isGone } from "../../util/engineHttp";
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
  keyof LoadActions | "store" | "dispatch" | "applyEvents" | "hydrateSession" | "dispose" | "holdSession" | "isDeleted"
>;

/** What the user does. Most effects come back as events. */
export function createChangeActions(
  client: EngineClient,
  records: StoreRecords,
  loadSession: (directory: string, sessionID: string) => Promise<void>,
): ChangeActions {
  const { box, questions } = records;

  const autoModeOf = (directory: string, sessionID: string) => records.instance(directory)?.autoModes[sessionID];

  function storeAutoMode(directory: string, sessionID: string, autoMode: AutoModeState): void {
    const instance = records.instance(directory);
    if (!instance) return;
    const session = instance.sessions.find((each) => each.id === sessionID);
    // A new record, so that a list which is being read doesn't bring the old one back.
    if (session) records.upsertSession(directory, { ...session, autoMode });
    else {
      box.update(() => {
        instance.autoModes[sessionID] = autoMode;
      });
    }
  }

  /**
   * Sends a change of the session's mode. Events that come meanwhile may be older than the change, or tell that another
   * client has made the next one: then `isOutdated` says so, and the answer must not be stored.
   */
  async function changeMode(
    directory: string,
    sessionID: string,
    isAsked: (mode: AutoModeState) => boolean,
    send: () => Promise<unknown>,
  ): Promise<{ readonly reply: unknown; readonly isOutdated: boolean }> {
    let seen = autoModeOf(directory, sessionID);
    let hasTakenPlace = false;
    const stop = box.subscribe(() => {
      const mode = autoModeOf(directory, sessionID);
      if (mode !== seen && mode && isAsked(mode)) hasTakenPlace = true;
      seen = mode;
    });
    try {
      const reply = await send();
      return { reply, isOutdated: hasTakenPlace && seen !== undefined && !isAsked(seen) };
    } finally {
      stop();
    }
  }

  async function takeReverted(
    directory: string,
    sessionID: string,
    send: () => Promise<SessionInfo | undefined>,
  ): Promise<void> {
    const find = () => records.instance(directory)?.sessions.find((session) => session.id === sessionID);
    const before = find();
    const reply = await send();
    const current = find();
    const isOutdated = current && current !== before && current.time.updated >= (reply?.time?.updated ?? 0);
    if (isPlainRecord(reply) && reply.id && !isOutdated) records.upsertSession(directory, reply);
    // The change itself is done. If the messages can't be read, the conversation says so and offers to try again.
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
      if (!isGone(error) && !records.pendingDeletes.get(directorySessionKey(directory, sessionID))?.confirmedByEvent) {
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
      const before = autoModeOf(directory, sessionID);
      const reply = normalizeAutoMode(await client.getAutoMode(directory, sessionID));
      const told = autoModeOf(directory, sessionID);
      // What an event has said during the read is newer than the answer, and stays.
      if (reply && (!told || told === before)) storeAutoMode(directory, sessionID, reply);
      return reply;
    },

    async setAutoMode(directory, sessionID, active) {
      const { isOutdated } = await changeMode(
        directory,
        sessionID,
        (mode) => mode.active === active,
        () => client.setAutoMode(directory, sessionID, active),
      );
      if (isOutdated) return;
      const current = autoModeOf(directory, sessionID) ?? { optIn: false };
      storeAutoMode(directory, sessionID, { ...current, active });
    },

    async setTrustMode(directory, sessionID, active) {
      const { reply, isOutdated } = await changeMode(
        directory,
        sessionID,
        (mode) => mode.trust === active,
        () => client.setTrustMode(directory, sessionID, active),
      );
      const state = normalizeAutoMode(reply);
      if (!state) throw new Error(chineseText("conversation.notice.trustAuto"));
      if (typeof state.trust !== "boolean") throw new Error(chineseText("conversation.notice.trustMissing"));
      if (state.trust !== active)
        throw new Error(
          chineseText(active ? "conversation.notice.trustExpectedOn" : "conversation.notice.trustExpectedOff"),
        );
      if (!isOutdated) storeAutoMode(directory, sessionID, state);
      return state;
    },

    revertToMessage: (directory, sessionID, messageID) =>
      takeReverted(directory, sessionID, () => client.revertMessage(directory, sessionID, messageID)),
    unrevertSession: (directory, sessionID) =>
      takeReverted(directory, sessionID, () => client.unrevert(directory, sessionID)),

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
