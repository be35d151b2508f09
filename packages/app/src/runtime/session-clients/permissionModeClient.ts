import { systemTimers, type Timers, withTimeout } from "@ostrel/protocol/async";
import { ApiResponseError, detectSessionNotFound, engineRequest } from "../../util/engineHttp";
import type { EngineClient } from "../wire/engineClient";
import type { EngineTransport } from "../wire/transport";

const PERMISSION_REQUEST_TIMEOUT_MS = 8000;

export interface PermissionModeClient {
  /** Take the place of the engine client's own. */
  readonly methods: Pick<EngineClient, "getAutoMode" | "setAutoMode" | "setTrustMode">;
  dispose(): void;
}

/** Reads and sets auto and trust mode. Prompts wait for these answers, so they must come soon or fail. */
export function createPermissionModeClient(
  transport: EngineTransport,
  timers: Timers = systemTimers,
): PermissionModeClient {
  const disposal = new AbortController();

  async function request(
    directory: string,
    sessionID: string,
    route: "auto-mode" | "trust-mode",
    active?: boolean,
  ): Promise<unknown> {
    const path = `/session/${encodeURIComponent(sessionID)}/${route}`;
    return withTimeout(
      async (signal) => {
        const response = await engineRequest(transport, path, {
          directory,
          signal,
          ...(active !== undefined && { method: "POST", body: { active } }),
        });
        signal.throwIfAborted();
        if (!response.ok) throw await responseError(response, signal);
        if (response.status === 204) return undefined;
        try {
          return await response.json();
        } catch {
          signal.throwIfAborted();
          throw new Error("Invalid permission response");
        }
      },
      {
        timeoutMs: PERMISSION_REQUEST_TIMEOUT_MS,
        signal: disposal.signal,
        timers,
        reason: () => new DOMException("Permission request timed out", "TimeoutError"),
      },
    );
  }

  return {
    methods: {
      getAutoMode: (directory, sessionID) => request(directory, sessionID, "auto-mode"),
      setAutoMode: (directory, sessionID, active) => request(directory, sessionID, "auto-mode", active),
      setTrustMode: (directory, sessionID, active) => request(directory, sessionID, "trust-mode", active),
    },
    dispose: () => disposal.abort(new DOMException("Permission request cancelled", "AbortError")),
  };
}

/** Tells a session that is gone from a route that this engine doesn't have. */
async function responseError(response: Response, signal: AbortSignal): Promise<ApiResponseError> {
  if (response.status !== 404) return new ApiResponseError(response.status);
  try {
    return new ApiResponseError(404, detectSessionNotFound(await response.text()));
  } catch {
    signal.throwIfAborted();
    return new ApiResponseError(404);
  }
}
