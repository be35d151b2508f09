import { CHANNELS, type FileMenuCommand, type FileMenuState } from "@ostrel/protocol/bridge";
import { fileMenuState } from "@ostrel/protocol/bridge-input";
import type { Menu, MenuItem, Stop, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { MENU_TEXTS } from "../util/texts";

const FILE_MENU_ACTIONS = [
  "new-window",
  "new-session",
  "open-folder",
  "close-project",
  "logout",
  "close-window",
  "settings",
  "quit",
] as const;
type FileMenuAction = (typeof FILE_MENU_ACTIONS)[number];

/** What the page has to allow before its command can be chosen. */
const PAGE_COMMANDS: Readonly<Record<FileMenuCommand, keyof FileMenuState>> = {
  "new-session": "canNewSession",
  "open-folder": "canOpenFolder",
  "close-project": "canCloseProject",
  logout: "canLogout",
};

export interface FileMenuController {
  /** The items of the File submenu, for one window or for whichever has the focus. */
  template(window?: Window): MenuItem[];
  refresh(): void;
  /** Keeps a menu's items up to date until the returned function is called. */
  track(menu: Menu, window?: Window): Stop;
  readonly handlers: { updateFileMenuState(request: PageRequest, input: unknown): true };
}

/** The File menu acts on one window and shows what that window's page allows. */
export function createFileMenuController(parts: {
  readonly platform: string;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  /** The window with the focus; none while a guest page has it. */
  readonly focusedWindow: () => Window | null;
  readonly isApplicationWindow: (window: Window) => boolean;
  readonly openWindow: (beside: Window | null) => Promise<unknown>;
  readonly quit: () => void;
}): FileMenuController {
  const { platform, events, trust } = parts;
  const states = new Map<number, FileMenuState>();
  const tracked = new Set<{ readonly menu: Menu; readonly window: Window | undefined }>();

  const isTarget = (window: Window | null | undefined): window is Window => {
    try {
      return Boolean(window && parts.isApplicationWindow(window) && trust.isTrustedOstrelWindow(window));
    } catch {
      return false; // a window that can't be asked is no target
    }
  };
  const targetOf = (bound: Window | undefined): Window | null => {
    const window = bound ?? parts.focusedWindow();
    return isTarget(window) ? window : null;
  };

  function isEnabled(action: FileMenuAction, target: Window | null): boolean {
    if (action === "new-window" || action === "quit") return true;
    if (!target) return false;
    const state = states.get(target.page.id);
    if (action === "close-window") return true;
    if (action === "settings") return state !== undefined;
    return state?.[PAGE_COMMANDS[action]] ?? false;
  }

  function run(action: FileMenuAction, bound: Window | undefined): void {
    const target = targetOf(bound);
    // The page may allow less since the menu was drawn.
    if (!isEnabled(action, target)) return;
    if (action === "new-window") {
      parts.openWindow(target).catch((error: unknown) => console.error("menu new window failed:", error));
    } else if (action === "quit") parts.quit();
    else if (action === "close-window") target?.close();
    else if (action === "settings") trust.sendTo(target, CHANNELS.onOpenSettingsRequested);
    else trust.sendTo(target, CHANNELS.onFileMenuAction, action);
  }

  function refresh(): void {
    for (const { menu, window } of tracked) {
      const target = targetOf(window);
      for (const action of FILE_MENU_ACTIONS) {
        if (action === "quit" && platform === "darwin") continue; // it stands in the application's own menu
        menu.enable(`ostrel-file-${action}`, isEnabled(action, target));
      }
    }
  }

  function reset(pageId: number): void {
    states.delete(pageId);
    refresh();
  }

  events.on("windowOpened", ({ window }) => {
    const { page } = window;
    window.on("focus", refresh);
    window.on("blur", refresh);
    page.on("navigating", ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) reset(page.id);
    });
    page.on("gone", () => reset(page.id));
    page.on("destroyed", () => reset(page.id));
  });
  events.on("windowForgotten", ({ pageId }) => reset(pageId));

  return {
    refresh,
    template(window) {
      const isMac = platform === "darwin";
      const target = targetOf(window);
      const item = (action: FileMenuAction, label: string, more: Partial<MenuItem> = {}): MenuItem => ({
        id: `ostrel-file-${action}`,
        label,
        enabled: isEnabled(action, target),
        click: () => run(action, window),
        ...more,
      });
      // The page handles these keys itself: it knows where the focus is.
      const pageKeys = (keys: string): Partial<MenuItem> => (isMac ? {} : { keys, keysShownOnly: true });
      return [
        item("new-window", MENU_TEXTS.newWindow),
        item("new-session", MENU_TEXTS.newSession, pageKeys("Ctrl+N")),
        { separator: true },
        item("open-folder", MENU_TEXTS.openFolder, pageKeys("Ctrl+O")),
        { separator: true },
        item("close-project", MENU_TEXTS.closeProject),
        item("close-window", MENU_TEXTS.closeWindow, { keys: "CmdOrCtrl+W" }),
        { separator: true },
        item("settings", MENU_TEXTS.settings, isMac ? {} : { keys: "Ctrl+," }),
        item("logout", MENU_TEXTS.logout),
        ...(isMac ? [] : [{ separator: true } as const, item("quit", MENU_TEXTS.quit, { keys: "Ctrl+Q" })]),
      ];
    },
    track(menu, window) {
      const entry = { menu, window };
      tracked.add(entry);
      refresh();
      return () => tracked.delete(entry);
    },
    handlers: {
      updateFileMenuState({ window }, input) {
        if (!isTarget(window)) throw new Error("File menu requires a trusted Ostrel main window");
        states.set(window.page.id, fileMenuState(input));
        refresh();
        return true;
      },
    },
  };
}
