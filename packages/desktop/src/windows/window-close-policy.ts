export interface CloseSituation {
  readonly platform: string;
  readonly quitting: boolean;
  readonly trayAvailable: boolean;
  readonly otherVisibleOstrelWindows: number;
}

/**
 * What a window's close button does. On Windows the tray brings a hidden window back, on macOS the dock icon does; on
 * Linux nothing would, so there the window closes.
 */
export function windowCloseAction(situation: CloseSituation): "close" | "hide" {
  const { platform, quitting, trayAvailable, otherVisibleOstrelWindows } = situation;
  if (quitting) return "close";
  if (platform === "win32") return trayAvailable ? "hide" : "close";
  if (platform === "darwin") return otherVisibleOstrelWindows > 0 ? "close" : "hide";
  return "close";
}
