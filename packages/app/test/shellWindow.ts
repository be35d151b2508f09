import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { SessionInfo } from "@ostrel/protocol/engine";
import { onTestFinished } from "vitest";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { createEngineInstance } from "../src/runtime/store/engineStore";
import { currentWorkspaceDirectory, setCurrentWorkspace } from "../src/runtime/workspace/currentWorkspace";
import { createShellPage } from "../src/shell/navigation/shellPage";
import { createShellRoads, type ShellRoads } from "../src/shell/navigation/shellRoads";
import { settle } from "./clock";
import { testPage } from "./page";

export interface TestWindowOptions {
  /** Session ids by workspace. */
  readonly sessions?: Readonly<Record<string, readonly string[]>>;
  /** The workspace that the window starts in. */
  readonly directory?: string;
  readonly hash?: string;
  readonly search?: string;
  readonly storage?: Readonly<Record<string, unknown>>;
  readonly bridge?: OstrelBridge;
  /** Workspaces that the host refuses; the test may change its mind. */
  readonly refused?: string[];
}

export type TestWindow = ReturnType<typeof testWindow>;

let created = 0;

function sessionRecord(directory: string, id: string, updated = ++created): SessionInfo {
  return { id, directory, slug: id, projectID: "p", title: id, version: "1", time: { created: updated, updated } };
}

/** A window without a browser: each change of the workspace replaces its shell, as in the application. */
export function testWindow(options: TestWindowOptions = {}) {
  const { sessions = {}, directory = "/a", hash = "", search = "", storage = {}, bridge = {}, refused = [] } = options;
  const page = testPage({ hash, storage, bridge });
  const shellPage = createShellPage();
  const listeners = new Set<() => void>();
  const instances: ReturnType<EngineRuntime["store"]["get"]>["instances"] = {};
  const gone = new Set<string>();
  for (const [workspace, ids] of Object.entries(sessions)) {
    const instance = createEngineInstance();
    instance.hydration = "ready";
    instance.sessions = ids.map((id) => sessionRecord(workspace, id));
    instances[workspace] = instance;
  }
  const change = () => {
    for (const listener of [...listeners]) listener();
  };
  const instanceOf = (workspace: string) => {
    const instance = instances[workspace] ?? createEngineInstance();
    instance.hydration = "ready";
    instances[workspace] = instance;
    return instance;
  };

  // As in a browser: a new entry removes those ahead of it, and a step is reported by two events, each in a task of its
  // own.
  const location = { hash, search, pathname: "/index.html" };
  const moveTo = (url: string | URL | null | undefined) => {
    const next = new URL(url ?? "", `file://${location.pathname}${location.search}`);
    Object.assign(location, { hash: next.hash, search: next.search });
    return next.hash;
  };
  const entries = [hash];
  let at = 0;
  const events = new EventTarget();
  const routeWindow = {
    location,
    history: {
      pushState: (_state: unknown, _title: string, url?: string | URL | null) => {
        at += 1;
        entries.splice(at, entries.length, moveTo(url));
      },
      replaceState: (_state: unknown, _title: string, url?: string | URL | null) => {
        entries[at] = moveTo(url);
      },
    },
    addEventListener: (type: string, listener: () => void) => events.addEventListener(type, listener),
    removeEventListener: (type: string, listener: () => void) => events.removeEventListener(type, listener),
  };

  const deletions: { resolve: () => void; reject: (error: Error) => void }[] = [];
  const runtime = {
    store: { get: () => ({ instances }), subscribe: () => () => {}, version: 0 },
    transport: {
      ...page.engine,
      fetch: async (url: string | URL) => {
        const id = new URL(url).pathname.split("/").at(-1) ?? "";
        if (gone.has(id)) return Response.json({ name: "NotFoundError", data: {} }, { status: 404 });
        return Response.json(sessionRecord(currentWorkspaceDirectory, id));
      },
    },
    api: { listSessions: async (workspace: string) => instanceOf(workspace).sessions },
    actions: {
      selectSessionHistory: () => {},
      hydrateSession: async () => {},
      upsertSession(workspace: string, session: SessionInfo) {
        instanceOf(workspace).sessions.push(session);
        change();
      },
      async createSession(workspace: string) {
        const session = sessionRecord(workspace, `ses_new${++created}`);
        instanceOf(workspace).sessions.push(session);
        change();
        return session;
      },
      deleteSession: (workspace: string, id: string) =>
        new Promise<void>((resolve, reject) => {
          deletions.push({
            resolve() {
              const instance = instanceOf(workspace);
              instance.sessions = instance.sessions.filter((session) => session.id !== id);
              resolve();
              change();
            },
            reject,
          });
        }),
    },
    // Only what the shell uses is there.
  } as unknown as EngineRuntime;

  let switches = 0;
  let wanted: string | undefined;
  let unmount = () => {};
  const changeDirectory = async (target?: string) => {
    switches += 1;
    wanted = target;
    const mine = switches;
    await new Promise<void>((resolve) => {
      page.clock.after(10, resolve);
    });
    if (mine !== switches || !target || refused.includes(target)) return false;
    if (target !== currentWorkspaceDirectory) {
      unmount();
      setCurrentWorkspace(target, false);
      instanceOf(target);
      mount();
    }
    return true;
  };

  const mounted = {} as ShellRoads;
  const mount = () => {
    const shell = createShellRoads({
      page: shellPage,
      directory: currentWorkspaceDirectory,
      runtime,
      changes: {
        subscribe(listener) {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      },
      changeDirectory,
      cancelSwitch: () => {
        switches += 1;
      },
      bridge,
      timers: page.clock,
      window: routeWindow,
      askForPath: () => {},
      closeWorkbench: () => {},
    });
    Object.assign(mounted, shell);
    unmount = shell.start();
  };
  setCurrentWorkspace(directory, false);
  mount();
  onTestFinished(() => unmount());

  return {
    page,
    mounted,
    /** The window's history, and where in it the window is. */
    get steps() {
      return { entries: [...entries], at };
    },
    location,
    deletions,
    gone,
    /** Lets all that is under way end. */
    async settle(ms = 100) {
      await page.clock.advance(ms);
      await settle();
    },
    /** Steps in the history: back with a negative number. */
    async go(steps: number) {
      at += steps;
      location.hash = entries[at] ?? "";
      events.dispatchEvent(new Event("popstate"));
      await settle();
      events.dispatchEvent(new Event("hashchange"));
      await page.clock.advance(100);
      await settle();
    },
    signInAgain() {
      unmount();
      mount();
    },
    /** Presses "Retry" on the notice of a switch that failed. */
    retrySwitch: () => changeDirectory(wanted),
    /** What the user sees. */
    get shown() {
      const { view, selectedSessionID, openProjects } = mounted.context.state.getSnapshot();
      return { directory: currentWorkspaceDirectory, view, session: selectedSessionID, tabs: openProjects };
    },
    changeList(workspace: string, edit: (sessions: SessionInfo[]) => SessionInfo[]) {
      const instance = instanceOf(workspace);
      instance.sessions = edit(instance.sessions);
      change();
    },
  };
}
