import { unmarkWorkspaceClosed } from "../../state/viewMemory";
import { openProjectTab } from "../../state/workspaces";
import { buildHashRoute, parseHashRoute } from "../../util/route";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";

export interface RouteWindow {
  readonly location: { readonly hash: string };
  readonly history: Pick<History, "pushState" | "replaceState">;
  addEventListener(type: "hashchange" | "popstate", listener: () => void): void;
  removeEventListener(type: "hashchange" | "popstate", listener: () => void): void;
}

/** Keeps the window's hash and what the shell shows in step, in both directions. */
export function startRouteSync(context: ShellContext, navigation: SessionNavigation, page: RouteWindow): () => void {
  const { directory, state, storage, patch } = context;
  const { memory } = context.page;
  const { pendingSelection } = memory;
  let isFollowing = false;
  let isStopped = false;

  const readFirst = () => {
    const { home, dir, session } = parseHashRoute(page.location.hash);
    if (home) {
      if (dir && dir !== directory) void openFirst(dir, "home");
      else navigation.setView("home");
    } else if (dir === directory) {
      navigation.selectSession(session ?? null);
      navigation.setView("work");
    } else if (dir) void openFirst(dir, "work", session);
  };

  const openFirst = async (dir: string, view: "home" | "work", session?: string) => {
    memory.setPendingView(view);
    const owner = session ? pendingSelection.beginUntracked(dir, session) : undefined;
    const isSwitched = await context.changeDirectory(dir);
    if (owner) pendingSelection.completeSwitch(owner, isSwitched);
    if (!isSwitched) memory.clearPendingView(view);
  };

  const write = () => {
    const { view, selectedSessionID } = state.getSnapshot();
    const route = buildHashRoute(view, directory, selectedSessionID ?? undefined);
    const { hash } = page.location;
    if (hash !== route) {
      const isFirst = memory.writtenView === undefined;
      // The project opens first and its session a moment later: for the user that is one step.
      const isCompleted = memory.writtenView === "work" && view === "work" && route.startsWith(`${hash}/t/`);
      if (isFirst || isCompleted) page.history.replaceState(null, "", route);
      else page.history.pushState(null, "", route);
    }
    memory.writtenView = view;
  };

  const follow = async () => {
    isFollowing = false;
    const { home, dir, session } = parseHashRoute(page.location.hash);
    if (isStopped || (!dir && !home)) return;
    if (dir && session) {
      const generation = navigation.publish(dir, session);
      const isOpen = await navigation.navigateToSession(dir, session, generation);
      if (!isOpen) context.page.cancelSessionNavigation(generation);
      return;
    }
    const intent = navigation.beginIntent();
    if (dir && dir !== directory) {
      await navigation.moveTo(dir, home ? "home" : "work", intent);
      return;
    }
    if (home) return navigation.setView("home");
    unmarkWorkspaceClosed(directory);
    patch({ openProjects: openProjectTab(storage, directory) });
    memory.markSwitch(directory, state.getSnapshot().mode, intent);
    navigation.selectSession(null);
    navigation.setView("work");
  };

  // A step in the history sends both events.
  const onRouteChange = () => {
    if (isFollowing) return;
    isFollowing = true;
    queueMicrotask(() => void follow());
  };

  if (memory.takeRouteRead()) readFirst();
  write();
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
