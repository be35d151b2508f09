import { useEffect } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { isStreamingDeltaEvent } from "../../runtime/store/eventEffects";
import { loadSettings } from "../../state/settings";
import { useStoreValue } from "../../ui/hooks";
import { createFrameCoalescer } from "../../util/frames";
import { storedSessionKey } from "../../util/ids";
import { onPageEvent } from "../../util/pageEvents";
import { onStorageChange } from "../../util/storage";
import { createStore, perOwner, type Store } from "../../util/store";
import { isOutcomeRead } from "../lifecycle/attention";
import { getAttentionStore } from "../lifecycle/attentionStore";
import { subscribeSessionWork } from "../lifecycle/work";
import {
  collectNotificationSources,
  createNotificationRecord,
  mergeNotifications,
  NOTIFICATIONS_KEY,
  type NotificationRecord,
  notificationListsEqual,
  readStoredNotifications,
  reconcileNotifications,
  writeStoredNotifications,
} from "../notices/notificationRecords";
import { isNotificationKindEnabled, loadNotificationPreferences } from "../notices/preferences";
import { getQuestionOwnershipResolver } from "../questions/ownedQuestions";
import { getTaskNoticeGenerator } from "./taskNotices";

interface NotificationCenterSnapshot {
  /** Newest first. */
  readonly notifications: readonly NotificationRecord[];
  readonly unreadCount: number;
  readonly enabled: boolean;
}

export interface NotificationCentre extends Store<NotificationCenterSnapshot> {
  /** Follows the runtime; returns the function that ends it. */
  start(): () => void;
  markRead(id: string): void;
  markAllRead(): void;
  /** The session is gone: its entries lead nowhere. */
  forget(directory: string, sessionID: string): void;
}

export function createNotificationCentre(runtime: EngineRuntime, now: () => number = Date.now): NotificationCentre {
  const stored = readStoredNotifications();
  const readIDs = new Set(stored.readIDs);
  const deleted = new Set<string>();
  let notifications: readonly NotificationRecord[] = stored.notifications.filter(({ outcomeID }) => outcomeID);
  let enabled = loadSettings().notifications;
  let preferences = loadNotificationPreferences();
  const store = createStore(snapshot());

  function snapshot(): NotificationCenterSnapshot {
    const unreadCount = enabled ? notifications.filter(({ read }) => !read).length : 0;
    return { notifications, unreadCount, enabled };
  }

  function publish(): void {
    const next = snapshot();
    const current = store.getSnapshot();
    const isSame = next.notifications === current.notifications && next.unreadCount === current.unreadCount;
    if (!isSame || next.enabled !== current.enabled) store.set(next);
  }

  const isWanted = ({ kind, directory, sessionID }: Pick<NotificationRecord, "kind" | "directory" | "sessionID">) =>
    isNotificationKindEnabled(kind, preferences) && !deleted.has(storedSessionKey(directory, sessionID));

  function write(): void {
    if (enabled) writeStoredNotifications({ notifications, readIDs: [...readIDs] }, isWanted);
  }

  function set(next: readonly NotificationRecord[]): void {
    const wanted = next.filter(isWanted);
    if (notificationListsEqual(notifications, wanted)) return;
    notifications = wanted;
    write();
    publish();
  }

  /** A request keeps its entry, and whether that was read, until its summary changes. */
  function updatePending(): void {
    const resolver = getQuestionOwnershipResolver(runtime);
    const sources = collectNotificationSources(runtime.store.get(), resolver?.owner, resolver?.resolved).filter(
      isWanted,
    );
    const known = new Map(notifications.map((record) => [record.id, record]));
    const incoming = sources
      .filter(({ id, summary }) => known.get(id)?.summary !== summary)
      .map((source) => ({
        ...createNotificationRecord(source, now()),
        read: readIDs.has(source.id),
      }));
    const active = new Set(sources.map(({ id }) => id));
    set(reconcileNotifications(notifications, enabled ? incoming : [], active));
  }

  function addOutcomes(isEvent: boolean): void {
    const event = isEvent ? currentRuntimeEvent(runtime) : undefined;
    const outcomes = getTaskNoticeGenerator(runtime)(runtime, event);
    if (!enabled || outcomes.length === 0) return;
    set(
      mergeNotifications(
        notifications,
        outcomes.map((record) => ({ ...record, read: readIDs.has(record.id) })),
      ),
    );
    takeReadOutcomes();
  }

  function addReadIDs(ids: readonly string[]): void {
    for (const id of ids) readIDs.add(id);
    set(notifications.map((record) => (record.read || !readIDs.has(record.id) ? record : { ...record, read: true })));
  }

  /** An entry about a turn's end counts as read once the user has seen that end in the conversation. */
  function takeReadOutcomes(): void {
    const seen = notifications.filter(
      ({ read, outcomeID, directory, sessionID }) =>
        !read && outcomeID !== undefined && isOutcomeRead(runtime, directory, sessionID),
    );
    addReadIDs(seen.map(({ id }) => id));
  }

  function updateSettings(): void {
    const wasEnabled = enabled;
    enabled = loadSettings().notifications;
    preferences = loadNotificationPreferences();
    updatePending();
    if (enabled && !wasEnabled) write();
    publish();
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    start() {
      const frames = createFrameCoalescer(() => {
        updatePending();
        addOutcomes(false);
      });
      const stops = [
        runtime.store.subscribe(() => {
          const event = currentRuntimeEvent(runtime);
          if (isStreamingDeltaEvent(event)) return;
          // Without an event, a whole workspace may be new: once for each frame is enough.
          if (!event) frames.request();
          else {
            updatePending();
            addOutcomes(true);
          }
        }),
        getQuestionOwnershipResolver(runtime)?.subscribe(updatePending),
        subscribeSessionWork(runtime, frames.request),
        getAttentionStore(runtime)?.subscribe(takeReadOutcomes),
        onPageEvent("ostrel:settings-changed", updateSettings),
        onStorageChange((key) => {
          // What was read in another window is read here too.
          if (key === null || key === NOTIFICATIONS_KEY) addReadIDs(readStoredNotifications().readIDs);
          updateSettings();
        }),
      ];
      updateSettings();
      addOutcomes(false);
      return () => {
        for (const stop of stops) stop?.();
        frames.dispose();
      };
    },
    markRead(id) {
      addReadIDs([id]);
      write();
    },
    markAllRead() {
      addReadIDs(notifications.map(({ id }) => id));
      write();
    },
    forget(directory, sessionID) {
      deleted.add(storedSessionKey(directory, sessionID));
      set(notifications);
    },
  };
}

export const getNotificationCentre: (runtime: EngineRuntime) => NotificationCentre = perOwner((runtime) =>
  createNotificationCentre(runtime),
);

export interface NotificationCenterView extends NotificationCenterSnapshot {
  readonly markRead: (id: string) => void;
  readonly markAllRead: () => void;
}

/** Mounted once for each window. */
export function useNotificationCenter(): NotificationCenterView {
  const centre = getNotificationCentre(useRuntime());
  useEffect(() => centre.start(), [centre]);
  const snapshot = useStoreValue(centre);
  return { ...snapshot, markRead: centre.markRead, markAllRead: centre.markAllRead };
}
