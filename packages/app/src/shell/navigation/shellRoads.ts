import { type RouteWindow, startRouteSync } from "./routeSync";
import { createSessionActions, type SessionActions } from "./sessionActions";
import { startSessionKeeper } from "./sessionKeeper";
import { createSessionNavigation, type SessionNavigation, type SessionNavigationParts } from "./sessionNavigation";
import { createShellContext, type ShellContext, type ShellContextParts } from "./shellContext";
import { createWorkspaceTabs, type WorkspaceTabs, type WorkspaceTabsParts } from "./workspaceTabs";

export interface ShellRoadsParts extends Omit<ShellContextParts, "hash">, SessionNavigationParts, WorkspaceTabsParts {
  readonly window: RouteWindow;
}

/** All that leads from one project or conversation to another. */
export interface ShellRoads {
  readonly context: ShellContext;
  readonly navigation: SessionNavigation;
  readonly tabs: WorkspaceTabs;
  readonly sessions: SessionActions;
  /** Makes this shell the one on show until the returned function is called; it can start again. */
  start(): () => void;
}

export function createShellRoads({ window: page, ...parts }: ShellRoadsParts): ShellRoads {
  const context = createShellContext({ ...parts, hash: page.location.hash });
  const navigation = createSessionNavigation(context, parts);
  const tabs = createWorkspaceTabs(context, navigation, parts);
  return {
    context,
    navigation,
    tabs,
    sessions: createSessionActions(context, navigation),
    start() {
      const { page: shellPage, directory, state } = context;
      shellPage.shell = navigation;
      shellPage.memory.clearPendingView();
      shellPage.memory.rememberView(directory, state.getSnapshot().view);
      const stops = [
        tabs.start(page.location.hash),
        startRouteSync(context, navigation, page),
        startSessionKeeper(context, navigation),
      ];
      return () => {
        for (const stop of stops) stop();
        if (shellPage.shell === navigation) shellPage.shell = undefined;
      };
    },
  };
}
