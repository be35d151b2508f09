import { useCallback, useEffect, useRef, useState } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { useLatest } from "../../ui/hooks";
import { onPageEvent } from "../../util/pageEvents";
import { logoutAccount } from "./logout";

/** Tells the shell whether a sign-out is running: the event's `detail` is that flag. */
function reportBusy(isBusy: boolean): void {
  window.dispatchEvent(new CustomEvent("ostrel:file-menu-logout-busy", { detail: isBusy }));
}

export interface LogoutOptions {
  readonly directory: string;
  readonly sessionID: string | null | undefined;
  /** There is an account to sign out. */
  readonly enabled: boolean;
  readonly onDone: () => void;
  readonly onFailed: () => void;
}

export interface Logout {
  readonly busy: boolean;
  readonly failed: boolean;
  readonly run: () => void;
}

/**
 * Signs out from the account menu and from the File menu. When the window goes to another workspace, it stops waiting
 * for a sign-out that is running.
 */
export function useLogout(options: LogoutOptions): Logout {
  const runtime = useRuntime();
  const { directory } = options;
  const latest = useLatest(options);
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  const running = useRef<object>(undefined);

  // A sign-out belongs to its workspace: it is forgotten when the window goes to another one.
  useEffect(() => {
    const reset = () => {
      running.current = undefined;
      reportBusy(false);
    };
    setBusy(false);
    setFailed(false);
    reset();
    return reset;
  }, [runtime, directory]);

  const run = useCallback(async () => {
    const { enabled, sessionID, directory: place } = latest.current;
    // Two requests to sign out may come before the view shows that the first one runs.
    if (!enabled || running.current) return;
    const mine = {};
    running.current = mine;
    reportBusy(true);
    setBusy(true);
    setFailed(false);
    const isDone = await logoutAccount(runtime, place, sessionID).then(
      () => true,
      () => false,
    );
    if (running.current !== mine) return;
    running.current = undefined;
    setBusy(false);
    reportBusy(false);
    if (isDone) {
      latest.current.onDone();
    } else {
      setFailed(true);
      latest.current.onFailed();
    }
  }, [runtime, latest]);

  useEffect(() => onPageEvent("ostrel:file-menu-logout", () => void run()), [run]);
  return { busy, failed, run: () => void run() };
}
