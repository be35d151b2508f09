import type { Server } from "node:http";
import { join } from "node:path";
import { createAccount, SIGN_IN_PATH } from "./account";
import { browserTools, readBrowserServer } from "./browser";
import { catalogueRoutes } from "./catalogue";
import { createChanges } from "./changes";
import { createControl, type TestOptions } from "./control";
import { createConversation } from "./conversation";
import { fileRoutes } from "./files";
import { historyRoutes } from "./history";
import { createGuard, createRouter, STREAMED } from "./http";
import { createEventHub } from "./hub";
import { memoryRoutes, memoryTool } from "./memory";
import { createPlayer } from "./player";
import { projectRoutes } from "./projects";
import { createRequests } from "./requests";
import { createEngineServer } from "./server";
import { sessionRoutes } from "./sessions";
import { createSettings } from "./settings";
import { createShells } from "./shells";
import { specTool } from "./specs";
import { createStore, ENGINE_VERSION } from "./store";
import { createTasks } from "./tasks";
import { createTerminals } from "./terminals";
import { createTools } from "./tools";
import { createTurns, type Turns } from "./turns";
import { createFolderWatch } from "./watch";
import { createWorkflows } from "./workflow";

export interface EngineOptions {
  home: string;
  password: string | undefined;
  /** The host's browser server, as its environment variable gives it. */
  browser: string | undefined;
  /** Set when the program runs for tests. */
  test: TestOptions | undefined;
}

export interface Engine {
  server: Server;
  /** Whether a turn is under way that can go on without the user. */
  isBusy(): boolean;
  /** Ends everything it started and writes what isn't written yet. */
  close(): Promise<void>;
}

/** Puts the parts together. Turns need the player, and the player starts turns of subagents. */
export function createEngine({ home, password, browser, test }: EngineOptions): Engine {
  const folder = join(home, ".local", "share", "orvane", "standin");
  const browserServer = readBrowserServer(browser);
  const guard = createGuard(password);
  const hub = createEventHub();
  const store = createStore(join(folder, "sessions"), hub);
  const settings = createSettings(folder);
  const control = test && createControl(store, folder);
  const shells = createShells(store, hub);
  const watch = createFolderWatch(hub);
  const changes = createChanges(hub, watch);
  const terminals = createTerminals(hub, guard);
  const account = createAccount(store, hub, settings);

  const requests = createRequests(store, hub, (session, { text, metadata }) => {
    const byUser = metadata.source === "user";
    turns.post(session, {
      parts: [{ type: "text", text, metadata, ...(byUser ? {} : { synthetic: true }) }],
      info: { turn: "continuation" },
      steps: [{ say: byUser ? "Thank you, I go on with your answer." : "I go on with the defaults." }],
    });
  });
  const turns: Turns = createTurns({
    store,
    hub,
    play: (turn) => player.play(turn),
    withdrawRequests: requests.withdraw,
    onEnd: (...ended) => conversation.onTurnEnd(...ended),
  });
  const tasks = createTasks({ store, hub, turns, requests });
  const workflows = createWorkflows({ store, hub, turns });
  const conversation = createConversation({ store, hub, turns, setSignedIn: account.setSignedIn });
  const player = createPlayer({
    store,
    hub,
    requests: {
      ...requests,
      permission: (session, ...asked) => workflows.showAsking(session, requests.permission(session, ...asked)),
    },
    turns,
    tools: {
      ...createTools(store, hub, shells, watch),
      ...browserTools(browserServer),
      spec: specTool,
      memories_note: memoryTool(settings),
    },
    takeSteps: (session) => control?.takeSteps(session),
    delegate: tasks.delegate,
    startWorkflow: workflows.start,
  });

  const router = createRouter();
  router.add({
    "GET /global/health": () => ({
      healthy: true,
      version: test?.version ?? ENGINE_VERSION,
      capabilities: { delegationPreferences: { schemaVersion: 1 } },
    }),
    "GET /global/event": ({ response }) => {
      hub.attach(response);
      return STREAMED;
    },
  });
  const parts = [requests, shells, terminals, account, tasks, workflows, conversation, ...(control ? [control] : [])];
  for (const { routes } of parts) router.add(routes);
  if (control) router.add(workflows.testRoutes);
  router.add(sessionRoutes(store, turns, shells));
  router.add(historyRoutes(store, hub, turns));
  router.add(projectRoutes(store, watch));
  router.add(fileRoutes());
  router.add(changes.routes);
  router.add(catalogueRoutes(home, settings, browserServer?.name));
  router.add(memoryRoutes(store, settings));

  const server = createEngineServer({ router, guard, control, isOpen: (path) => path.startsWith(SIGN_IN_PATH) });
  server.on("upgrade", terminals.connect);

  return {
    server,
    isBusy() {
      const busy = [...store.sessions.values()].filter(turns.isBusy);
      const asking = new Set(busy.filter(requests.isWaiting).map(store.root));
      return busy.some((session) => !asking.has(store.root(session)));
    },
    async close() {
      server.close();
      hub.close();
      terminals.endAll();
      await Promise.all([changes.end(), shells.endAll(), store.flush()]);
      server.closeAllConnections();
    },
  };
}
