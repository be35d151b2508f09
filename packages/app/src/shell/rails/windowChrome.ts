import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { CSSProperties } from "react";
import { useEffect, useState } from "react";
import type { KeyValueStorage } from "../../util/storage";

const HOME_NAVIGATION_KEY = "ostrel.home-navigation.open.v1";

/** "darwin", "win32" or "linux"; nothing in a plain browser. The host's script marks the document. */
export const readPlatform = (): string | undefined => document.documentElement.dataset["ostrelPlatform"];

/** Room for the window's own buttons on macOS, for the styles. They keep their size when the page is made smaller. */
export function macosChromeStyle(): CSSProperties {
  const scale = Math.max(1, innerWidth / (outerWidth || innerWidth));
  return {
    "--macos-rail-w": "60px",
    "--macos-titlebar-w": "64px",
    "--macos-nav-left": `${71.25 * scale}px`,
    "--macos-topbar-reserve": "171.25px",
    "--macos-controls-left": "0px",
    "--macos-controls-top": "8px",
    "--macos-controls-width": `${60 * scale}px`,
    "--macos-controls-height": "24px",
  } as CSSProperties;
}

export function readHomeNavigationOpen(storage: KeyValueStorage | undefined): boolean {
  try {
    return storage?.getItem(HOME_NAVIGATION_KEY) !== "false";
  } catch {
    return true; // open, as at the first start
  }
}

export function writeHomeNavigationOpen(storage: KeyValueStorage | undefined, open: boolean): void {
  try {
    storage?.setItem(HOME_NAVIGATION_KEY, String(open));
  } catch {
    // The choice then lasts as long as the window.
  }
}

/** The host draws small window buttons of its own. */
export function useCompactMacControls(platform: string | undefined, bridge: OstrelBridge | undefined): boolean {
  const [isCompact, setCompact] = useState(false);
  useEffect(() => {
    setCompact(false);
    if (platform !== "darwin" || !bridge?.getWindowChrome) return undefined;
    let isCurrent = true;
    bridge.getWindowChrome().then(
      (chrome) => isCurrent && setCompact(chrome.compactMacControls === true),
      () => {}, // the system's own buttons are the usual case
    );
    return () => {
      isCurrent = false;
    };
  }, [platform, bridge]);
  return isCompact;
}
