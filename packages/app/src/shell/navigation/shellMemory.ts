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
  /** What the next shell of that workspace is to show. */
  setPendingView(directory: string, view: ShellView, owner?: number): void;
  clearPendingView(owner?: number): void;
  /** The workspace couldn't be opened: the view is kept for another try. */
  holdPendingView(): void;
  /** The user is on the way to another place. */
  isLeaving(): boolean;
  /** The view with which a shell of that directory starts, if one is known. */
  firstView(directory: string): ShellView | undefined;
  rememberView(directory: string, view: ShellView): void;
  /** Rises with each change of the session that the workspace shows, and with each start of a new one. */
  placeNumber(directory: string): number;
  beginPlace(directory: string): number;
  /** The workspace is opened without a session: its last one isn't restored, also not while the user is leaving it. */
  markSwitch(directory: string, mode: WorkspaceMode, owner?: number): void;
  isSwitchMarked(directory: string, mode: WorkspaceMode): boolean;
  clearSwitchMark(directory: string, mode: WorkspaceMode, owner?: number): void;
  /** The window's hash is read once, by the first shell. */
  takeRouteRead(): boolean;
  /** The view of the last hash that was written. */
  writtenView: ShellView | undefined;
  /** The route to which a step in the history leads, until that place is on show. */
  followedRoute: string | undefined;
  /** Of the shell on show: puts its route in the place of the window's. */
  settleRoute: (() => void) | undefined;
}

interface PendingView {
  readonly directory: string;
  readonly view: ShellView;
  readonly owner: number | undefined;
  readonly isHeld: boolean;
}

export function createShellMemory(): ShellMemory {
  const runningNavigations = new Set<number>();
  const views = new Map<string, ShellView>();
  const places = new Map<string, number>();
  let lastView: ShellView | undefined;
  let pendingView: PendingView | undefined;
  const marks = new Map<string, { readonly mode: WorkspaceMode; readonly owner: number | undefined }>();
  let isRouteRead = false;
  const placeNumber = (directory: string) => places.get(directory) ?? 0;
  const isSwitchMarked = (directory: string, mode: WorkspaceMode) => marks.get(directory)?.mode === mode;
  return {
    pendingSelection: createPendingSessionSelection(),
    runningNavigations,
    isLeaving: () => pendingView?.isHeld === false || runningNavigations.size > 0,
    setPendingView(directory, view, owner) {
      pendingView = { directory, view, owner, isHeld: false };
    },
    clearPendingView(owner) {
      if (owner === undefined || owner === pendingView?.owner) pendingView = undefined;
    },
    holdPendingView() {
      if (pendingView) pendingView = { ...pendingView, isHeld: true };
    },
    firstView: (directory) =>
      (pendingView?.directory === directory ? pendingView.view : undefined) ?? views.get(directory) ?? lastView,
    rememberView(directory, view) {
      lastView = view;
      views.set(directory, view);
    },
    placeNumber,
    beginPlace(directory) {
      const next = placeNumber(directory) + 1;
      places.set(directory, next);
      return next;
    },
    markSwitch(directory, mode, owner) {
      marks.set(directory, { mode, owner });
    },
    isSwitchMarked,
    clearSwitchMark(directory, mode, owner) {
      const marked = marks.get(directory)?.owner;
      const isOwned = owner === undefined || marked === undefined || marked === owner;
      if (isSwitchMarked(directory, mode) && isOwned) marks.delete(directory);
    },
    takeRouteRead() {
      const isFirst = !isRouteRead;
      isRouteRead = true;
      return isFirst;
    },
    writtenView: undefined,
    followedRoute: undefined,
    settleRoute: undefined,
  };
}
