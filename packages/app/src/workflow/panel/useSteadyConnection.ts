import { useEffect, useState } from "react";
import type { WorkflowConnection } from "../model/connection";

/** Shorter gaps, such as that of each command, aren't shown. */
const GAP_MS = 500;
/** A connection has to hold this long before it counts as back. */
const HOLD_MS = 1_000;

const LOST: ReadonlySet<WorkflowConnection> = new Set(["reconnecting", "disconnected", "sync-failed"]);

/** The connection as a view shows it: notices and marks don't flicker with each attempt. */
export function useSteadyConnection(connection: WorkflowConnection): WorkflowConnection {
  const [shown, setShown] = useState(connection);
  // An attempt to connect may hang: a lost connection counts as lost until data has come.
  const known = connection === "connecting" && LOST.has(shown) ? shown : connection;
  const isGap = shown === "synced" && (known === "connecting" || LOST.has(known));
  const isBack = LOST.has(shown) && known === "synced";
  const waitMs = isGap ? GAP_MS : isBack ? HOLD_MS : 0;
  useEffect(() => {
    const timer = setTimeout(() => setShown(known), waitMs);
    return () => clearTimeout(timer);
  }, [known, waitMs]);
  return waitMs === 0 ? known : shown;
}
