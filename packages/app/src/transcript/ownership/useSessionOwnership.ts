import { useLayoutEffect, useState } from "react";
import { createSessionOwnershipController, type SessionOwnershipController } from "../../composer/queue/sessionDriver";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { directorySessionKey } from "../../util/ids";
import { perOwner } from "../../util/store";

const REFRESH_INTERVAL_MS = 2000;

/** How each session was last seen, to notice when another process has changed it. */
const lastViews = perOwner<EngineRuntime, Map<string, { readonly isForeign: boolean; readonly epoch: number }>>(
  () => new Map(),
);

export interface OwnershipView {
  readonly controller: SessionOwnershipController | undefined;
  readonly readOnly: boolean;
}

/** Holds the session for this window while its conversation is shown. Only one process may drive a session. */
export function useSessionOwnership(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  enabled: boolean,
): OwnershipView {
  const [controller, setController] = useState<SessionOwnershipController>();
  const [readOnly, setReadOnly] = useState(false);
  useLayoutEffect(() => {
    if (!enabled || sessionID === "") return;
    const own = createSessionOwnershipController(runtime, directory, sessionID);
    const views = lastViews(runtime);
    const key = directorySessionKey(directory, sessionID);
    const follow = () => {
      const { phase, value } = own.getSnapshot();
      // The last answer holds until the next one: the composer must not disappear for a moment.
      if (phase === "checking") return;
      setReadOnly(phase === "error" || (phase === "ready" && value?.owned !== true));
      if (phase !== "ready" || !value) return;
      const { owned, available, epoch } = value;
      const known = views.get(key);
      const isBack = known?.isForeign === true && (owned || available);
      // Another process may have added messages meanwhile.
      if (isBack || (owned && known !== undefined && known.epoch !== epoch)) {
        runtime.actions.hydrateSession(directory, sessionID).catch(() => {});
      }
      views.set(key, { isForeign: !owned && !available, epoch });
    };
    const refresh = () => {
      if (!document.hidden && own.getSnapshot().phase !== "unsupported") own.refresh();
    };
    const unsubscribe = own.subscribe(follow);
    const timer = setInterval(refresh, REFRESH_INTERVAL_MS);
    window.addEventListener("focus", refresh);
    setController(own);
    own.attach();
    return () => {
      unsubscribe();
      clearInterval(timer);
      window.removeEventListener("focus", refresh);
      own.dispose();
      setController(undefined);
      setReadOnly(false);
    };
  }, [runtime, directory, sessionID, enabled]);
  return { controller, readOnly };
}
