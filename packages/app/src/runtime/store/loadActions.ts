import { abortableWait, type Timers } from "@ostrel/protocol/async";
import type { SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { emptyRecord } from "@ostrel/protocol/records";
import { toErrorMessage } from "../../util/engineErrors";
import { mayHaveHappened } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import type { EngineInstance, EngineStore } from "./engineStore";
import { createPermissionRefresh } from "./permissionRefresh";
import {
  conversationUnchanged,
  createReadOrder,
  idOf,
  mergeListed,
  normalizeAutoMode,
  type StoreRecords,
  sessionsUnchanged,
} from "./records";
import { compareIds } from "./sortedArray";

/** Waits before what couldn't be read is tried again. */
export const READ_RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 16_000] as const;

export type LoadActions = Pick<
  EngineStore,
  | "hydrate"
  | "hydrateInstance"
  | "refreshSessions"
  | "refreshQuestions"
  | "refreshProviders"
  | "invalidateProviders"
  | "refreshCommands"
  | "refreshLists"
  | "applyStatuses"
>;

interface SessionLoads {
  readonly loadSession: (directory: string, sessionID: string) => Promise<void>;
  /** Called when sessions or their statuses were read. */
  readonly holdWork: (directory: string) => void;
  readonly timers: Timers;
}

