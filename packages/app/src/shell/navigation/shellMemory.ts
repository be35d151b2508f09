import {
  createPendingSessionSelection,
  type PendingSessionSelection,
} from "../../session/titles/pendingSessionSelection";
import type { WorkspaceMode } from "../../state/activeSession";
import type { ShellView } from "../../util/route";

/**
 * What one shell leaves for the next: each change of the workspace replaces the shell. An owner is the navigation that
 * left it; only that one may take it back.
 */
export interface ShellMemory {
  readonly pendingSelection: PendingSessionSelection;
  /** Generations of the navigations that are under way. */
  readonly runningNavigations: Set<number>;
  setPendingView(view: ShellView, owner?: number): void;
  clearPendingView(only?: number | ShellView): void;
  /** The view with which a shell of that directory starts, if one is known. */
  firstView(directory: string): ShellView | undefined;
  rememberView(directory: string, view: ShellView): void;
  /** The workspace is being opened without a session: its last one isn't restored. */
  markSwitch(directory: string, mode: WorkspaceMode, owner?: number): void;
  isSwitchMarked(directory: string, mode: WorkspaceMode): boolean;
  clearSwitchMark(directory: string, mode: WorkspaceMode, owner?: number): void;
  /** The window's hash is read once, by the first shell. */
  takeRouteRead(): boolean;
  /** The view of the last hash that was written. */
  writtenView: ShellView | undefined;
}

export function createShellMemory(): ShellMemory {
  const views = new Map<string, ShellView>();
  let lastView: ShellView | undefined;
  let pendingView: { readonly view: ShellView; readonly owner?: number | undefined } | undefined;
  let mark:
    | { readonly directory: string; readonly mode: WorkspaceMode; readonly owner?: number | undefined }
    | undefined;
  let isRouteRead = false;
  const isSwitchMarked = (directory: string, mode: WorkspaceMode) =>
    mark?.directory === directory && mark.mode === mode;
  return {
    pendingSelection: createPendingSessionSelection(),
    runningNavigations: new Set(),
    setPendingView(view, owner) {
      pendingView = { view, owner };
    },
    clearPendingView(only) {
      if (only === undefined || only === pendingView?.owner || only === pendingView?.view) pendingView = undefined;
    },
    firstView: (directory) => pendingView?.view ?? views.get(directory) ?? lastView,
    rememberView(directory, view) {
      lastView = view;
      views.set(directory, view);
    },
    markSwitch(directory, mode, owner) {
      mark = { directory, mode, owner };
    },
    isSwitchMarked,
    clearSwitchMark(directory, mode, owner) {
      const isOwned = owner === undefined || mark?.owner === undefined || mark.owner === owner;
      if (isSwitchMarked(directory, mode) && isOwned) mark = undefined;
    },
    takeRouteRead() {
      const isFirst = !isRouteRead;
      isRouteRead = true;
      return isFirst;
    },
    writtenView: undefined,
  };
}
