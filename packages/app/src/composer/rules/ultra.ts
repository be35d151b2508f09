import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import { inLanguage, translate, translatePhrase } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { UltraUnsupportedError } from "../../runtime/session-clients/ultraRequests";
import { EngineError } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";

/** Ultra mode as a view shows it. */
export interface UltraModeState {
  readonly enabled: boolean;
  readonly loading: boolean;
  readonly pending: boolean;
  readonly supported: boolean;
  /** Empty when there is none. */
  readonly error: string;
  readonly set: (enabled: boolean) => void;
  readonly refresh: () => void;
}

/** Why Ultra mode couldn't be read or changed. After a time-out the engine may have changed it. */
export function ultraErrorText(cause: unknown, during: "read" | "change"): string {
  if (cause instanceof UltraUnsupportedError) {
    return inLanguage(cause.message, `The current Engine ${cause.version} does not support Ultra`);
  }
  const { reason, message } = cause instanceof EngineError ? cause : {};
  if (reason === "timeout") return translatePhrase("Ultra 请求超时，请刷新状态后重试");
  if (reason === "unreadable" && message) return translatePhrase(message);
  return translate(during === "read" ? "workflow.ultraUnread" : "workflow.ultraFailed");
}

const ignore = () => {};

/** Without a session the choice is the composer's own, until the first send applies it. */
export function useUltraMode(directory: string, sessionID: string): UltraModeState {
  const { ultra } = useRuntime();
  const owner = directorySessionKey(directory, sessionID);
  const [choice, setChoice] = useState({ owner, enabled: false });
  const snapshot = useSyncExternalStore(ultra.subscribe, () => ultra.getSnapshot(directory, sessionID));
  useEffect(() => (sessionID === "" ? undefined : ultra.acquire(directory, sessionID)), [ultra, directory, sessionID]);
  const set = useCallback(
    (enabled: boolean) => {
      if (sessionID === "") setChoice({ owner, enabled });
      // A failure shows in the snapshot.
      else ultra.set(directory, sessionID, enabled).catch(ignore);
    },
    [ultra, directory, sessionID, owner],
  );
  const refresh = useCallback(() => {
    if (sessionID !== "") ultra.load(directory, sessionID).catch(ignore);
  }, [ultra, directory, sessionID]);
  if (sessionID === "") {
    const enabled = choice.owner === owner && choice.enabled;
    return { enabled, loading: false, pending: false, supported: true, error: "", set, refresh };
  }
  const { status, pending, error } = snapshot;
  return {
    enabled: snapshot.enabled === true,
    loading: status === "idle" || status === "loading",
    pending,
    supported: status !== "unsupported",
    error: error ? ultraErrorText(error.cause, error.during) : "",
    set,
    refresh,
  };
}

/** What the engine has confirmed. */
export async function applyUltraForSession(
  runtime: Pick<EngineRuntime, "ultra">,
  directory: string,
  sessionID: string,
  enabled: boolean,
): Promise<boolean> {
  return (await runtime.ultra.set(directory, sessionID, enabled)).enabled;
}
