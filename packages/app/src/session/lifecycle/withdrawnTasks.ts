import type { MessageInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { useMemo, useSyncExternalStore } from "react";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import {
  type BackgroundTaskRecord,
  isTerminalTaskStatus,
  isWorkflowBackgroundTask,
} from "../../thread/models/tasks/taskRecord";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { type KeyValueStorage, localPageStorage, onStorageChange } from "../../util/storage";

/**
 * When the user withdraws a message, the tasks that its turn has launched go on. Their results are hidden by these
 * marks, in all windows and after a restart.
 */

const STORAGE_KEY = "ostrel.background-task-presentation.v1";
const MAX_MARKERS = 128;
const MAX_CHARS = 48_000;
const TEXT_MAX_CHARS = 2048;

export interface PresentationMarker {
  readonly directory: string;
  readonly parentSessionID: string;
  readonly taskID: string;
  readonly sessionID: string;
  readonly parentMessageID: string;
  readonly parentPartID: string;
  readonly parentCallID: string;
  readonly startedAt: number;
  readonly attempt?: number;
}

const TEXT_FIELDS = [
  "directory",
  "parentSessionID",
  "taskID",
  "sessionID",
  "parentMessageID",
  "parentPartID",
  "parentCallID",
] as const;

function isBackgroundTaskPresentationMarker(value: unknown): value is PresentationMarker {
  if (!isPlainRecord(value)) return false;
  const { startedAt, attempt } = value;
  return (
    TEXT_FIELDS.every((key) => {
      const text = value[key];
      return typeof text === "string" && text !== "" && text.length <= TEXT_MAX_CHARS;
    }) &&
    typeof startedAt === "number" &&
    Number.isFinite(startedAt) &&
    startedAt >= 0 &&
    (attempt === undefined || (Number.isInteger(attempt) && Number(attempt) > 0))
  );
}

/** Nothing unless it is a background task that has all the fields which name its start. */
function presentationMarkerOf(task: BackgroundTaskRecord): PresentationMarker | undefined {
  if (task.mode !== "background" || isWorkflowBackgroundTask(task)) return undefined;
  const marker = {
    directory: task.directory,
    parentSessionID: task.parentSessionId,
    taskID: task.taskId,
    sessionID: task.sessionId,
    parentMessageID: task.parentMessageID,
    parentPartID: task.parentPartID,
    parentCallID: task.parentCallID,
    startedAt: task.startedAt,
    ...(task.attempt !== undefined && { attempt: task.attempt }),
  };
  return isBackgroundTaskPresentationMarker(marker) ? marker : undefined;
}

function isSameMarker(a: PresentationMarker, b: PresentationMarker): boolean {
  return TEXT_FIELDS.every((key) => a[key] === b[key]) && a.startedAt === b.startedAt && a.attempt === b.attempt;
}

function isMarkerOfTask(marker: PresentationMarker, task: BackgroundTaskRecord): boolean {
  const own = presentationMarkerOf(task);
  return own !== undefined && isSameMarker(marker, own);
}

/** The task has ended, and the user has withdrawn the message that it worked for. */
export function isBackgroundTaskWithdrawn(task: BackgroundTaskRecord, markers: readonly PresentationMarker[]): boolean {
  return isTerminalTaskStatus(task.status) && markers.some((marker) => isMarkerOfTask(marker, task));
}

// The stored list

export interface BackgroundTaskPresentationStore {
  read(): readonly PresentationMarker[];
  /** False when it couldn't be stored. */
  mark(directory: string, parentSessionID: string, tasks: readonly BackgroundTaskRecord[]): boolean;
  clear(directory: string, parentSessionID: string): boolean;
}

const NO_MARKERS: readonly PresentationMarker[] = Object.freeze([]);

export function createBackgroundTaskPresentationStore(
  getStorage: () => KeyValueStorage | undefined,
): BackgroundTaskPresentationStore {
  let hasFailed = false;
  let known: { readonly text: string; readonly markers: readonly PresentationMarker[] } | undefined;

  function read(): readonly PresentationMarker[] {
    if (hasFailed) return NO_MARKERS;
    try {
      const text = getStorage()?.getItem(STORAGE_KEY) ?? "";
      if (known?.text === text) return known.markers;
      const list: unknown = text === "" || text.length > MAX_CHARS ? [] : JSON.parse(text);
      const isList = Array.isArray(list) && list.length <= MAX_MARKERS;
      const markers = isList ? list.filter(isBackgroundTaskPresentationMarker) : NO_MARKERS;
      known = { text, markers };
      return markers;
    } catch {
      return NO_MARKERS;
    }
  }

  function write(markers: readonly PresentationMarker[]): boolean {
    let kept = markers.slice(-MAX_MARKERS);
    while (JSON.stringify(kept).length > MAX_CHARS) kept = kept.slice(1);
    try {
      const storage = hasFailed ? undefined : getStorage();
      if (!storage) return false;
      storage.setItem(STORAGE_KEY, JSON.stringify(kept));
      return true;
    } catch {
      // Marks that can't be stored aren't used at all: no other window would know them, and after a restart they would
      // be gone.
      hasFailed = true;
      return false;
    } finally {
      sendPageEvent("ostrel:background-task-presentation-changed");
    }
  }

  const isOfParent = (marker: PresentationMarker, directory: string, parentSessionID: string) =>
    marker.directory === directory && marker.parentSessionID === parentSessionID;

  return {
    read,
    mark(directory, parentSessionID, tasks) {
      const markers = [...read()];
      for (const task of tasks) {
        const marker = presentationMarkerOf(task);
        if (!marker || !isOfParent(marker, directory, parentSessionID)) continue;
        if (!markers.some((each) => isSameMarker(each, marker))) markers.push(marker);
      }
      return write(markers);
    },
    clear: (directory, parentSessionID) =>
      write(read().filter((marker) => !isOfParent(marker, directory, parentSessionID))),
  };
}

/** The page's marks. */
export const {
  read: readBackgroundTaskPresentations,
  mark: markBackgroundTasksPresented,
  clear: clearBackgroundTaskPresentations,
} = createBackgroundTaskPresentationStore(localPageStorage);

export function subscribeBackgroundTaskPresentations(listener: () => void): () => void {
  const stopEvent = onPageEvent("ostrel:background-task-presentation-changed", listener);
  const stopStorage = onStorageChange((key) => {
    if (key === null || key === STORAGE_KEY) listener();
  });
  return () => {
    stopEvent();
    stopStorage();
  };
}

/** The marks of one conversation. */
export function usePresentedBackgroundTasks(
  directory: string,
  parentSessionID: string | undefined,
): readonly PresentationMarker[] {
  const markers = useSyncExternalStore(subscribeBackgroundTaskPresentations, readBackgroundTaskPresentations);
  return useMemo(
    () => markers.filter((each) => each.directory === directory && each.parentSessionID === parentSessionID),
    [markers, directory, parentSessionID],
  );
}

/** The tasks that the turn of this message has launched. */
export function backgroundTasksForTurn(input: {
  readonly messages: readonly MessageInfo[];
  readonly messageID: string;
  readonly sessionID: string;
  readonly directory: string;
  readonly tasks: readonly BackgroundTaskRecord[];
  readonly parts: PartsByMessage;
}): readonly BackgroundTaskRecord[] {
  const { messages, messageID, sessionID, directory, tasks, parts } = input;
  const promptAt = messages.findIndex(({ id }) => id === messageID);
  const prompt = messages[promptAt];
  if (prompt?.role !== "user" || prompt.sessionID !== sessionID) return [];
  const launches = messages
    .slice(promptAt + 1)
    .filter((message) => message.role === "assistant" && message.sessionID === sessionID)
    .flatMap(({ id }) => partsOf(parts, id))
    .flatMap((part) => backgroundTaskLaunchFromToolPart(part) ?? []);
  return tasks.filter((task) => {
    if (task.directory !== directory || task.parentSessionId !== sessionID || !presentationMarkerOf(task)) return false;
    return launches.some(
      (launch) =>
        launch.parentPartID === task.parentPartID &&
        launch.parentCallID === task.parentCallID &&
        launch.taskId === task.taskId &&
        launch.sessionId === task.sessionId &&
        (launch.startedAt ?? task.startedAt) === task.startedAt &&
        (launch.attempt ?? task.attempt) === task.attempt,
    );
  });
}
