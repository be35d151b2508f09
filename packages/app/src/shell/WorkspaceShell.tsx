import { Suspense, useCallback, useMemo, useState } from "react";
import { useLocale } from "../i18n/useLocale";
import { leadToComposer } from "../navigation/leadToComposer";
import { DEFAULT_SESSION_FILTER } from "../session/lists/catalogue";
import { NotificationLiveStatus } from "../session/notices/NotificationCenter";
import { useStoreValue } from "../ui/hooks";
import { HomeLayout } from "./HomeLayout";
import type { WorkspaceMenuEvent } from "./layoutProps";
import { LoginPanel, WindowsTitleBar } from "./lazyViews";
import { shownConversation } from "./navigation/shellContext";
import type { ShellPage } from "./navigation/shellPage";
import { FinderDialogs } from "./overlays/FinderDialogs";
import type { Finder } from "./overlays/overlays";
import { ShellOverlays } from "./overlays/ShellOverlays";
import { useNotifications } from "./overlays/useNotifications";
import { useShellKeys } from "./overlays/useShellKeys";
import { SessionNavigationActions } from "./rails/SessionNavigationActions";
import { SidebarSplitter } from "./rails/SidebarSplitter";
import { macosChromeStyle, useCompactMacControls } from "./rails/windowChrome";
import { StartupPlaceholder } from "./start/StartupOverlay";
import { useFrameLayout } from "./useFrameLayout";
import { useShell } from "./useShell";
import { WorkLayout } from "./WorkLayout";
import "./shell.css";

const FILTER_FIELDS = ["date", "sort", "direction"] as const;

/** The window's whole content: the home view, or the work on one project. */
export function WorkspaceShell({ page }: { readonly page: ShellPage }) {
  useLocale();
  const shell = useShell(page);
  const { context, navigation, workbench, overlays } = shell;
  const { view, mode, workspaceAvailable } = useStoreValue(context.state);
  const { login } = useStoreValue(overlays);
  const { sessionFilter } = useStoreValue(page.frame);
  const isHome = view === "home" || !workspaceAvailable;
  const layout = useFrameLayout(page, isHome);
  const { column, isLeftOpen, toggleLeft, leftWidth, railWidth } = layout;
  const notifications = useNotifications(shell);
  const hasCompactControls = useCompactMacControls(layout.platform, context.bridge);
  const [scratchRequest, setScratchRequest] = useState(0);

  const newSession = useCallback(() => {
    leadToComposer(shownConversation(context) === undefined);
    if (!isHome) return void navigation.openNewSession();
    navigation.showHomePage("graph");
    setScratchRequest((count) => count + 1);
  }, [isHome, navigation, context]);

  const openFinder = useMemo(() => {
    const opener = (finder: Finder) => () => overlays.patch({ finder, notifications: undefined });
    return {
      "command-palette": opener("palette"),
      "session-search": opener("session-search"),
      "session-filter": opener("session-filter"),
      "shortcut-help": opener("shortcut-help"),
    };
  }, [overlays]);

  useShellKeys(shell, {
    ...openFinder,
    "new-session": newSession,
    "toggle-left": toggleLeft,
    "toggle-right": workbench.toggleRightByKey,
    settings: () => overlays.patch({ settings: true }),
    "conversation-find": () => overlays.patch({ find: shownConversation(context) }),
  });

  const openWorkspaceMenu = useCallback(
    (directory: string, event: WorkspaceMenuEvent) => {
      event.preventDefault();
      event.stopPropagation();
      overlays.patch({ workspaceMenu: { directory, x: event.clientX, y: event.clientY } });
    },
    [overlays],
  );

  if (login && !login.directory) {
    return (
      <Suspense fallback={<StartupPlaceholder />}>
        <LoginPanel onClose={() => overlays.patch({ login: undefined })} />
      </Suspense>
    );
  }

  const filterActive = FILTER_FIELDS.some((field) => sessionFilter[field] !== DEFAULT_SESSION_FILTER[field]);
  const hasTitleBar = layout.platform === "win32" && Boolean(context.bridge?.showAppMenu);
  const navigationActions = {
    collapsed: !isLeftOpen,
    home: isHome,
    onToggleSidebar: toggleLeft,
    onSearch: openFinder["session-search"],
    onFilter: openFinder["session-filter"],
    filterActive,
  };
  const Layout = isHome ? HomeLayout : WorkLayout;
  return (
    <div className="shell-window">
      {hasTitleBar && (
        <Suspense fallback={<div className="windows-titlebar" />}>
          <WindowsTitleBar navigation={navigationActions} home={isHome} />
        </Suspense>
      )}
      <div
        className="app"
        data-testid="app"
        data-view={view}
        data-mode={mode}
        data-home={isHome || undefined}
        data-title-bar={hasTitleBar || undefined}
        data-compact-mac-controls={hasCompactControls || undefined}
        data-rail={isLeftOpen ? "open" : "collapsed"}
        data-resizing={layout.resizing}
        style={{
          ...macosChromeStyle(),
          "--rail-w": `${railWidth}px`,
          "--sidebar-w": `${isHome ? 0 : column.width}px`,
          "--left-w": `${leftWidth}px`,
        }}
      >
        {!hasTitleBar && <SessionNavigationActions {...navigationActions} />}
        <Layout
          shell={shell}
          layout={layout}
          notifications={notifications}
          scratchRequest={scratchRequest}
          onOpenPalette={openFinder["command-palette"]}
          onNewSession={newSession}
          onWorkspaceMenu={openWorkspaceMenu}
        />
        {isLeftOpen && (
          <div className="left-edge">
            <SidebarSplitter column={column} home={isHome} />
          </div>
        )}
        <NotificationLiveStatus {...notifications.centre} />
      </div>
      <ShellOverlays shell={shell} />
      <Suspense fallback={null}>
        <FinderDialogs shell={shell} notifications={notifications} onNewSession={newSession} />
      </Suspense>
    </div>
  );
}
