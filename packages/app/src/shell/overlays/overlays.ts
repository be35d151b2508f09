import type { MessageKey } from "../../i18n/catalogue";
import type { MarketTab } from "../../knowledge/market/Marketplace";
import type { WorkspaceMenuState } from "../../navigation/side/WorkspaceContextMenu";
import type { ListedSession } from "../../session/titles/autoTitle";
import { createStore, type Store, withFields } from "../../util/store";

interface SessionRename {
  readonly directory: string;
  readonly session: ListedSession;
  readonly returnFocus: HTMLElement | null;
}

/** The window for side questions. Once opened, it stays with its conversation, hidden or not. */
interface SideQuestions {
  readonly sessionID: string;
  readonly visible: boolean;
  readonly command: { readonly id: number; readonly question: string };
}

export type Finder = "palette" | "session-search" | "session-filter" | "shortcut-help";

/** What stands above the workspace. Each field is nothing while its view is closed. */
export interface OverlayState {
  readonly workspacePath?: { readonly returnFocus: HTMLElement | null } | undefined;
  readonly workspaceMenu?: WorkspaceMenuState | undefined;
  /** The project whose group is being chosen. */
  readonly galaxyProject?: string | undefined;
  /** The sign-in: for the whole window, or for a workspace that can't be used without it. */
  readonly login?: { readonly directory?: string | undefined } | undefined;
  /** Open, or open at the category that was asked for. */
  readonly settings?: boolean | "knowledge" | undefined;
  readonly market?: MarketTab | undefined;
  readonly memory?: { readonly returnFocus: HTMLElement | null } | undefined;
  readonly workspaceKnowledge?: boolean | undefined;
  /** One of the dialogs that find something. */
  readonly finder?: Finder | undefined;
  /** The notification centre. */
  readonly notifications?: boolean | undefined;
  readonly rename?: SessionRename | undefined;
  /** The conversation that writes to another one. */
  readonly peer?: { readonly sessionID: string; readonly returnFocus: HTMLElement | null } | undefined;
  /** The conversation whose timeline is on show. */
  readonly timeline?: string | undefined;
  /** The conversation that is to be summed up. */
  readonly compact?: string | undefined;
  readonly sideQuestions?: SideQuestions | undefined;
  /** The conversation that is being searched. */
  readonly find?: string | undefined;
  /** What went wrong, until the user has read it. */
  readonly navigationError?: MessageKey | undefined;
  readonly forkError?: string | undefined;
  /** The title of the conversation that couldn't be deleted. */
  readonly deleteError?: string | undefined;
  readonly knowledgeError?: string | undefined;
}

export interface Overlays extends Store<OverlayState> {
  patch(change: OverlayState): void;
  askForPath(): void;
}

export function createOverlays(): Overlays {
  const store = createStore<OverlayState>({});
  const patch = (change: OverlayState) => store.update(withFields<OverlayState>(change));
  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    patch,
    askForPath() {
      const { activeElement } = document;
      patch({ workspacePath: { returnFocus: activeElement instanceof HTMLElement ? activeElement : null } });
    },
  };
}

/** Whether a dialog takes the key presses. Menus don't count: the shell's keys still work. */
export function isOverlayOpen(state: OverlayState): boolean {
  const { workspacePath, login, settings, finder, notifications, rename, timeline, compact, find } = state;
  if (state.market || state.memory || state.workspaceKnowledge) return true;
  return Boolean(
    workspacePath || login || settings || finder || notifications || rename || timeline || compact || find,
  );
}
