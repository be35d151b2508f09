import { useEffect, useRef, useState } from "react";
import { useAuthStatus } from "../../runtime/account/authStatus";
import { useOptionalRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { type AccountReadScope, accountOwnerKey, getAccountReadScope } from "./accountReads";
import { type ModelQuotaView, nextQuotaDay, quotaDayOf, recheckQuotaDay, unavailableQuota } from "./quota";
import { createModelQuotaReader, quotaFailureReason } from "./quotaReader";

const POLL_MS = 30_000;

interface LoadedQuota {
  readonly owner: string;
  readonly scope: AccountReadScope;
  readonly view: ModelQuotaView;
  readonly loading: boolean;
  readonly fetched: boolean;
}

export interface ModelQuota {
  readonly view: ModelQuotaView;
  /** Nothing has come yet. */
  readonly loading: boolean;
  readonly refreshing: boolean;
  readonly refresh: (() => void) | undefined;
}

const MISSING = unavailableQuota("missing");

/** The quota of the account that the window uses, kept fresh while the page is visible. */
export function useModelQuota(): ModelQuota {
  const runtime = useOptionalRuntime();
  const { directory } = useRuntimeBoot();
  const owner = accountOwnerKey(directory, useAuthStatus(directory));
  const scope = runtime ? getAccountReadScope(runtime) : undefined;
  const [day, setDay] = useState(() => quotaDayOf(Date.now()));
  const [refreshes, setRefreshes] = useState(0);
  const [state, setState] = useState<LoadedQuota>();
  const wantsFresh = useRef(false);

  useEffect(() => {
    const timer = setTimeout(() => setDay(quotaDayOf(Date.now())), Math.max(0, nextQuotaDay(day) - Date.now()));
    return () => clearTimeout(timer);
  }, [day]);

  // Each `day` has a quota of its own, and `refreshes` rises when the user asks for it.
  useEffect(() => {
    if (!runtime || !scope) return;
    const reader = createModelQuotaReader(runtime, directory, owner);
    const controller = new AbortController();
    let isRunning = false;
    const load = async () => {
      if (isRunning || document.hidden || !scope.current()) return;
      isRunning = true;
      setState((last) =>
        last?.owner === owner && last.scope === scope
          ? { ...last, view: recheckQuotaDay(last.view), loading: true }
          : { owner, scope, view: MISSING, loading: true, fetched: false },
      );
      const sync = wantsFresh.current;
      wantsFresh.current = false;
      const view = await reader
        .getQuota({ sync, signal: controller.signal })
        .catch((error: unknown) => unavailableQuota(quotaFailureReason(error)));
      isRunning = false;
      if (!controller.signal.aborted && scope.current())
        setState({ owner, scope, view, loading: false, fetched: true });
    };
    void load();
    const interval = setInterval(load, POLL_MS);
    document.addEventListener("visibilitychange", load);
    return () => {
      controller.abort();
      clearInterval(interval);
      document.removeEventListener("visibilitychange", load);
    };
  }, [runtime, scope, directory, owner, day, refreshes]);

  const isValid = state !== undefined && state.owner === owner && state.scope === scope;
  return {
    view: isValid ? recheckQuotaDay(state.view) : MISSING,
    loading: runtime !== null && !(isValid && state.fetched),
    refreshing: isValid && state.loading,
    refresh:
      runtime === null
        ? undefined
        : () => {
            wantsFresh.current = true;
            setRefreshes((count) => count + 1);
          },
  };
}
