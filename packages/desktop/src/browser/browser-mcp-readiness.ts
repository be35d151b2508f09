import { randomBytes } from "node:crypto";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { type BrowserMcpReadinessSnapshot, CHANNELS } from "@ostrel/protocol/bridge";
import { validSessionID } from "@ostrel/protocol/bridge-input";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { Shell, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { type WindowBindings, windowRecords } from "../ipc/window-binding";
import type { EngineAddress } from "../util/http";
import type { BrowserGuests } from "./browser-guests";
import {
  BROWSER_MCP_PRIMARY_TARGET,
  type BrowserMcpServer,
  type BrowserMcpServerRegistration,
  type BrowserRequestSource,
  type BrowserToolRequest,
  createBrowserMcpServer,
} from "./browser-mcp";
import { executeBrowserMcpRequest, type ToolResult } from "./browser-mcp-adapter";
import { createBrowserMcpReadiness, withBrowserMcpEngineEnvironment } from "./browser-mcp-registration";

const SESSION_CHECK_TIMEOUT_MS = 1_000;
const NO_LONGER_ACTIVE = "Browser Use source conversation is no longer active";

interface SessionCheckWaiter {
  readonly ownerID: number;
  settle(active: boolean): void;
}

/** Lets the engine drive the built-in browser, for the conversation that is on screen and for no other. */
export function createBrowserMcpIntegration(parts: {
  readonly shell: Pick<Shell, "windows">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly guests: Pick<BrowserGuests, "activeBrowserID" | "sessionOf" | "waitForBrowserGuest" | "executeBrowserUse">;
  readonly version: string;
  /** The engine that the host owns, once it is ready. */
  readonly ownedEngine: () => EngineAddress | null;
  /** True for an engine of the host's own, ready or not. */
  readonly isEngineOwned: () => boolean;
  readonly platform?: string;
  readonly timers?: Timers;
}) {
  const { shell, events, trust, bindings, guests, platform = process.platform, timers = systemTimers } = parts;
  const browserSessionCheckWaiters = new Map<string, SessionCheckWaiter>();
  /**
   * The tab that the agent of each session used last. It goes on there when none of the session's tabs is on screen.
   */
  const agentTabs = windowRecords(events, () => new Map<string, string>());
  let running: { readonly server: BrowserMcpServer; readonly registration: BrowserMcpServerRegistration } | null = null;

  const browserMcpReadiness = createBrowserMcpReadiness({
    onState: (snapshot) => trust.broadcast(CHANNELS.onBrowserMcpState, snapshot),
    timers,
  });

  events.on("windowForgotten", ({ pageId }) => {
    for (const waiter of [...browserSessionCheckWaiters.values()]) {
      if (waiter.ownerID === pageId) waiter.settle(false);
    }
  });

  /** The engine doesn't say which window it means, so only one may be open. */
  function browserMcpWindow(target: number): Window {
    if (target !== BROWSER_MCP_PRIMARY_TARGET) throw new Error("invalid Ostrel browser MCP target");
    const [window, other] = shell.windows.all().filter(trust.isTrustedOstrelWindow);
    if (!window) throw new Error("Orvane has no active window");
    if (other) throw new Error("Browser Use currently requires a single Orvane window");
    return window;
  }

  /** Asks the page whether it shows this very conversation. Silence means no. */
  function confirmRendererSession(window: Window, sessionID: string): Promise<boolean> {
    const requestID = randomBytes(16).toString("hex");
    return new Promise((resolve) => {
      const cancelTimer = timers.after(SESSION_CHECK_TIMEOUT_MS, () => settle(false));
      const settle = (active: boolean) => {
        if (!browserSessionCheckWaiters.delete(requestID)) return;
        cancelTimer();
        resolve(active);
      };
      browserSessionCheckWaiters.set(requestID, { ownerID: window.page.id, settle });
      trust.sendTo(window, CHANNELS.onBrowserUseSessionCheck, { requestID, sessionID });
    });
  }

  async function executeBrowserMcpUse(
    target: number,
    request: BrowserToolRequest,
    source: BrowserRequestSource,
  ): Promise<ToolResult> {
    const window = browserMcpWindow(target);
    const ownerID = window.page.id;
    const { sessionID, messageID, callID } = source;
    const isNamed = typeof messageID === "string" && messageID.startsWith("msg_") && typeof callID === "string";
    if (!validSessionID(sessionID) || !isNamed || callID === "") {
      throw new Error("Browser Use source conversation is missing");
    }
    const isShown = () => bindings.get(ownerID)?.session === sessionID;
    if (!(await confirmRendererSession(window, sessionID)) || !isShown()) {
      throw new Error("Browser Use requires its source conversation to be active");
    }
    request.signal.throwIfAborted();
    const lastTabs = agentTabs.get(ownerID);
    const last = lastTabs.get(sessionID);
    const browserID =
      guests.activeBrowserID(ownerID, sessionID) ??
      // The agent's last tab may have been closed or have crashed since.
      (last && guests.sessionOf(ownerID, last) === sessionID ? last : agentBrowserID(ownerID));
    lastTabs.set(sessionID, browserID);
    trust.sendTo(window, CHANNELS.onBrowserUseOpenRequested, { browserID, sessionID });
    await guests.waitForBrowserGuest(ownerID, browserID);
    const checkSource = () => {
      if (!isShown() || guests.sessionOf(ownerID, browserID) !== sessionID) throw new Error(NO_LONGER_ACTIVE);
    };
    if (!(await confirmRendererSession(window, sessionID))) throw new Error(NO_LONGER_ACTIVE);
    checkSource();
    return executeBrowserMcpRequest({
      ownerID,
      browserID,
      request,
      platform,
      async use(owner, input) {
        request.signal.throwIfAborted();
        checkSource();
        return guests.executeBrowserUse(owner, input);
      },
    });
  }

  async function prepareBrowserMcpIntegration(): Promise<BrowserMcpServerRegistration> {
    if (running) return running.registration;
    const server = createBrowserMcpServer({
      version: parts.version,
      execute: executeBrowserMcpUse,
      logger: (error, operation) => console.error(`${operation}:`, error),
    });
    try {
      await server.start();
      const registration = server.configForWindow(BROWSER_MCP_PRIMARY_TARGET);
      running = { server, registration };
      return registration;
    } catch (error) {
      await server.stop().catch(() => {}); // it may never have started
      throw error;
    }
  }

  async function verifyBrowserMcpIntegration(reconnect: boolean): Promise<boolean> {
    const engine = parts.ownedEngine();
    if (!running || !engine) return false;
    const { name } = running.registration;
    return browserMcpReadiness.start({ engine, directory: bindings.defaultWorkspace, name, reconnect });
  }

  const verifyInBackground = () => {
    verifyBrowserMcpIntegration(false).catch((error: unknown) => console.error("browser MCP check failed:", error));
  };

  return {
    /** What the engine's start and its recovery call. */
    engineSupport: {
      async prepare(env: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
        return withBrowserMcpEngineEnvironment({ env, registration: await prepareBrowserMcpIntegration() });
      },
      async stop(): Promise<void> {
        browserMcpReadiness.reset();
        const stopped = running;
        running = null;
        await stopped?.server.stop().catch(() => {}); // nothing depends on its end
      },
      verify() {
        if (running && shell.windows.all().some(trust.isTrustedOstrelWindow)) verifyInBackground();
      },
      fail: () => browserMcpReadiness.fail(),
      unsupported: () => browserMcpReadiness.unsupported(),
    },

    /** Called when a page has got the engine's address: checks whether the engine reaches the browser's server. */
    serverRecordGiven(): void {
      if (parts.ownedEngine() && browserMcpReadiness.getSnapshot().status === "preparing") verifyInBackground();
    },

    lastWindowClosed(): void {
      if (parts.isEngineOwned()) browserMcpReadiness.reset();
      else browserMcpReadiness.unsupported();
    },

    handlers: {
      getBrowserMcpState: (): BrowserMcpReadinessSnapshot => browserMcpReadiness.getSnapshot(),
      async retryBrowserMcp({ window }: PageRequest): Promise<BrowserMcpReadinessSnapshot | undefined> {
        if (parts.ownedEngine() && running) await verifyBrowserMcpIntegration(true);
        return window.alive ? browserMcpReadiness.getSnapshot() : undefined;
      },
      browserSessionCheckResult({ window }: PageRequest, input: unknown): boolean {
        const { requestID, active } = asPlainRecord(input) ?? {};
        const waiter = typeof requestID === "string" ? browserSessionCheckWaiters.get(requestID) : undefined;
        if (waiter?.ownerID !== window.page.id) return false;
        waiter.settle(active === true);
        return true;
      },
    },
  };
}

function agentBrowserID(ownerID: number): string {
  return `browser:agent-${ownerID}-${randomBytes(12).toString("hex")}`;
}
