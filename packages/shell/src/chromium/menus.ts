import type { Menu, MenuItem, Menus, Point, Role, Window } from "../port";
import { keyEvent } from "./keys";
import type { MenuEntry, Shortcut } from "./page/channel";
import { type DrivenPage, pageOfRequest } from "./pages";
import type { DrivenWindow } from "./windows";

export interface MenuParts {
  quit(): void;
  driven(window: Window): DrivenWindow;
  /** The page in a window that has the focus: its own, or a guest */
  focusedIn(window: DrivenWindow): DrivenPage;
  /** The element that shows a guest; null: it is no guest */
  elementOf(page: DrivenPage): number | null;
  /** Tells every page the shortcuts of the application menu */
  shareShortcuts(): void;
}
export interface DrivenMenus extends Menus {
  readonly shortcuts: readonly Shortcut[];
  openApplicationMenu(window: DrivenWindow): void;
  runShortcut(window: DrivenWindow, item: number): void;
  /** The page has told that its menu is closed; null: without a choice */
  closed(menu: number, item: number | null): void;
  /** Labels of the open menu */
  labels(): string[];
  /** Chooses in the open menu, else in the application menu */
  choose(labels: readonly string[], window: DrivenWindow | undefined): void;
}

interface Item {
  readonly id: number;
  readonly source: MenuItem;
  readonly label: string;
  readonly keys: string;
  enabled: boolean;
  readonly items: readonly Item[];
}
interface OpenMenu {
  id: number;
  items: readonly Item[];
  window: DrivenWindow;
  finish(item: Item | null): void;
}

const EDIT: readonly MenuItem[] = [
  { role: "undo" },
  { role: "redo" },
  { separator: true },
  { role: "cut" },
  { role: "copy" },
  { role: "paste" },
  { role: "selectAll" },
];
interface RoleEntry {
  label: string;
  keys?: string;
  items?: readonly MenuItem[];
}
/** Label and keys of each role. Null: the role exists only in the menu bar of macOS. */
const ROLES: Readonly<Record<Role, RoleEntry | null>> = {
  undo: { label: "Undo", keys: "CmdOrCtrl+Z" },
  redo: { label: "Redo", keys: "CmdOrCtrl+Shift+Z" },
  cut: { label: "Cut", keys: "CmdOrCtrl+X" },
  copy: { label: "Copy", keys: "CmdOrCtrl+C" },
  paste: { label: "Paste", keys: "CmdOrCtrl+V" },
  selectAll: { label: "Select All", keys: "CmdOrCtrl+A" },
  resetZoom: { label: "Actual Size", keys: "CmdOrCtrl+0" },
  zoomIn: { label: "Zoom In", keys: "CmdOrCtrl+Plus" },
  zoomOut: { label: "Zoom Out", keys: "CmdOrCtrl+-" },
  togglefullscreen: { label: "Toggle Full Screen", keys: "F11" },
  quit: { label: "Quit", keys: "CmdOrCtrl+Q" },
  editMenu: { label: "Edit", items: EDIT },
  toggleDevTools: null,
  services: null,
  hide: null,
  hideOthers: null,
  unhide: null,
  windowMenu: null,
};
/** Chromium zooms by its own keys only. */
const ZOOM_KEYS: Partial<Record<Role, string>> = { zoomIn: "=", resetZoom: "0", zoomOut: "-" };
const mac = process.platform === "darwin";

