/** Outcomes that the page reports to the host. A report never fails and never says what an operation was about. */
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { ClientDiagnosticEvent, ClientOperation, ClientResult } from "@ostrel/protocol/client-diagnostic-schema";
import { getDesktopBridge } from "./bridge";

export interface ClientDiagnosticRecord
  extends Pick<ClientDiagnosticEvent, "id" | "occurredAt" | "sessionID" | "status" | "recoveryOf" | "requestID"> {
  operation: ClientOperation;
  result: ClientResult;
  /** Codes that the host doesn't know become "UNKNOWN_ERROR". */
  code: string;
  durationMs?: number;
}

const OWNER_REFRESH_MS = 30_000;

let currentOwner: string | null = null;

/**
 * Pseudonym of the signed-in account, or null. Note it when an operation begins and pass it on with its report: the
 * report belongs to that account, even if another one has signed in since.
 */
export function currentDiagnosticOwner(): string | null {
  return currentOwner;
}

export async function refreshDiagnosticOwner(): Promise<void> {
  try {
    const context = await getDesktopBridge()?.diagnosticContext?.();
    if (context) currentOwner = context.enabled ? context.owner : null;
  } catch {
    // If the account can't be read, the last known one stays.
  }
}

export function reportClientDiagnostic(record: ClientDiagnosticRecord, owner: string | null = currentOwner): void {
  const ignore = () => {};
  try {
    getDesktopBridge()
      ?.reportDiagnostic?.({ ...record, owner })
      .catch(ignore);
  } catch {
    // A report must never disturb what it reports about.
  }
}

export function reportClientError(operation: ClientOperation, code = "JS_ERROR"): void {
  reportClientDiagnostic({ id: crypto.randomUUID(), occurredAt: Date.now(), operation, code, result: "error" });
}

/** Reports uncaught errors, and keeps the owner up to date. Returns the function that ends both. */
export function installRendererDiagnostics(timers: Timers = systemTimers): () => void {
  if (!getDesktopBridge()?.reportDiagnostic) return () => {};
  let stopTimer = () => {};
  const refresh = () => {
    stopTimer = timers.after(OWNER_REFRESH_MS, refresh);
    void refreshDiagnosticOwner();
  };
  const report = () => reportClientError("renderer.unhandled");
  refresh();
  window.addEventListener("error", report);
  window.addEventListener("unhandledrejection", report);
  return () => {
    stopTimer();
    window.removeEventListener("error", report);
    window.removeEventListener("unhandledrejection", report);
  };
}
