import type { FileMenuCommand } from "@ostrel/protocol/bridge";
import { useEffect } from "react";
import { hasAccountCredentials } from "../../account/menu/accountStatus";
import { findDockPanel } from "../../prompts/focus";
import { getAuthSnapshot, subscribeAuthSnapshots } from "../../runtime/account/authStatus";
import { updateSettings } from "../../state/settings";
import { recordManualThemeChoice } from "../../state/theme";
import { useLatest } from "../../ui/hooks";
import { isShortcutOverlayOpen, keyCharacter, type ShortcutId, shortcutDecision } from "../../ui/shortcuts";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import type { Shell } from "../createShell";
import { shownConversation } from "../navigation/shellContext";
import { createFileMenuLink, type FileMenuInputs } from "./fileMenu";
import { isOverlayOpen } from "./overlays";
import { type ShellCommand, shellCommandOf } from "./shellKeys";
import { isModalPresent, watchOverlays } from "./watchOverlays";

/** What the shell's keys do. */
export type ShortcutActions = Readonly<Record<ShortcutId, () => void>>;

function readMenuInputs({ context, overlays }: Shell, logoutBusy: boolean): FileMenuInputs {
  const { directory, state, bridge, page } = context;
  const { view, workspaceAvailable, openProjects, workspaceBusy, creatingSession } = state.getSnapshot();
  const home = view === "home";
  return {
    ready: !home || document.querySelector('.home-view,[data-testid="home-view"]') !== null,
    blocked: isOverlayOpen(overlays.getSnapshot()) || isShortcutOverlayOpen() || isModalPresent(),
    workspaceBusy,
    creating: creatingSession || page.frame.getSnapshot().quickForkInFlight,
    home,
    workspaceAvailable,
    currentProjectOpen: openProjects.includes(directory),
    canPickDirectory: Boolean(bridge?.pickDirectory),
    canClearCredentials: hasAccountCredentials(getAuthSnapshot(directory)),
    logoutBusy,
  };
}

/** The keys of the window and the commands of the host's File menu: both do the same things. */
export function useShellKeys(shell: Shell, shortcuts: ShortcutActions): void {
  const latestShortcuts = useLatest(shortcuts);
  useEffect(() => {
    const { context, navigation, tabs, workbench, overlays } = shell;
    const { state } = context;
    let logoutBusy = false;

    const newSession = () => latestShortcuts.current["new-session"]();
    const runMenu = (command: FileMenuCommand) => {
      if (command === "new-session") newSession();
      else if (command === "open-folder") void tabs.addWorkspace();
      else if (command === "close-project") void tabs.closeProject(context.directory);
      else sendPageEvent("ostrel:file-menu-logout");
    };
    const menu = createFileMenuLink(context.bridge, () => readMenuInputs(shell, logoutBusy), runMenu);

    const run = (command: ShellCommand) => {
      switch (command.kind) {
        case "open-folder":
          if (menu.allows("open-folder")) void tabs.addWorkspace();
          return;
        case "show-work":
          return navigation.setView("work");
        case "go-home":
          return navigation.goHome();
        case "toggle-project-view":
          return navigation.showHomePage(state.getSnapshot().homeNav === "graph" ? "grid" : "graph");
        case "theme":
          // A question on show numbers its answers: a digit beside it was meant for one of them.
          if (findDockPanel()) return;
          recordManualThemeChoice(command.theme);
          updateSettings(undefined, { theme: command.theme });
          return;
        case "pane":
          // The other panes have a field, which takes the focus by itself.
          if (command.pane === "diff") workbench.patch({ openedFrom: document.activeElement });
          return workbench.openPane(command.pane);
        case "shortcut":
          return shortcutDecision(command.id, shownConversation(context) !== undefined).run
            ? latestShortcuts.current[command.id]()
            : undefined;
      }
    };

    const onKeyDown = (event: KeyboardEvent) => {
      const { target } = event;
      const element = target instanceof HTMLElement ? target : undefined;
      const { view, homeNav } = state.getSnapshot();
      const { metaKey, ctrlKey, altKey, shiftKey, isComposing, defaultPrevented, repeat } = event;
      const command = shellCommandOf(
        {
          key: keyCharacter(event),
          metaKey,
          ctrlKey,
          altKey,
          shiftKey,
          isComposing,
          defaultPrevented,
          repeat,
          targetTagName: element?.tagName ?? "",
          targetContentEditable: element?.isContentEditable ?? false,
          overlayOpen: isOverlayOpen(overlays.getSnapshot()) || isShortcutOverlayOpen(),
        },
        view === "home" ? homeNav : undefined,
      );
      if (!command) return;
      // Ctrl+0 also gives a zoomed page its actual size.
      if (command.kind !== "show-work") event.preventDefault();
      run(command);
    };

    window.addEventListener("keydown", onKeyDown);
    const openSettings = () => {
      const { ready, blocked } = readMenuInputs(shell, logoutBusy);
      if (ready && !blocked) overlays.patch({ settings: true });
    };
    const stops = [
      context.bridge?.onOpenSettingsRequested?.(openSettings),
      state.subscribe(menu.update),
      overlays.subscribe(menu.update),
      context.page.frame.subscribe(menu.update),
      subscribeAuthSnapshots(menu.update),
      watchOverlays(document.body, menu.update),
      onPageEvent("ostrel:file-menu-logout-busy", (detail) => {
        logoutBusy = detail === true;
        menu.update();
      }),
      menu.stop,
    ];
    menu.update();
    return () => {
      window.removeEventListener("keydown", onKeyDown);
      for (const stop of stops) stop?.();
    };
  }, [shell, latestShortcuts]);
}
