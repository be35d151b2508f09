import { APP_MENUS, type AppMenuID } from "@ostrel/protocol/bridge";
import { hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import type { Menu, MenuItem, Point, Shell, Stop, Window } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import { MENU_TEXTS } from "../util/texts";
import type { FileMenuController } from "./file-menu";
import type { ShellActions } from "./shell-actions";

const UPDATE_ITEM = "ostrel-check-for-updates";
/** The system's own one without "Reload", whose ⌘R is meant for the web page that one looks at. */
const MAC_VIEW_MENU: MenuItem = {
  label: "View",
  items: [
    { role: "toggleDevTools" },
    { separator: true },
    { role: "resetZoom" },
    { role: "zoomIn" },
    { role: "zoomOut" },
    { separator: true },
    { role: "togglefullscreen" },
  ],
};

/** The application's menu; on Windows the page's own title bar opens its parts. */
export function createApplicationMenu(parts: {
  readonly platform: string;
  readonly shell: Pick<Shell, "menus" | "system" | "app">;
  readonly fileMenu: FileMenuController;
  readonly actions: ShellActions;
  readonly isApplicationWindow: (window: Window) => boolean;
  /** Page on signing in and deployment; a setting of the build. */
  readonly helpURL: string | null;
}) {
  const { platform, shell, fileMenu, actions } = parts;
  const cascadeMenuWindows = new Set<number>();
  let applicationMenu: Menu | null = null;

  const updateItem = (): MenuItem => ({
    id: UPDATE_ITEM,
    label: MENU_TEXTS.checkForUpdates,
    enabled: actions.canCheckForUpdates(),
    click: () => void actions.checkForUpdatesFromShell("menu"),
  });
  const aboutItem: MenuItem = { label: MENU_TEXTS.about, click: actions.showAbout };

  function macApplicationMenu(): MenuItem {
    return {
      label: shell.app.packaged ? "Orvane" : "Orvane Ostrel Dev",
      items: [
        aboutItem,
        { separator: true },
        {
          label: MENU_TEXTS.settings,
          keys: "CmdOrCtrl+,",
          click() {
            actions
              .openOstrelSettingsFromShell()
              .catch((error: unknown) => console.error("menu settings failed:", error));
          },
        },
        updateItem(),
        { separator: true },
        { role: "services" },
        { separator: true },
        { role: "hide" },
        { role: "hideOthers" },
        { role: "unhide" },
        { separator: true },
        { role: "quit", label: MENU_TEXTS.quit },
      ],
    };
  }

  /** The submenu behind one entry; the File menu for one window, if one is given. */
  function submenu(id: AppMenuID, window?: Window): MenuItem[] {
    switch (id) {
      case "file":
        return fileMenu.template(window);
      case "edit":
        return [
          { role: "undo", label: MENU_TEXTS.undo },
          { role: "redo", label: MENU_TEXTS.redo },
          { separator: true },
          { role: "cut", label: MENU_TEXTS.cut },
          { role: "copy", label: MENU_TEXTS.copy },
          { role: "paste", label: MENU_TEXTS.paste },
          { role: "selectAll", label: MENU_TEXTS.selectAll },
        ];
      case "view":
        return [
          { role: "resetZoom", label: MENU_TEXTS.resetZoom },
          { role: "zoomIn", label: MENU_TEXTS.zoomIn },
          { role: "zoomOut", label: MENU_TEXTS.zoomOut },
          { separator: true },
          { role: "togglefullscreen", label: MENU_TEXTS.toggleFullscreen },
        ];
      case "help":
        return [
          {
            label: MENU_TEXTS.getHelp,
            enabled: parts.helpURL !== null,
            click() {
              if (parts.helpURL) shell.system.openExternal(parts.helpURL).catch(() => {}); // no browser answers
            },
          },
          updateItem(),
          { separator: true },
          aboutItem,
        ];
    }
  }

  const entry = (id: AppMenuID, window?: Window): MenuItem => ({
    id: `ostrel-menu-${id}`,
    label: MENU_TEXTS[id],
    items: submenu(id, window),
  });

  function buildMenu(): void {
    applicationMenu = shell.menus.build(
      platform === "darwin"
        ? [
            macApplicationMenu(),
            { ...entry("file"), label: "File" },
            { role: "editMenu" },
            MAC_VIEW_MENU,
            { role: "windowMenu" },
          ]
        : APP_MENUS.map((id) => entry(id)),
    );
    shell.menus.setApplicationMenu(applicationMenu);
    fileMenu.track(applicationMenu);
  }

  /** Resolves once the menu has closed: with false if its window or page has gone, or the menu couldn't be shown. */
  function popupCascade(window: Window, at: Point): Promise<boolean> {
    const { page } = window;
    const menu = shell.menus.build(APP_MENUS.map((id) => entry(id, window)));
    const untrack = fileMenu.track(menu, window);
    cascadeMenuWindows.add(page.id);
    return new Promise((resolve) => {
      let isEnded = false;
      const stops: Stop[] = [];
      const end = (closed: boolean) => {
        if (isEnded) return;
        isEnded = true;
        for (const stop of stops) stop();
        untrack();
        cascadeMenuWindows.delete(page.id);
        resolve(closed);
      };
      const cancel = () => {
        end(false);
        try {
          menu.close();
        } catch {
          // The menu has gone with its window.
        }
      };
      stops.push(
        window.on("closed", cancel),
        page.on("gone", cancel),
        page.on("navigating", ({ mainFrame, sameDocument }) => {
          if (mainFrame && !sameDocument) cancel();
        }),
      );
      menu.popup(window, at).then(
        () => end(true),
        () => end(false),
      );
    });
  }

  /** The menu's place in the window, or nothing when it lies outside the window's content. */
  function placeOf(window: Window, value: unknown): Point | null {
    if (!isPlainRecord(value) || !hasExactKeys(value, ["x", "y"])) return null;
    const scaled = (length: unknown, limit: number): number | null => {
      if (typeof length !== "number" || !Number.isFinite(length) || length < 0) return null;
      const pixels = Math.round(length * window.page.zoom);
      return Number.isSafeInteger(pixels) && pixels <= limit ? pixels : null;
    };
    const x = scaled(value["x"], window.state.width);
    const y = scaled(value["y"], window.state.height);
    return x === null || y === null ? null : { x, y };
  }

  return {
    buildMenu,
    refreshApplicationUpdateMenu: () => applicationMenu?.enable(UPDATE_ITEM, actions.canCheckForUpdates()),
    handlers: {
      showAppMenu({ window }: PageRequest, value: unknown): boolean {
        const id = APP_MENUS.find((known) => known === value);
        if (platform !== "win32" || !id || !parts.isApplicationWindow(window)) return false;
        const menu = shell.menus.build(submenu(id, window));
        const untrack = id === "file" ? fileMenu.track(menu, window) : () => {};
        menu.popup(window).then(untrack, untrack);
        return true;
      },
      async showAppMenuCascade({ window }: PageRequest, value: unknown): Promise<boolean> {
        if (platform !== "win32" || !window.alive || !parts.isApplicationWindow(window)) return false;
        if (cascadeMenuWindows.has(window.page.id)) return false;
        const at = placeOf(window, value);
        return at !== null && popupCascade(window, at);
      },
    },
  };
}
