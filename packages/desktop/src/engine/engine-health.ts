import type { ChildProcess } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { asPlainRecord } from "@ostrel/protocol/records";
import { type EngineAddress, engineAuthorization, loopbackOrigin, readLimited } from "../util/http";
import { sendSignal } from "../util/process";

/** The first run may have to compile the engine. */
export const ENGINE_START_TIMEOUT_MS = 120_000;
const HEALTH_WAIT_MS = 30_000;
const HEALTH_PROBE_MS = 1_500;
const HEALTH_INTERVAL_MS = 250;
const MAX_START_OUTPUT = 65_536;
const MAX_HEALTH_BYTES = 1_048_576;

function parseLoopbackListeningURL(text: string): string {
  const origin = loopbackOrigin(text);
  if (origin === null) throw new Error("engine reported a non-loopback listening URL");
  return origin;
}

/** Waits for the engine's complete listening line and gives its origin. */
export function waitForEngineStart(child: ChildProcess, timeoutMs = 30_000): Promise<string> {
  return new Promise((resolve, reject) => {
    const decoder = new TextDecoder();
    let output = "";
    const settle = (finish: () => void) => {
      clearTimeout(timer);
      child.stdout?.off("data", onData);
      child.off("error", onError);
      child.off("exit", onExit);
      finish();
    };
    const onData = (chunk: Buffer) => {
      output = (output + decoder.decode(chunk, { stream: true })).slice(-MAX_START_OUTPUT);
      const url = /listening on (https?:\/\/\S+)\r?\n/.exec(output)?.[1];
      if (url === undefined) return;
      try {
        const origin = parseLoopbackListeningURL(url);
        settle(() => resolve(origin));
      } catch (error) {
        settle(() => reject(error));
        sendSignal(child, "SIGTERM");
      }
    };
    const onError = (cause: Error) => settle(() => reject(new Error("engine process failed to spawn", { cause })));
    const onExit = (code: number | null, signal: string | null) =>
      settle(() => reject(new Error(`engine exited early (code ${code}, signal ${signal ?? "none"})`)));
    const timer = setTimeout(() => {
      settle(() => reject(new Error(`engine start timeout (${timeoutMs}ms)`)));
      sendSignal(child, "SIGTERM");
    }, timeoutMs);
    child.stdout?.on("data", onData);
    child.once("error", onError);
    child.once("exit", onExit);
  });
}

export interface EngineHealth {
  readonly ok: boolean;
  readonly version?: string;
}

/** Asks the engine how it is. Never rejects. */
export async function fetchEngineHealth(engine: EngineAddress, timeoutMs = HEALTH_PROBE_MS): Promise<EngineHealth> {
  try {
    const response = await fetch(`${engine.url}/global/health`, {
      headers: engineAuthorization(engine.password),
      redirect: "error",
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) {
      await response.body?.cancel();
      return { ok: false };
    }
    const version = readVersion(await readLimited(response, MAX_HEALTH_BYTES));
    return version === undefined ? { ok: true } : { ok: true, version };
  } catch {
    return { ok: false }; // no answer, or none in time
  }
}

function readVersion(body: Buffer): string | undefined {
  try {
    const version = asPlainRecord(JSON.parse(body.toString("utf8")))?.version;
    return typeof version === "string" ? version : undefined;
  } catch {
    return undefined; // it answers, so it is healthy, whatever it says
  }
}

/**
 * Waits until the engine answers. Once its process has ended no more requests are sent: another program could take its
 * port and get the password.
 */
export async function waitHealthy(engine: EngineAddress, isAlive: () => boolean): Promise<void> {
  const deadline = Date.now() + HEALTH_WAIT_MS;
  while (!(await fetchEngineHealth(engine)).ok) {
    await sleep(HEALTH_INTERVAL_MS);
    if (Date.now() >= deadline || !isAlive()) throw new Error("engine health probe timeout");
  }
}
