import type { Shell } from "./createShell";
import type { ShellNotifications } from "./overlays/useNotifications";
import type { FrameLayout } from "./useFrameLayout";

/** What both layouts of the window get. */
export interface LayoutProps {
  readonly shell: Shell;
  readonly layout: FrameLayout;
  readonly notifications: ShellNotifications;
  readonly onNewSession: () => void;
  readonly onOpenPalette: () => void;
  readonly onWorkspaceMenu: (directory: string, event: WorkspaceMenuEvent) => void;
}

export type WorkspaceMenuEvent = Pick<MouseEvent, "clientX" | "clientY" | "preventDefault" | "stopPropagation">;