/** Reads from the engine. What events change during a read wins over its answer. */
export function createLoadActions(
  client: EngineClient,
  records: StoreRecords,
  { loadSession, holdWork, timers }: SessionLoads,
): LoadActions {
  const { box, questions } = records;
  const hydrations = new Map<string, Promise<void>>();
  const sessionReads = new Map<string, Promise<void>>();
  /** Projects whose commands are being read again. */
  const commandReads = new Set<string>();
  const beginStatusRead = createReadOrder();
  const beginQuestionRead = createReadOrder();
  const beginProviderRead = createReadOrder();
  const refreshPermissions = createPermissionRefresh(client, records);

  async function readSessions(directory: string): Promise<void> {
    const instance = records.instance(directory);
    const before = [...(instance?.sessions ?? [])];
    const overlay = new Map<string, SessionInfo | undefined>();
    records.listOverlays.set(directory, overlay);
    try {
      const listed = await client.listSessions(directory);
      if (!records.isCurrent(directory, instance)) return;
      const merged = mergeListed(listed, before, instance.sessions);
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
      holdWork(directory);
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
    const isLatest = beginQuestionRead(directory);
    const instance = records.instance(directory);
    const since = questions.version;
    const listed = await client.listQuestions(directory);
    if (!records.isCurrent(directory, instance) || !isLatest()) return;
    for (const question of listed) questions.observe(directory, question, since);
    questions.cancelUnlisted(directory, listed, since);
    questions.publish(directory);
  }

  async function refreshProviders(
    directory: string,
    { load = () => client.getProviders(directory) }: Parameters<EngineStore["refreshProviders"]>[1] = {},
  ): Promise<boolean> {
    const instance = records.instance(directory);
    if (!instance) return false;
    const isLatest = beginProviderRead(directory);
    const isCurrent = () => records.isCurrent(directory, instance) && isLatest();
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

  /** Reads one list or record of the workspace. One that was replaced meanwhile is newer. */
  async function load<K extends keyof EngineInstance>(
    directory: string,
    instance: EngineInstance,
    field: K,
    read: () => Promise<EngineInstance[K]>,
  ): Promise<void> {
    const before = instance[field];
    const value = await read();
    if (!records.isCurrent(directory, instance) || instance[field] !== before) return;
    box.update(() => {
      instance[field] = value;
    }, conversationUnchanged(directory));
  }

  /** Only the latest read may write: it would take the change of an earlier one for that of an event, and keep it. */
  async function loadStatuses(directory: string, instance: EngineInstance): Promise<void> {
    const isLatest = beginStatusRead(directory);
    const statuses = await client.sessionStatuses(directory);
    if (records.isCurrent(directory, instance) && isLatest()) applyStatuses(directory, statuses);
  }

  function applyStatuses(directory: string, statuses: Readonly<Record<string, SessionStatus | undefined>>): void {
    const instance = records.instance(directory);
    if (!instance) return;
    box.update(() => {
      instance.statuses = emptyRecord<SessionStatus>();
      instance.statusesKnown = true;
      for (const [id, status] of Object.entries(statuses)) {
        if (status && !records.isDeleted(directory, id)) instance.statuses[id] = status;
      }
    }, sessionsUnchanged(directory));
    holdWork(directory);
  }

  async function loadShells(directory: string, instance: EngineInstance): Promise<void> {
    const before = new Map(instance.shells.map((shell) => [shell.id, shell.status]));
    const listed = await client.listShells(directory);
    if (!records.isCurrent(directory, instance)) return;
    const shells = new Map(listed.map((shell) => [shell.id, shell]));
    // A shell that an event has changed during the read keeps its state: no further event would correct the list.
    for (const shell of instance.shells) if (shell.status !== before.get(shell.id)) shells.set(shell.id, shell);
    box.update(() => {
      instance.shells = [...shells.values()];
    }, sessionsUnchanged(directory));
  }

  async function loadPtys(directory: string, instance: EngineInstance): Promise<void> {
    const before = [...instance.ptys];
    const listed = await client.listPty(directory);
    if (!records.isCurrent(directory, instance)) return;
    box.update(() => {
      instance.ptys = [...mergeListed(listed, before, instance.ptys).values()];
    }, conversationUnchanged(directory));
  }

  /**
   * Repeats a failed read. Nothing else would: the agent could wait for the answer to a question that the page doesn't
   * know.
   */
  async function readUntilDone(
    directory: string,
    instance: EngineInstance,
    read: () => Promise<unknown>,
  ): Promise<void> {
    for (const delayMs of [...READ_RETRY_DELAYS_MS, undefined]) {
      try {
        await read();
        return;
      } catch (error) {
        // An engine that refuses, or lacks a route, does so again.
        if (delayMs === undefined || !mayHaveHappened(error)) return;
      }
      await abortableWait(delayMs, records.disposal, timers).catch(() => {});
      if (!records.isCurrent(directory, instance)) return;
    }
  }

  /** Reads each list by itself: one that fails stays as it was. */
  function loadCatalogues(directory: string, instance: EngineInstance): void {
    const start = (read: () => Promise<unknown>) => readUntilDone(directory, instance, read);
    void start(() => loadStatuses(directory, instance));
    void start(() => refreshPermissions(directory, instance));
    void start(() => refreshQuestions(directory));
    // Tried once here; `keepWorkspaceReady` repeats it for the workspace on show.
    if (!instance.providers) refreshProviders(directory).catch(() => {});
    void start(() => load(directory, instance, "agents", () => client.listAgents(directory)));
    void start(() => load(directory, instance, "config", () => client.getConfig(directory)));
    void start(() => load(directory, instance, "commands", () => client.listCommands(directory)));
    void start(() => load(directory, instance, "skills", () => client.listSkills(directory)));
    void start(() => load(directory, instance, "vcs", () => client.getVcs(directory)));
    void start(() => loadShells(directory, instance));
    void start(() => loadPtys(directory, instance));
    // The paths of changed files are relative to the project's worktree, which must be known first.
    void start(() => load(directory, instance, "project", () => client.getProject(directory))).then(() =>
      start(() => load(directory, instance, "fileStatus", () => client.fileStatus(directory))),
    );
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
      // A failure is kept in `hydrationErrors`.
      if (sessionID) await loadSession(directory, sessionID).catch(() => {});
    },
    hydrateInstance,
    refreshSessions,
    refreshQuestions,
    refreshProviders,
    applyStatuses,
    invalidateProviders(directory) {
      // Drops the result of a read that runs.
      beginProviderRead(directory);
      const instance = records.instance(directory);
      if (!instance) return;
      box.update(() => {
        delete instance.providers;
      }, conversationUnchanged(directory));
    },
    refreshCommands(directory) {
      const instance = records.instance(directory);
      if (!instance || commandReads.has(directory)) return;
      commandReads.add(directory);
      void Promise.allSettled([
        load(directory, instance, "commands", () => client.listCommands(directory)),
        load(directory, instance, "skills", () => client.listSkills(directory)),
      ]).then(() => commandReads.delete(directory));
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
