import { unmarkWorkspaceClosed } from "../../state/viewMemory";
import { openProjectTab } from "../../state/workspaces";
import { buildHashRoute, parseHashRoute } from "../../util/route";
import type { SessionNavigation } from "./sessionNavigation";
import { findListedSession, type ShellContext } from "./shellContext";

export interface RouteWindow {
  readonly location: Pick<Location, "hash" | "pathname" | "search">;
  readonly history: Pick<History, "pushState" | "replaceState">;
  addEventListener(type: "hashchange" | "popstate", listener: () => void): void;
  removeEventListener(type: "hashchange" | "popstate", listener: () => void): void;
}

/**
 * The host adds this when it loads a page again that has crashed. The last conversation isn't opened then, since it may
 * be the cause.
 */
const RECOVERED = "?recovered";

/**
 * Keeps the window's hash and what the shell shows in step, in both directions. While a step in the history is followed,
 * perhaps into another workspace and its shell, no route is written: that would cut off the way forward.
 */
export function startRouteSync(context: ShellContext, navigation: SessionNavigation, page: RouteWindow): () => void {
  const { directory, state, storage, patch } = context;
  const { memory } = context.page;
  const { pendingSelection } = memory;
  let isStopped = false;

  const shownRoute = () => {
    const { view, selectedSessionID } = state.getSnapshot();
    return buildHashRoute(view, directory, selectedSessionID ?? undefined);
  };

  /**
   * Whether a route leads to a conversation that is gone. It is replaced: kept in the history, it would stop every step
   * back.
   */
  const leadsNowhere = (hash: string) => {
    const { dir, session } = parseHashRoute(hash);
    return dir === directory && session !== undefined && !findListedSession(context, session);
  };

  const write = ({ replaces = false } = {}) => {
    if (memory.followedRoute !== undefined) return;
    const route = shownRoute();
    const { view } = state.getSnapshot();
    const { hash } = page.location;
    if (hash !== route) {
      const isFirst = memory.writtenView === undefined;
      // The project opens first and its session a moment later: for the user that is one step.
      const isCompleted = memory.writtenView === "work" && view === "work" && route.startsWith(`${hash}/t/`);
      if (replaces || isFirst || isCompleted || leadsNowhere(hash)) page.history.replaceState(null, "", route);
      else page.history.pushState(null, "", route);
    }
    memory.writtenView = view;
  };

  /** Follows a step in the history. Afterwards the shell on show replaces the route if it led nowhere. */
  const follow = async (go: () => Promise<unknown>) => {
    const { hash } = page.location;
    memory.followedRoute = hash;
    await go();
    if (memory.followedRoute !== hash) return;
    memory.followedRoute = undefined;
    memory.settleRoute?.();
  };

  const readFirst = () => {
    const { hash, pathname, search } = page.location;
    const { home, dir, session } = parseHashRoute(hash);
    if (search === RECOVERED) {
      page.history.replaceState(null, "", pathname + hash);
      memory.markSwitch(dir ?? directory, state.getSnapshot().mode);
    }
    if (home) {
      if (dir && dir !== directory) void follow(() => openFirst(dir, "home"));
      else navigation.setView("home");
    } else if (dir === directory) {
      navigation.selectSession(session ?? null);
      navigation.setView("work");
    } else if (dir) void follow(() => openFirst(dir, "work", session));
  };

  const openFirst = async (dir: string, view: "home" | "work", session?: string) => {
    memory.setPendingView(dir, view);
    const owner = session ? pendingSelection.beginUntracked(dir, session) : undefined;
    const isSwitched = await context.changeDirectory(dir);
    if (owner) pendingSelection.completeSwitch(owner, isSwitched);
    if (!isSwitched) memory.holdPendingView();
  };

  const go = async () => {
    const { home, dir, session } = parseHashRoute(page.location.hash);
    if (!dir && !home) return;
    if (dir && session) {
      const generation = navigation.publish(dir, session);
      const isOpen = await navigation.navigateToSession(dir, session, generation);
      if (!isOpen) context.page.cancelSessionNavigation(generation);
      return;
    }
    const intent = navigation.beginIntent();
    // The place of a new conversation: the last one isn't restored there.
    if (dir && !home) memory.markSwitch(dir, state.getSnapshot().mode, intent);
    if (dir && dir !== directory) {
      await navigation.moveTo(dir, home ? "home" : "work", intent);
      return;
    }
    if (home) return navigation.setView("home");
    unmarkWorkspaceClosed(directory);
    patch({ openProjects: openProjectTab(storage, directory) });
    navigation.selectSession(null);
    navigation.setView("work");
  };

  // A step in the history sends two events, the second in a later task.
  const onRouteChange = () => {
    const { hash } = page.location;
    if (!isStopped && hash !== memory.followedRoute && hash !== shownRoute()) void follow(go);
  };

  if (memory.takeRouteRead()) readFirst();
  write();
  memory.settleRoute = () => write({ replaces: true });
  const stopWriting = context.onceSettled(write);
  page.addEventListener("hashchange", onRouteChange);
  page.addEventListener("popstate", onRouteChange);
  return () => {
    isStopped = true;
    stopWriting();
    page.removeEventListener("hashchange", onRouteChange);
    page.removeEventListener("popstate", onRouteChange);
  };
}
