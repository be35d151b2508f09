import type { WindowChromeInfo } from "@ostrel/protocol/bridge";
import type { Overlay, Theme, Window } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";

const WINDOWS_TITLEBAR_HEIGHT = 32;

export type TitlebarTheme = "light" | "dark";

/** The system's caption buttons over the page: only their glyphs have a colour. */
export function windowsTitleBarOverlay(theme: TitlebarTheme): Overlay {
  return {
    color: "#00000000",
    symbolColor: theme === "dark" ? "#f2f2f2" : "#202124",
    height: WINDOWS_TITLEBAR_HEIGHT,
  };
}

export function createWindowChromeHandlers(parts: {
  readonly platform: string;
  readonly theme: Pick<Theme, "dark" | "setSource">;
  /** Colours the caption buttons; they stay dark while the sign-in screen is translucent. */
  readonly loginMaterial: { titlebar(window: Window, theme: TitlebarTheme): void };
  readonly isApplicationWindow: (window: Window) => boolean;
  readonly hasCompactMacOSWindowControls: (window: Window) => boolean;
}) {
  const { platform, theme, loginMaterial } = parts;
  return {
    getWindowChrome({ window }: PageRequest, ...values: unknown[]): WindowChromeInfo {
      if (values.length > 0) throw new TypeError("Unexpected window chrome arguments");
      return { compactMacControls: platform === "darwin" && parts.hasCompactMacOSWindowControls(window) };
    },
    setTitlebarTheme({ window }: PageRequest, value: unknown): boolean {
      if (platform !== "win32" || (value !== "light" && value !== "dark")) return false;
      loginMaterial.titlebar(window, value);
      return true;
    },
    /** The colour scheme that the application asks of the system, for its dialogs and menus too. */
    setTitlebarThemeSource({ window }: PageRequest, value: unknown): boolean {
      if (platform !== "win32" || !window.alive || !parts.isApplicationWindow(window)) return false;
      if (value !== "system" && value !== "light" && value !== "dark") return false;
      theme.setSource(value);
      loginMaterial.titlebar(window, value === "system" ? (theme.dark ? "dark" : "light") : value);
      return true;
    },
  };
}
