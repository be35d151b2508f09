import { isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { callEngine, EngineError } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

/** The engine that first had Ultra mode. */
const ULTRA_MIN_ENGINE_VERSION = [3, 3, 20] as const;

export class UltraUnsupportedError extends Error {
  override readonly name = "UltraUnsupportedError";
  readonly version: string;

  constructor(version: string) {
    super(`当前引擎 ${version} 不支持 Ultra`);
    this.version = version;
  }
}

const unreadable = (message: string) => new EngineError("unreadable", message);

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

export function createUltraExchange(transport: EngineTransport, timeoutMs: number): UltraExchange {
  /** A 404 may mean that the session is gone, or that the engine is too old. */
  async function explainMissing(directory: string, sessionID: string, signal: AbortSignal): Promise<void> {
    const path = `/session/${encodeURIComponent(sessionID)}`;
    const session = await callEngine(transport, path, { directory, signal, timeoutMs });
    if (!isPlainRecord(session) || session["id"] !== sessionID) throw unreadable("无法确认 Ultra 请求所属会话");
    const health = await callEngine(transport, "/global/health", { signal, timeoutMs });
    if (!isPlainRecord(health) || health["healthy"] !== true) return;
    const { version } = health;
    if (typeof version === "string" && isEngineBelowUltraVersion(version)) throw new UltraUnsupportedError(version);
  }

  return async (directory, sessionID, signal, enabled) => {
    let reply: unknown;
    try {
      reply = await callEngine(transport, `/session/${encodeURIComponent(sessionID)}/ultra`, {
        directory,
        signal,
        timeoutMs,
        ...(enabled !== undefined && { method: "POST", body: { enabled } }),
      });
    } catch (error) {
      if (!(error instanceof EngineError)) throw error;
      if (error.reason === "unreadable") throw unreadable("Ultra 接口未返回有效 JSON");
      if (error.status === 404) await explainMissing(directory, sessionID, signal);
      throw error;
    }
    if (!isPlainRecord(reply) || !isNonBlankText(reply["sessionID"]) || typeof reply["enabled"] !== "boolean") {
      throw unreadable("Ultra 接口返回了无效状态");
    }
    if (enabled !== undefined && reply["enabled"] !== enabled) {
      throw unreadable("引擎未确认请求的 Ultra 状态");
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
