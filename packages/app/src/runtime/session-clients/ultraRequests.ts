import { type Timers, withTimeout } from "@ostrel/protocol/async";
import { isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, engineRequest, readEngineJsonStrict } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

/** The engine that first had Ultra mode. */
const ULTRA_MIN_ENGINE_VERSION = [3, 3, 20] as const;

export class UltraProtocolError extends Error {
  override readonly name = "UltraProtocolError";

  constructor(message = "Ultra 接口返回了无效状态") {
    super(message);
  }
}

export class UltraUnsupportedError extends Error {
  override readonly name = "UltraUnsupportedError";
  readonly version: string;

  constructor(version: string) {
    super(`当前引擎 ${version} 不支持 Ultra`);
    this.version = version;
  }
}

export class UltraTimeoutError extends Error {
  override readonly name = "UltraTimeoutError";
  override readonly message = "Ultra 请求超时，请刷新状态后重试";
}

export const ultraCancelled = (): DOMException => new DOMException("Ultra 请求已取消", "AbortError");

/** The value of a tree, with its root. */
export interface UltraReply {
  readonly sessionID: string;
  readonly enabled: boolean;
}

/** Reads the value, or sets it when `enabled` is given. */
export type UltraExchange = (
  directory: string,
  sessionID: string,
  signal: AbortSignal,
  enabled?: boolean,
) => Promise<UltraReply>;

export function createUltraExchange(transport: EngineTransport, timeoutMs: number, timers: Timers): UltraExchange {
  async function request(path: string, directory: string, caller: AbortSignal, enabled?: boolean): Promise<unknown> {
    if (caller.aborted) throw ultraCancelled();
    return withTimeout(
      async (signal) => {
        const response = await engineRequest(transport, path, {
          directory,
          signal,
          ...(enabled !== undefined && { method: "POST", body: { enabled } }),
        });
        try {
          return await readEngineJsonStrict(response);
        } catch (error) {
          throw error instanceof SyntaxError ? new UltraProtocolError("Ultra 接口未返回有效 JSON") : error;
        }
      },
      { timeoutMs, signal: caller, timers, reason: () => new UltraTimeoutError() },
    ).catch((error: unknown) => {
      throw caller.aborted ? ultraCancelled() : error;
    });
  }

  /** A 404 may mean that the session is gone, or that the engine is too old. */
  async function explainMissing(directory: string, sessionID: string, signal: AbortSignal): Promise<void> {
    const session = await request(`/session/${encodeURIComponent(sessionID)}`, directory, signal);
    if (!isPlainRecord(session) || session["id"] !== sessionID) {
      throw new UltraProtocolError("无法确认 Ultra 请求所属会话");
    }
    const health = await request("/global/health", "", signal);
    if (!isPlainRecord(health) || health["healthy"] !== true) return;
    const { version } = health;
    if (typeof version === "string" && isEngineBelowUltraVersion(version)) throw new UltraUnsupportedError(version);
  }

  return async (directory, sessionID, signal, enabled) => {
    let reply: unknown;
    try {
      reply = await request(`/session/${encodeURIComponent(sessionID)}/ultra`, directory, signal, enabled);
    } catch (error) {
      if (error instanceof ApiResponseError && error.status === 404) {
        await explainMissing(directory, sessionID, signal);
      }
      throw error;
    }
    if (!isPlainRecord(reply) || !isNonBlankText(reply["sessionID"]) || typeof reply["enabled"] !== "boolean") {
      throw new UltraProtocolError();
    }
    if (enabled !== undefined && reply["enabled"] !== enabled) {
      throw new UltraProtocolError("引擎未确认请求的 Ultra 状态");
    }
    return Object.freeze({ sessionID: reply["sessionID"], enabled: reply["enabled"] });
  };
}

/** A text that isn't a version of three numbers doesn't count as below. */
export function isEngineBelowUltraVersion(version: string): boolean {
  const match = /^v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/.exec(version);
  if (!match) return false;
  const numbers = match.slice(1).map(Number);
  const different = ULTRA_MIN_ENGINE_VERSION.findIndex((wanted, index) => numbers[index] !== wanted);
  return different >= 0 && (numbers[different] ?? 0) < (ULTRA_MIN_ENGINE_VERSION[different] ?? 0);
}
