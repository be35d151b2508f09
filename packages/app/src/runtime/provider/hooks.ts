import { createContext, useCallback, useContext, useMemo, useSyncExternalStore } from "react";
import type { BackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import { type BackgroundTaskRecord, backgroundTaskFingerprint } from "../../thread/models/tasks/taskRecord";
import { useStoreValue } from "../../ui/hooks";
import { useKeyed } from "../../ui/useKeyed";
import type { EngineRuntime } from "../core/engineRuntime";
import { requireRevisionTracker, type SessionRevisionTracker } from "../revision/revisionTracker";
import type { EngineState } from "../store/engineStore";
import type { EngineStreamState } from "../wire/eventStream";
import {
  IDLE_SWITCH_SNAPSHOT,
  type WorkspaceSwitchController,
  type WorkspaceSwitchSnapshot,
} from "../workspace/switchController";
import { getRuntimeChangeSignal } from "./changeSignal";

export interface RuntimeBoot {
  /** Grows with each committed change of the workspace: key the views of the workspace by it. */
  readonly bootId: number;
  /** The workspace that the window shows. It changes together with `bootId`. */
  readonly directory: string;
  /** True when the window shows the directory now. Without a directory, the user is asked for one. */
  readonly changeDirectory: (directory?: string) => Promise<boolean>;
}

export const RuntimeBootContext = createContext<RuntimeBoot>({
  bootId: 0,
  directory: "/",
  changeDirectory: async () => false,
});
export const BackgroundTaskRegistryContext = createContext<BackgroundTaskRegistry | null>(null);
export const RuntimeContext = createContext<EngineRuntime | null>(null);
export const WorkspaceSwitchContext = createContext<WorkspaceSwitchController | null>(null);

/** Empty results that stay the same from one render to the next. */
export const EMPTY_LIST: readonly never[] = Object.freeze([]);
export const EMPTY_RECORD: Readonly<Record<string, never>> = Object.freeze({});

const nothing = () => {};
const subscribeNever = () => nothing;

export function useRuntime(): EngineRuntime {
  const runtime = useContext(RuntimeContext);
  if (!runtime) throw new Error("useRuntime outside RuntimeProvider");
  return runtime;
}

export function useOptionalRuntime(): EngineRuntime | null {
  return useContext(RuntimeContext);
}

export function useRuntimeBoot(): RuntimeBoot {
  return useContext(RuntimeBootContext);
}

export function useWorkspaceSwitch(): {
  readonly controller: WorkspaceSwitchController | null;
  readonly snapshot: WorkspaceSwitchSnapshot;
} {
  const controller = useContext(WorkspaceSwitchContext);
  const snapshot = useSyncExternalStore(
    controller?.subscribe ?? subscribeNever,
    controller?.getSnapshot ?? idleSwitchSnapshot,
  );
  return { controller, snapshot };
}

const idleSwitchSnapshot = () => IDLE_SWITCH_SNAPSHOT;

/** True while host and page change, when nothing in the page can have the focus. */
export function useIsSwitching(controller: WorkspaceSwitchController): boolean {
  return useSyncExternalStore(controller.subscribe, () => controller.getSnapshot().committing);
}

/** Renders again on every update of the store. Most views want `useRuntimeSelector`. @public */
export function useRuntimeStore<T>(selector: (state: EngineState) => T): T {
  const { store } = useRuntime();
  useSyncExternalStore(store.subscribe, () => store.version);
  return selector(store.get());
}

export function useOptionalRuntimeStore<T>(selector: (state: EngineState) => T, fallback: T): T {
  const store = useOptionalRuntime()?.store;
  useSyncExternalStore(store?.subscribe ?? subscribeNever, () => store?.version ?? 0);
  return store ? selector(store.get()) : fallback;
}

/** Renders at most once for each display frame, whatever has changed. The value is read anew at each render. */
export function useBatchedRuntimeState<T>(selector: (state: EngineState) => T): T {
  const runtime = useRuntime();
  const signal = getRuntimeChangeSignal(runtime);
  useStoreValue(signal);
  return selector(runtime.store.get());
}

/**
 * Reads at most once for each display frame, and renders only when the value is another one. Return a text or a number:
 * lists and records of the store are changed in place. `values` are those that the selector uses, as for an effect.
 * Without them, a selector that is made anew in each render also reads in each render.
 */
export function useRuntimeSelector<T>(selector: (state: EngineState) => T, values: readonly unknown[] = [selector]): T {
  const runtime = useRuntime();
  const signal = getRuntimeChangeSignal(runtime);
  const read = useKeyed([runtime, signal, ...values], () => {
    let cached: { readonly at: number; readonly value: T } | undefined;
    return () => {
      const at = signal.getSnapshot();
      if (cached?.at !== at) cached = { at, value: selector(runtime.store.get()) };
      return cached.value;
    };
  });
  return useSyncExternalStore(signal.subscribe, read);
}

/** A copy of the selected value that stays the same object until its content changes. */
export function useStableRuntimeSelector<T>(
  selector: (state: EngineState) => T,
  values: readonly unknown[] = [selector],
): T {
  const text = useRuntimeSelector(
    (state): string | undefined => JSON.stringify(selector(state)),
    // biome-ignore lint/correctness/useExhaustiveDependencies: checked where this is called
    values,
  );
  return useMemo(() => (text === undefined ? undefined : JSON.parse(text)), [text]);
}

/** Changes when the files, links or other outputs of the session may have changed. */
export function useSessionOutputsRevision(directory: string, sessionID?: string): string {
  return useRevision(directory, sessionID, readOutputsRevision);
}

/** Changes with everything that the conversation shows, streamed text included. */
export function useThreadContentRevision(directory: string, sessionID?: string): string {
  return useRevision(directory, sessionID, readThreadRevision);
}

/** The same without streamed words: each row reads those of its own messages. */
export function useThreadShapeRevision(directory: string, sessionID: string): string {
  return useRevision(directory, sessionID, readThreadShapeRevision);
}

/** Changes with the content of these messages. */
export function useMessageRevisions(
  directory: string,
  sessionID: string,
  messageIDs: readonly string[],
): readonly string[] {
  const { store } = useRuntime();
  const tracker = requireRevisionTracker(useRuntime());
  const revisions = useRuntimeSelector(() => {
    const epoch = tracker.contentCacheEpoch(store.version);
    return messageIDs.map((id) => `${epoch}:${tracker.messageContentRevision(directory, sessionID, id)}`).join("\n");
  });
  return revisions.split("\n");
}

/** Changes when messages come or go, or a tool call ends; not with streamed text. */
export function useSessionStructureRevision(directory: string, sessionID?: string): string {
  return useRevision(directory, sessionID, readStructureRevision);
}

type ReadRevision = (
  tracker: SessionRevisionTracker,
  directory: string,
  sessionID: string,
  storeVersion: number,
) => string;

const readOutputsRevision: ReadRevision = (tracker, directory, sessionID) => tracker.snapshot(directory, sessionID);
const readStructureRevision: ReadRevision = (tracker, directory, sessionID) =>
  tracker.structureSnapshot(directory, sessionID);
const readThreadRevision: ReadRevision = (tracker, directory, sessionID, storeVersion) =>
  `${tracker.threadSnapshot(directory, sessionID)}:${tracker.contentCacheEpoch(storeVersion)}`;
const readThreadShapeRevision: ReadRevision = (tracker, directory, sessionID, storeVersion) =>
  `${tracker.threadShapeSnapshot(directory, sessionID)}:${tracker.contentCacheEpoch(storeVersion)}`;

function useRevision(directory: string, sessionID: string | undefined, read: ReadRevision): string {
  const { store } = useRuntime();
  const tracker = requireRevisionTracker(useRuntime());
  return useRuntimeSelector(
    () => (sessionID ? read(tracker, directory, sessionID, store.version) : `${tracker.scope}:0`),
    [tracker, store, directory, sessionID, read],
  );
}

/**
 * What `read` makes of the store's records. These are changed in place, so that only `revision` can tell when to read
 * them again: give it one of the revisions above, or a text that stands for the records. The linter checks `values`.
 */
export function useRecords<T>(
  revision: string | undefined,
  read: (state: EngineState) => T,
  values: readonly unknown[],
): T {
  const { store } = useRuntime();
  return useKeyed([store, revision, ...values], () => read(store.get()));
}

export function useSseState(): EngineStreamState {
  const { sseState } = useRuntime();
  useSyncExternalStore(sseState.subscribe, () => sseState.version);
  return sseState.get().state;
}

/** @public */
export function useBackgroundTaskRegistry(): {
  readonly version: number;
  readonly getVersion: () => number;
  readonly lookup: (taskId: string, directory?: string) => BackgroundTaskRecord | undefined;
  readonly list: (directory?: string, parentSessionID?: string) => readonly BackgroundTaskRecord[];
} {
  const registry = useContext(BackgroundTaskRegistryContext);
  const getVersion = useCallback(() => registry?.version ?? 0, [registry]);
  const version = useSyncExternalStore(registry?.subscribe ?? subscribeNever, getVersion);
  return useMemo(
    () => ({
      version,
      getVersion,
      lookup: (taskId, directory) => registry?.get(taskId, directory),
      list: (directory, parentSessionID) => registry?.list(directory, parentSessionID) ?? EMPTY_LIST,
    }),
    [registry, version, getVersion],
  );
}

/** Renders only when this record has truly changed. */
export function useBackgroundTask(taskId: string | undefined, directory?: string): BackgroundTaskRecord | undefined {
  const registry = useContext(BackgroundTaskRegistryContext);
  const find = () => (taskId ? registry?.get(taskId, directory) : undefined);
  useSyncExternalStore(registry?.subscribe ?? subscribeNever, () => backgroundTaskFingerprint(find()));
  return find();
}

function useBackgroundTaskFingerprint(taskIds: readonly string[], directory?: string): string {
  const registry = useContext(BackgroundTaskRegistryContext);
  const read = () =>
    JSON.stringify([...new Set(taskIds)].sort().map((id) => backgroundTaskFingerprint(registry?.get(id, directory))));
  return useSyncExternalStore(registry?.subscribe ?? subscribeNever, read);
}

export function useBackgroundTaskLookup(
  directory: string | undefined,
  taskIds: readonly string[],
): { readonly fingerprint: string; readonly lookup: (taskId: string) => BackgroundTaskRecord | undefined } {
  const registry = useContext(BackgroundTaskRegistryContext);
  const fingerprint = useBackgroundTaskFingerprint(taskIds, directory);
  return { fingerprint, lookup: (taskId) => registry?.get(taskId, directory) };
}

export function useChildBackgroundTasks(
  parentSessionID: string | undefined,
  directory?: string,
): readonly BackgroundTaskRecord[] {
  const registry = useContext(BackgroundTaskRegistryContext);
  const subscribe = useCallback(
    (listener: () => void) =>
      registry && parentSessionID ? registry.subscribeForParent(directory, parentSessionID, listener) : nothing,
    [registry, directory, parentSessionID],
  );
  return useSyncExternalStore(subscribe, () =>
    registry && parentSessionID ? registry.getParentSnapshot(directory, parentSessionID) : EMPTY_LIST,
  );
}

export function useRegisterBackgroundTaskLaunch(): (launch: BackgroundTaskRecord) => void {
  const registry = useContext(BackgroundTaskRegistryContext);
  return useCallback((launch) => registry?.registerLaunch(launch), [registry]);
}

export function useConfirmBackgroundTaskPromotion(): BackgroundTaskRegistry["confirmPromotion"] {
  const registry = useContext(BackgroundTaskRegistryContext);
  return useCallback(
    (taskId, directory, parentSessionID) => registry?.confirmPromotion(taskId, directory, parentSessionID),
    [registry],
  );
}
