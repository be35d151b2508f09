import type { PermissionRequest, QuestionRecord, SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { emptyRecord, isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../../i18n/translate";
import { ApiResponseError, toErrorMessage } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import type { EngineInstance, EngineStore, ListRefreshOptions } from "./engineStore";
import { createPermissionReplies } from "./permissionReplies";
import { isActive } from "./questionTable";
import {
  conversationUnchanged,
  idOf,
  normalizeAutoMode,
  putMessage,
  type StoreRecords,
  sessionKey,
  sessionsUnchanged,
} from "./records";
import { compareIds } from "./sortedArray";

type LoadActions = Pick<
  EngineStore,
  | "hydrate"
  | "hydrateInstance"
  | "refreshSessions"
  | "refreshQuestions"
  | "refreshProviders"
  | "invalidateProviders"
  | "refreshLists"
>;

/** Reads from the engine. What events change during a read wins over its answer. */
export function createLoadActions(
  client: EngineClient,
  records: StoreRecords,
  loadSession: (directory: string, sessionID: string) => Promise<void>,
): LoadActions {
  const { box, questions } = records;
  const hydrations = new Map<string, Promise<void>>();
  const sessionReads = new Map<string, Promise<void>>();
  const questionReads = new Map<string, number>();
  const providerReads = new Map<string, number>();

  async function readSessions(directory: string): Promise<void> {
    const instance = records.instance(directory);
    const before = new Map(instance?.sessions.map((session) => [session.id, session]));
    const overlay = new Map<string, SessionInfo | undefined>();
    records.listOverlays.set(directory, overlay);
    try {
      const listed = await client.listSessions(directory);
      if (!records.isCurrent(directory, instance)) return;
      records.settleDeletions(directory, new Set(listed.map(idOf)));
      const merged = new Map(listed.map((session) => [session.id, session]));
      const current = new Map(instance.sessions.map((session) => [session.id, session]));
      for (const id of before.keys()) if (!current.has(id)) merged.delete(id);
      for (const [id, session] of current) if (before.get(id) !== session) merged.set(id, session);
      for (const [id, session] of overlay) {
        if (session) merged.set(id, session);
        else merged.delete(id);
      }
      const sessions = [...merged.values()]
        .filter((session) => records.belongsTo(directory, session) && !records.isDeleted(directory, session.id))
        .sort((a, b) => compareIds(a.id, b.id));
      const ids = new Set(sessions.map(idOf));
      box.update(() => {
        instance.sessions = sessions;
        for (const id of Object.keys(instance.autoModes)) if (!ids.has(id)) delete instance.autoModes[id];
        for (const session of sessions) {
          const autoMode = normalizeAutoMode(session.autoMode);
          if (autoMode) instance.autoModes[session.id] = autoMode;
        }
      });
    } finally {
      if (records.listOverlays.get(directory) === overlay) records.listOverlays.delete(directory);
    }
  }

  function refreshSessions(directory: string): Promise<void> {
    const running = sessionReads.get(directory);
    if (running) return running;
    const read = readSessions(directory).finally(() => {
      if (sessionReads.get(directory) === read) sessionReads.delete(directory);
    });
    sessionReads.set(directory, read);
    return read;
  }

  /** A read that runs already may have been answered before the events that were lost. */
  async function refreshSessionsAnew(directory: string): Promise<void> {
    await sessionReads.get(directory)?.catch(() => {});
    await refreshSessions(directory);
  }

  async function refreshQuestions(directory: string): Promise<void> {
    const read = (questionReads.get(directory) ?? 0) + 1;
    questionReads.set(directory, read);
    const instance = records.instance(directory);
    const since = questions.version;
    const listed = await client.listQuestions(directory);
    if (!records.isCurrent(directory, instance) || questionReads.get(directory) !== read) return;
    for (const question of listed) questions.observe(directory, question, since);
    questions.cancelUnlisted(directory, listed, since);
    questions.publish(directory);
  }

  async function refreshPermissions(
    directory: string,
    instance: EngineInstance,
    requestRevisions: NonNullable<ListRefreshOptions["requestRevisions"]> = () => new Map(),
  ): Promise<void> {
    const textOf = (id: string) => JSON.stringify(instance.permissions[id]);
    const textsBefore = new Map(Object.keys(instance.permissions).map((id) => [id, textOf(id)]));
    const revisionsBefore = requestRevisions();
    const listed = await client.listPermissions(directory);
    if (!records.isCurrent(directory, instance)) return;
    const revisions = requestRevisions();
    const next = new Map<string, PermissionRequest[]>();
    for (const request of listed) {
      if (records.isDeleted(directory, request.sessionID)) continue;
      next.set(request.sessionID, [...(next.get(request.sessionID) ?? []), request]);
    }
    for (const id of new Set([...textsBefore.keys(), ...Object.keys(instance.permissions), ...next.keys()])) {
      // What events changed during the read is newer than the answer.
      if (textOf(id) === textsBefore.get(id) && revisions.get(id) === revisionsBefore.get(id)) continue;
      const current = instance.permissions[id];
      if (current) next.set(id, current);
      else next.delete(id);
    }
    box.update(() => {
      for (const id of Object.keys(instance.permissions)) delete instance.permissions[id];
      for (const [id, requests] of next) instance.permissions[id] = requests;
    }, sessionsUnchanged(directory));
  }

  async function refreshProviders(
    directory: string,
    { load = () => client.getProviders(directory) }: Parameters<EngineStore["refreshProviders"]>[1] = {},
  ): Promise<boolean> {
    const instance = records.instance(directory);
    if (!instance) return false;
    const read = (providerReads.get(directory) ?? 0) + 1;
    providerReads.set(directory, read);
    const isCurrent = () => records.isCurrent(directory, instance) && providerReads.get(directory) === read;
    try {
      const inventory = await load();
      if (!isCurrent() || !inventory) return false;
      box.update(() => {
        instance.providers = inventory;
      }, conversationUnchanged(directory));
      return true;
    } catch (error) {
      if (isCurrent()) throw error;
      return false;
    }
  }

  /** Reads one list or record of the workspace. */
  async function load<K extends keyof EngineInstance>(
    directory: string,
    instance: EngineInstance,
    field: K,
    read: () => Promise<EngineInstance[K]>,
    hint = conversationUnchanged(directory),
  ): Promise<void> {
    const value = await read();
    if (!records.isCurrent(directory, instance)) return;
    box.update(() => {
      instance[field] = value;
    }, hint);
  }

  const loadStatuses = (directory: string, instance: EngineInstance) =>
    load(
      directory,
      instance,
      "statuses",
      async () => Object.assign(emptyRecord<SessionStatus>(), await client.sessionStatuses(directory)),
      sessionsUnchanged(directory),
    );
  const loadShells = (directory: string, instance: EngineInstance) =>
    load(directory, instance, "shells", () => client.listShells(directory), sessionsUnchanged(directory));

  /** Each by itself: a failure leaves that one as it was. */
  function loadCatalogues(directory: string, instance: EngineInstance): void {
    const reads = [
      loadStatuses(directory, instance),
      refreshPermissions(directory, instance),
      refreshQuestions(directory),
      instance.providers ? undefined : refreshProviders(directory),
      load(directory, instance, "agents", () => client.listAgents(directory)),
      load(directory, instance, "config", () => client.getConfig(directory)),
      load(directory, instance, "commands", () => client.listCommands(directory)),
      load(directory, instance, "skills", () => client.listSkills(directory)),
      load(directory, instance, "vcs", () => client.getVcs(directory)),
      loadShells(directory, instance),
      load(directory, instance, "ptys", () => client.listPty(directory)),
      load(directory, instance, "project", () => client.getProject(directory)),
      load(directory, instance, "fileStatus", () => client.fileStatus(directory)),
    ];
    void Promise.allSettled(reads);
  }

  function hydrateInstance(directory: string): Promise<void> {
    const instance = records.ensureInstance(directory);
    const running = hydrations.get(directory);
    if (running) return running;
    if (instance.hydration === "ready") return Promise.resolve();
    const finish = (hydration: EngineInstance["hydration"], error?: string) => {
      if (!records.isCurrent(directory, instance)) return;
      box.update(() => {
        instance.hydration = hydration;
        delete instance.hydrationError;
        if (error !== undefined) instance.hydrationError = error;
      }, sessionsUnchanged(directory));
    };
    finish("loading");
    const hydration = refreshSessions(directory)
      .then(
        () => finish("ready"),
        (error: unknown) => {
          finish("none", toErrorMessage(error));
          throw error;
        },
      )
      .finally(() => hydrations.delete(directory));
    hydrations.set(directory, hydration);
    loadCatalogues(directory, instance);
    return hydration;
  }

  return {
    async hydrate(directory, sessionID) {
      await hydrateInstance(directory);
      if (sessionID) await loadSession(directory, sessionID);
    },
    hydrateInstance,
    refreshSessions,
    refreshQuestions,
    refreshProviders,
    invalidateProviders(directory) {
      providerReads.set(directory, (providerReads.get(directory) ?? 0) + 1);
      const instance = records.instance(directory);
      if (!instance) return;
      box.update(() => {
        delete instance.providers;
      }, conversationUnchanged(directory));
    },
    async refreshLists(directory, { isWanted = () => true, requestRevisions } = {}) {
      const instance = records.instance(directory);
      if (!instance || records.isDisposed()) return true;
      const reads = await Promise.allSettled([
        loadStatuses(directory, instance),
        refreshPermissions(directory, instance, requestRevisions),
        refreshQuestions(directory),
        refreshSessionsAnew(directory),
        loadShells(directory, instance),
        isWanted() &&
          client.fileStatus(directory).then((files) => {
            if (!isWanted() || !records.isCurrent(directory, instance)) return;
            box.update(() => {
              instance.fileStatus = files;
            }, conversationUnchanged(directory));
          }),
      ]);
      return reads.every((read) => read.status === "fulfilled");
    },
  };
}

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
    await loadSession(directory, sessionID);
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
      if (!isGone && !records.pendingDeletes.get(sessionKey(directory, sessionID))?.confirmedByEvent) {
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
      const key = sessionKey(directory, sessionID);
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
