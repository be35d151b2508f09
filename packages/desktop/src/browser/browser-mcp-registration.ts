import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { BrowserMcpReadinessSnapshot } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineFetch, readLimited } from "../util/http";
import type { BrowserMcpServerRegistration } from "./browser-mcp";

const CHECK_TIMEOUT_MS = 5_000;
/** An engine that has just started may still be connecting. */
const CHECK_DELAYS_MS = [0, 250, 500, 1_000, 2_000, 4_000];
const MAX_REPLY_BYTES = 1_048_576;

/** The engine's environment, with the browser's server in it: for this run only. */
export function withBrowserMcpEngineEnvironment(parts: {
  readonly env: NodeJS.ProcessEnv;
  readonly registration: BrowserMcpServerRegistration;
}): NodeJS.ProcessEnv {
  const { name, url, token } = parts.registration;
  return { ...parts.env, ORVANE_BROWSER_MCP: JSON.stringify({ name, url, token }) };
}

interface BrowserMcpCheck {
  readonly engine: EngineAddress;
  readonly directory: string;
  /** Name of the browser's server among the engine's connectors. */
  readonly name: string;
  /** Asks the engine to connect anew first. */
  readonly reconnect: boolean;
}

export interface BrowserMcpReadiness {
  getSnapshot(): BrowserMcpReadinessSnapshot;
  /** Asks the engine whether it has reached the server. */
  start(check: BrowserMcpCheck): Promise<boolean>;
  reset(): void;
  fail(): void;
  unsupported(): void;
}

/** Follows whether the engine can drive the browser. It starts nothing and writes no settings. */
export function createBrowserMcpReadiness(parts: {
  readonly onState: (snapshot: BrowserMcpReadinessSnapshot) => void;
  readonly timers?: Timers;
}): BrowserMcpReadiness {
  const { onState, timers = systemTimers } = parts;
  let snapshot: BrowserMcpReadinessSnapshot = { status: "preparing" };
  /** Raised by each check and by each state that is set from outside: results of older checks are ignored. */
  let generation = 0;

  function publish(status: BrowserMcpReadinessSnapshot["status"]): void {
    if (snapshot.status === status) return;
    snapshot = { status };
    onState(snapshot);
  }
  const publishNow = (status: BrowserMcpReadinessSnapshot["status"]) => () => {
    generation += 1;
    publish(status);
  };

  return {
    getSnapshot: () => snapshot,
    async start(check) {
      generation += 1;
      const mine = generation;
      publish("preparing");
      if (check.reconnect) await reconnect(check);
      for (const delay of CHECK_DELAYS_MS) {
        if (delay > 0) await new Promise<void>((resolve) => timers.after(delay, resolve));
        if (mine !== generation) return false;
        const status = await connectorStatus(check);
        if (mine !== generation) return false;
        if (status === "connected") {
          publish("ready");
          return true;
        }
        if (status === "unsupported") {
          publish("unsupported");
          return false;
        }
      }
      publish("error");
      return false;
    },
    reset: publishNow("preparing"),
    fail: publishNow("error"),
    unsupported: publishNow("unsupported"),
  };
}

async function reconnect({ engine, directory, name }: BrowserMcpCheck): Promise<void> {
  try {
    const route = `/mcp/${encodeURIComponent(name)}/connect`;
    const response = await engineFetch(engine, route, { method: "POST", directory, timeoutMs: CHECK_TIMEOUT_MS });
    await response.body?.cancel();
  } catch {
    // A failure doesn't matter: the status check that follows shows whether the engine is connected.
  }
}

async function connectorStatus({ engine, directory, name }: BrowserMcpCheck): Promise<string> {
  try {
    const response = await engineFetch(engine, "/mcp", { directory, timeoutMs: CHECK_TIMEOUT_MS });
    if (!response.ok) {
      await response.body?.cancel();
      return response.status === 404 ? "unsupported" : "unknown";
    }
    const connectors = asPlainRecord(JSON.parse((await readLimited(response, MAX_REPLY_BYTES)).toString("utf8")));
    const connector = connectors && Object.hasOwn(connectors, name) ? asPlainRecord(connectors[name]) : undefined;
    return String(connector?.["status"] ?? "unknown");
  } catch {
    return "unknown"; // the engine is busy, or on its way out
  }
}
