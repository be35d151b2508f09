import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { SessionInfo } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { RuntimeBoot } from "../../runtime/provider/hooks";
import { unclaimedBootstrapFlag } from "../../runtime/workspace/currentWorkspace";
import { readWorkspaceMode, type WorkspaceMode } from "../../state/activeSession";
import { recordProjectActivation } from "../../state/projectUsage";
import { homeProjectViewOf, loadSettings } from "../../state/settings";
import { readWorkspaceList } from "../../state/workspaces";
import { routeViewOf, type ShellView } from "../../util/route";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";
import { createStore, type WritableStore, withFields } from "../../util/store";
import type { ShellPage } from "./shellPage";

/** What a shell shows. A change of the workspace ends it together with its shell. */
interface ShellState {
  readonly view: ShellView;
  /** The page of the home view. */
  readonly homeNav: string;
  readonly mode: WorkspaceMode;
  readonly workspaceAvailable: boolean;
  readonly selectedSessionID: string | null;
  /** Rises with each change of the selected session, and with each start of a new one. */
  readonly ownerEpoch: number;
  /** A session is being created for a first prompt. */
  readonly creatingSession: boolean;
  readonly openProjects: readonly string[];
  /** Rises when the stored list of workspaces or its pins change. */
  readonly workspaceHistoryRevision: number;
  /** A workspace is being picked or removed. */
  readonly workspaceBusy: boolean;
  /** A cloud task, or without one the list of them, stands in the conversation's place. */
  readonly cloudPage?: { readonly taskID: string | undefined } | undefined;
}

export interface ShellContextParts {
  readonly page: ShellPage;
  /** The workspace that the shell is made for. */
  readonly directory: string;
  readonly runtime: EngineRuntime;
  /** Tells that the runtime's store has changed, at most once for each display frame. */
  readonly changes: { subscribe(listener: () => void): () => void };
  readonly changeDirectory: RuntimeBoot["changeDirectory"];
  /** Ends a change of the workspace that is under way. */
  readonly cancelSwitch: () => void;
  readonly bridge: OstrelBridge | undefined;
  readonly storage?: KeyValueStorage | undefined;
  readonly timers?: Timers;
  readonly hash?: string;
}

/** What the parts of one shell share. */
export interface ShellContext extends Omit<ShellContextParts, "hash"> {
  /** The shell's workspace. Nothing while it is only the folder in which the engine has started. */
  listDirectory(): string | undefined;
  readonly storage: KeyValueStorage;
  readonly timers: Timers;
  readonly state: WritableStore<ShellState>;
  patch(change: Partial<ShellState>): void;
  /** Calls back once for all changes of the state that belong to one action. */
  onceSettled(listener: () => void): () => void;
  /** A session that was just created or asked for. The list may not have it yet. */
  expectedSessionID: string | undefined;
  /** The selected session stays on show while the list lacks it. */
  lastSeenSession: SessionInfo | undefined;
  readWorkspaces(): string[];
}

const NO_STORAGE: KeyValueStorage = { getItem: () => null, setItem: () => {}, removeItem: () => {} };

export function createShellContext({ hash = "", ...parts }: ShellContextParts): ShellContext {
  const { directory } = parts;
  const storage = parts.storage ?? localPageStorage() ?? NO_STORAGE;
  const listDirectory = () => (unclaimedBootstrapFlag ? undefined : directory);
  const mode = readWorkspaceMode(storage);
  const readWorkspaces = () => readWorkspaceList(storage, listDirectory(), state.getSnapshot().mode);
  const workspaceAvailable = readWorkspaceList(storage, listDirectory(), mode).length > 0;
  const firstView = parts.page.memory.firstView(directory) ?? routeViewOf(hash) ?? "home";
  const state = createStore<ShellState>({
    view: workspaceAvailable ? settledView(firstView) : "home",
    homeNav: homeProjectViewOf(loadSettings(storage)),
    mode,
    workspaceAvailable,
    selectedSessionID: null,
    ownerEpoch: 0,
    creatingSession: false,
    openProjects: [],
    workspaceHistoryRevision: 0,
    workspaceBusy: false,
  });
  return {
    ...parts,
    directory,
    listDirectory,
    storage,
    timers: parts.timers ?? systemTimers,
    state,
    patch: (change) => state.update(withFields(change)),
    onceSettled(listener) {
      let isWaiting = false;
      let isStopped = false;
      const stop = state.subscribe(() => {
        if (isWaiting) return;
        isWaiting = true;
        queueMicrotask(() => {
          isWaiting = false;
          if (!isStopped) listener();
        });
      });
      return () => {
        isStopped = true;
        stop();
      };
    },
    expectedSessionID: undefined,
    lastSeenSession: undefined,
    readWorkspaces,
  };
}

/** The brief of a project is shown in its work view. */
export const settledView = (view: ShellView): ShellView => (view === "brief" ? "work" : view);

export function findListedSession(context: ShellContext, sessionID: string | null): SessionInfo | undefined {
  const instance = context.runtime.store.get().instances[context.directory];
  return instance?.sessions.find((session) => session.id === sessionID);
}

/** The selected session, if there is anything to show of it. */
export function findShownSession(context: ShellContext): SessionInfo | undefined {
  const { selectedSessionID: selected } = context.state.getSnapshot();
  const { lastSeenSession } = context;
  return findListedSession(context, selected) ?? (lastSeenSession?.id === selected ? lastSeenSession : undefined);
}

/** The conversation that can be read now: not while another view stands in its place. */
export function shownConversation(context: ShellContext): string | undefined {
  const { view, workspaceAvailable, cloudPage } = context.state.getSnapshot();
  return view === "work" && workspaceAvailable && !cloudPage ? findShownSession(context)?.id : undefined;
}

/** It isn't known yet which session is to be shown, or what it is. */
export function isSessionAwaited(context: ShellContext): boolean {
  const { directory, page, runtime, state } = context;
  const { selectedSessionID, mode } = state.getSnapshot();
  if (selectedSessionID !== null) return findShownSession(context) === undefined;
  const isListed = runtime.store.get().instances[directory]?.hydration === "ready";
  return !isListed && !page.memory.isSwitchMarked(directory, mode);
}

/** Projects are sorted by how much they are used. */
export function recordWorkspaceActivation(context: ShellContext, directory: string): void {
  recordProjectActivation(context.storage, directory);
}
