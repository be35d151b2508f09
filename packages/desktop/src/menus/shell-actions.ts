import { CHANNELS } from "@ostrel/protocol/bridge";
import type { Window } from "@ostrel/shell/port";
import type { TrustedSenders } from "../ipc/trusted-senders";

export interface ShellActions {
  showWindow(): Promise<boolean>;
  openOstrelSettingsFromShell(): Promise<boolean>;
  checkForUpdatesFromShell(source: "menu" | "tray"): Promise<void>;
  canCheckForUpdates(): boolean;
  showAbout(): void;
  quit(): void;
}

/** What the application's menu and the tray do: bring a window forward, then ask its page. */
export function createShellActions(parts: {
  readonly trust: TrustedSenders;
  readonly windows: {
    showPrimaryOstrelWindow(): Promise<boolean>;
    preferredOstrelWindow(): Window | null;
  };
  /** The updater's present status; null while there is no updater. */
  readonly updateStatus: () => string | null;
  readonly showAbout: () => Promise<unknown>;
  readonly quit: () => void;
}): ShellActions {
  const { trust, windows, updateStatus } = parts;
  return {
    showWindow: () => windows.showPrimaryOstrelWindow(),
    async openOstrelSettingsFromShell() {
      const shown = await windows.showPrimaryOstrelWindow();
      return shown && trust.sendTo(windows.preferredOstrelWindow(), CHANNELS.onOpenSettingsRequested);
    },
    async checkForUpdatesFromShell(source) {
      try {
        await windows.showPrimaryOstrelWindow();
        const isFound = ["available", "downloading", "downloaded"].includes(updateStatus() ?? "");
        const details = isFound ? [] : [{ check: true }];
        trust.sendTo(windows.preferredOstrelWindow(), CHANNELS.onUpdateOpenRequested, ...details);
      } catch (error) {
        console.error(`${source} update check failed:`, error);
      }
    },
    canCheckForUpdates: () => updateStatus() !== null,
    showAbout() {
      parts.showAbout().catch((error: unknown) => console.error("about window failed:", error));
    },
    quit: parts.quit,
  };
}