export function createMenus(parts: MenuParts): DrivenMenus {
  const built = new WeakMap<Menu, readonly Item[]>();
  let lastId = 0;
  let application: Menu | null = null;
  let shortcuts: readonly Shortcut[] = [];
  let open: OpenMenu | null = null;

  function itemsOf(sources: readonly MenuItem[]): Item[] {
    return sources.flatMap((source) => {
      const role = source.role === undefined ? undefined : ROLES[source.role];
      if (source.role !== undefined && role === undefined) throw new TypeError(`Unknown menu role "${source.role}"`);
      if (role === null) return [];
      lastId += 1;
      return {
        id: lastId,
        source,
        label: source.label ?? role?.label ?? "",
        keys: source.keys ?? role?.keys ?? "",
        enabled: source.enabled ?? true,
        items: itemsOf(source.items ?? role?.items ?? []),
      };
    });
  }

  function run(item: Item, window: DrivenWindow): void {
    if (!item.enabled) return;
    if (item.source.role) runRole(item.source.role, window);
    else item.source.click?.();
  }

  function runRole(role: Role, window: DrivenWindow): void {
    const keyCode = ZOOM_KEYS[role];
    if (role === "quit") parts.quit();
    else if (role === "togglefullscreen") window.toggleFullscreen();
    else if (keyCode) {
      for (const type of ["keyDown", "keyUp"] as const) {
        const event = keyEvent({ type, keyCode, modifiers: [mac ? "meta" : "control"] });
        // Without a native code the browser itself wouldn't hear of the key.
        const native = { ...event, nativeVirtualKeyCode: event.windowsVirtualKeyCode ?? 0 };
        window.page.whenOpen((session) => session.tell("Input.dispatchKeyEvent", native));
      }
    } else parts.focusedIn(window).edit(role);
  }

  function show(items: readonly Item[], window: DrivenWindow, at: Point | null, guest: number | null): Promise<void> {
    open?.finish(null);
    return new Promise((resolve) => {
      lastId += 1;
      const id = lastId;
      const { page } = window;
      const stops = (["navigated", "gone", "destroyed"] as const).map((event) =>
        page.on(event, () => mine.finish(null)),
      );
      const mine: OpenMenu = {
        id,
        items,
        window,
        finish(item) {
          if (open === mine) open = null;
          for (const stop of stops.splice(0)) stop();
          try {
            if (item) run(item, window);
          } finally {
            resolve();
          }
        },
      };
      open = mine;
      void page.deliver("open-menu", id, items.map(entryOf), at, guest).then((shown) => shown || mine.finish(null));
    });
  }

  const menus: DrivenMenus = {
    get shortcuts() {
      return shortcuts;
    },
    build(sources) {
      const items = itemsOf(sources);
      const menu: Menu = {
        enable(id, enabled) {
          const item = all(items).find(({ source }) => source.id === id);
          if (item) item.enabled = enabled;
        },
        popup(window, at) {
          const driven = parts.driven(window);
          const { zoom } = driven.page;
          const asked = at && pageOfRequest(at);
          const element = asked ? parts.elementOf(asked) : null;
          // A request has its place in the pixels of its own page; a guest's are larger by its zoom.
          const factor = asked ? (element === null ? 1 : asked.zoom) : 1 / zoom;
          return show(items, driven, at ? { x: at.x * factor, y: at.y * factor } : null, element);
        },
        close() {
          if (open?.items !== items) return;
          open.window.page.tell("close-menu", open.id);
          open.finish(null);
        },
      };
      built.set(menu, items);
      return menu;
    },
    setApplicationMenu(menu) {
      application = menu;
      shortcuts = all(built.get(menu) ?? []).flatMap((item) => {
        const shortcut = item.source.keysShownOnly || isEditing(item.source.role) ? null : parseKeys(item.keys);
        return shortcut ? { item: item.id, ...shortcut } : [];
      });
      parts.shareShortcuts();
    },
    openApplicationMenu(window) {
      const items = application && built.get(application);
      if (items) void show(items, window, { x: 0, y: 0 }, null);
    },
    runShortcut(window, id) {
      const item = application && all(built.get(application) ?? []).find((candidate) => candidate.id === id);
      if (item) run(item, window);
    },
    closed(id, chosen) {
      if (open?.id === id) open.finish(all(open.items).find((item) => item.id === chosen) ?? null);
    },
    labels: () => open?.items.filter(({ source }) => !source.separator).map(({ label }) => label) ?? [],
    choose(labels, window) {
      const shown = open;
      let items = shown?.items ?? (application && built.get(application)) ?? [];
      let item: Item | undefined;
      for (const label of labels) {
        item = items.find((candidate) => candidate.label === label);
        if (!item?.enabled)
          throw new Error(`The menu has no item "${label}" to choose: ${items.map((i) => i.label).join(", ")}`);
        items = item.items;
      }
      if (!item) return;
      if (shown) {
        // The menu is closed first: an open one would take the keys that an editing command sends to the page.
        const chosen = item;
        open = null;
        void shown.window.page.deliver("close-menu", shown.id).then(() => shown.finish(chosen));
      } else if (window) run(item, window);
    },
  };
  return menus;
}

const all = (items: readonly Item[]): Item[] => items.flatMap((item) => [item, ...all(item.items)]);

/** Zoom, full screen and editing have their keys from Chromium itself. */
const isEditing = (role?: Role) => role !== undefined && role !== "quit";

function entryOf({ id, source, label, keys, enabled, items }: Item): MenuEntry {
  return {
    id,
    label,
    keys: shownKeys(keys),
    icon: source.icon ?? "",
    enabled,
    separator: source.separator ?? false,
    entries: items.map(entryOf),
  };
}

const shownKeys = (keys: string) =>
  keys
    .replace(/CmdOrCtrl|CommandOrControl/, mac ? "⌘" : "Ctrl")
    .replace("Control", "Ctrl")
    .replace("Plus", "+");

function parseKeys(keys: string): Omit<Shortcut, "item"> | null {
  const names = keys.split(/\+(?!$)/);
  const key = names.pop()?.toLowerCase();
  if (!key) return null;
  const has = (...wanted: string[]) => names.some((name) => wanted.includes(name.toLowerCase()));
  const either = has("cmdorctrl", "commandorcontrol");
  return {
    key: key === "plus" ? "+" : key,
    control: has("ctrl", "control") || (either && !mac),
    meta: has("cmd", "command", "super", "meta") || (either && mac),
    alt: has("alt", "option"),
    shift: has("shift"),
  };
}
