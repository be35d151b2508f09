import { createEmitter } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import { useSyncExternalStore } from "react";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { storedSessionKey } from "../../util/ids";
import { sendPageEvent } from "../../util/pageEvents";

/** Which local conversation goes on with which cloud task, and where each composer sends. */

export interface CloudContinuation {
  readonly taskID: string;
  readonly title: string;
  /** The conversation that goes on with the task. */
  readonly sessionID: string;
  /** The one that the task came from. */
  readonly sourceSessionID?: string | undefined;
}

const STORAGE_KEY = "ostrel.cloud.continuations.v1";

const continuations = new Map<string, CloudContinuation>();
const labels = new Map<string, { readonly label: string; readonly token: symbol }>();
const changes = createEmitter();
let isLoaded = false;

function isContinuation(value: unknown): value is CloudContinuation {
  return isPlainRecord(value) && ["taskID", "title", "sessionID"].every((field) => typeof value[field] === "string");
}

function loadCloudContinuations(): void {
  if (isLoaded) return;
  isLoaded = true;
  const stored = readStoredJson(STORAGE_KEY);
  for (const pair of Array.isArray(stored) ? stored : []) {
    const [key, record]: unknown[] = Array.isArray(pair) ? pair : [];
    if (typeof key === "string" && isContinuation(record)) continuations.set(key, record);
  }
}

export interface ContinuedTask {
  readonly id: string;
  readonly title: string;
  readonly sourceSessionID?: string | undefined;
  readonly sessionID?: string | undefined;
}

export function recordCloudContinuation(directory: string, task: ContinuedTask, sessionID: string): void {
  loadCloudContinuations();
  const { id, title } = task;
  const sourceSessionID = task.sourceSessionID ?? task.sessionID;
  continuations.set(storedSessionKey(directory, id), { taskID: id, title, sessionID, sourceSessionID });
  writeStoredJson(STORAGE_KEY, [...continuations]);
  changes.emit();
}

export function useContinuationSession(directory: string, taskID: string): string | undefined {
  loadCloudContinuations();
  return useSyncExternalStore(changes.on, () => continuations.get(storedSessionKey(directory, taskID))?.sessionID);
}

export function useContinuationForSession(directory: string, sessionID: string): CloudContinuation | undefined {
  loadCloudContinuations();
  return useSyncExternalStore(changes.on, () => {
    const entry = [...continuations].find(
      ([key, record]) => record.sessionID === sessionID && key === storedSessionKey(directory, record.taskID),
    );
    return entry?.[1];
  });
}

/**
 * Shows a label while a cloud task's continuation is prepared. Returns nothing when the task is already being
 * continued.
 */
export function claimContinuationLabel(directory: string, taskID: string, label: string): (() => void) | undefined {
  const key = storedSessionKey(directory, taskID);
  if (labels.has(key)) return undefined;
  const token = Symbol(key);
  labels.set(key, { label, token });
  changes.emit();
  return () => {
    if (labels.get(key)?.token !== token) return;
    labels.delete(key);
    changes.emit();
  };
}

export function useContinuationLabel(directory: string, taskID: string): string {
  return useSyncExternalStore(changes.on, () => labels.get(storedSessionKey(directory, taskID))?.label ?? "");
}

/** Opens a cloud task, or without one the list of all. */
export function requestOpenCloudTask(directory: string, taskID?: string): void {
  sendPageEvent("ostrel:open-cloud-task", { directory, taskID });
}

export type ComposerRunTarget = "local" | "cloud";

const runTargets = new Map<string, ComposerRunTarget>();
const runTargetChanges = createEmitter();

export function setComposerRunTarget(directory: string, sessionID: string, target: ComposerRunTarget): void {
  runTargets.set(storedSessionKey(directory, sessionID), target);
  runTargetChanges.emit();
}

export function readComposerRunTarget(directory: string, sessionID: string): ComposerRunTarget {
  return runTargets.get(storedSessionKey(directory, sessionID)) ?? "local";
}

export function useComposerRunTarget(directory: string, sessionID: string): ComposerRunTarget {
  return useSyncExternalStore(runTargetChanges.on, () => readComposerRunTarget(directory, sessionID));
}
