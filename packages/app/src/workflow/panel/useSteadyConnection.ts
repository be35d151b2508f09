import { useEffect, useState } from "react";
import type { WorkflowConnection } from "../model/connection";

/** Shorter gaps, like that of each command, aren't worth a word. */
const GAP_MS = 500;
/** As long a connection has to hold before it counts as back. */
const HOLD_MS = 1_000;

const LOST: ReadonlySet<WorkflowConnection> = new Set(["reconnecting", "disconnected", "sync-failed"]);

/** The connection as a view shows it: notices and marks don't flicker with each attempt. */
export function useSteadyConnection(connection: WorkflowConnection): WorkflowConnection {
  const [shown, setShown] = useState(connection);
  const isGap = shown === "synced" && (connection === "connecting" || LOST.has(connection));
  const isBack = LOST.has(shown) && (connection === "connecting" || connection === "synced");
  const waitMs = isGap ? GAP_MS : isBack ? HOLD_MS : 0;
  useEffect(() => {
    const timer = setTimeout(() => setShown(connection), waitMs);
    return () => clearTimeout(timer);
  }, [connection, waitMs]);
  return waitMs === 0 ? connection : shown;
}
