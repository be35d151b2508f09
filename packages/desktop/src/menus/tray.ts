import type { Shell, Tray } from "@ostrel/shell/port";
import { MENU_TEXTS } from "../util/texts";
import type { ShellActions } from "./shell-actions";

/** The tray keeps the application at hand on Windows while all its windows are hidden. */
export function createWindowsTrayController(parts: {
  readonly platform: string;
  readonly shell: Pick<Shell, "tray" | "menus" | "system">;
  readonly actions: ShellActions;
  readonly iconFile: string;
  readonly executable?: string;
}) {
  const { platform, shell, actions } = parts;
  let windowsTray: Tray | null = null;

  function showWindow(): void {
    actions.showWindow().catch((error: unknown) => console.error("tray show window failed:", error));
  }

  function refreshWindowsTrayMenu(): void {
    windowsTray?.setMenu(
      shell.menus.build([
        { label: MENU_TEXTS.showApplication, click: showWindow },
        {
          label: MENU_TEXTS.settings,
          click() {
            actions
              .openOstrelSettingsFromShell()
              .catch((error: unknown) => console.error("tray settings failed:", error));
          },
        },
        {
          label: MENU_TEXTS.trayCheckForUpdates,
          enabled: actions.canCheckForUpdates(),
          click: () => void actions.checkForUpdatesFromShell("tray"),
        },
        { separator: true },
        { label: MENU_TEXTS.about, click: actions.showAbout },
        { label: MENU_TEXTS.trayQuit, click: actions.quit },
      ]),
    );
  }

  return {
    isTrayAvailable: () => windowsTray !== null,
    async createWindowsTray(): Promise<boolean> {
      if (platform !== "win32" || !shell.tray || windowsTray) return false;
      try {
        const icon =
          shell.system.image(parts.iconFile, 16) || (await shell.system.icon(parts.executable ?? process.execPath));
        if (!icon) throw new Error("tray icon is empty");
        windowsTray = shell.tray({ icon, tip: "Orvane", click: showWindow });
        refreshWindowsTrayMenu();
        return true;
      } catch (error) {
        console.error("Windows tray initialization failed:", error);
        windowsTray?.destroy();
        windowsTray = null;
        return false;
      }
    },
    refreshWindowsTrayMenu,
    destroyWindowsTray(): void {
      windowsTray?.destroy();
      windowsTray = null;
    },
  };
}
