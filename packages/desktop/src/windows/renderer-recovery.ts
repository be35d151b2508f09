import { randomBytes } from "node:crypto";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { Window } from "@ostrel/shell/port";
import { dataPage } from "../util/pages";
import { errorCode } from "../util/paths";
import { createRendererRecoveryController, type RecoveryController } from "./recovery-controller";
import { rendererRecoveryHTML } from "./recovery-page";

const MAX_RENDERER_RECOVERY_ATTEMPTS = 3;
const RENDERER_STABLE_WINDOW_MS = 5_000;
const UNRESPONSIVE_GRACE_MS = 8_000;
const LOAD_ABORTED = -3;
/** Tells the page that it comes back after a failure: then it opens no conversation by itself. */
const RECOVERED = "?recovered";

/**
 * The route that a page is brought back on: its workspace, without the session. A session that exhausted the page's
 * memory would exhaust it again.
 */
export function sessionListHash(hash: unknown): string | null {
  if (typeof hash !== "string") return null;
  return /^#\/[pd]\/[^/]+/.exec(hash)?.[0] ?? null;
}

/** Records a metadata-only event and gives its id, or nothing when none was recorded. */
export type RecordFailure = (operation: string, code: string, fields: Readonly<Record<string, unknown>>) => unknown;

export interface RendererRecoveryParts {
  readonly window: Window;
  /** The entry document's address now, without a route. */
  readonly entryURL: () => string;
  /** Where the window comes back when its present route says nothing. */
  readonly landingHash: string;
  readonly isTrustedRendererURL: (url: unknown) => boolean;
  readonly isTrustedWindow: (window: Window) => boolean;
  readonly isQuitting: () => boolean;
  readonly dropSession: () => void;
  readonly sessionID: () => string | null;
  readonly version: string;
  readonly icon: () => string;
  readonly dark: () => boolean;
  readonly record?: RecordFailure;
  readonly timers?: Timers;
}

export interface RendererRecovery {
  readonly controller: RecoveryController;
  /** Loads a document into the window. Rejects when it can't be shown and nothing else is on its way. */
  load(url: string): Promise<void>;
  /** True while the window shows the recovery page. */
  isShowingPage(): boolean;
  showRendererRecoveryPage(reason: string, target?: string): Promise<boolean>;
  dispose(): void;
}

/**
 * Brings a crashed, hung or unloadable page back: up to three reloads in a row, then a page with a button. A page that
 * stays up for five seconds ends the row.
 */
export function createRendererRecovery(parts: RendererRecoveryParts): RendererRecovery {
  const { window, isQuitting, isTrustedRendererURL, isTrustedWindow, timers = systemTimers } = parts;
  const { page } = window;
  let attempts = 0;
  let failureID: unknown;
  let crashes = 0;
  let isShowingPage = false;
  let isHung = false;
  /** Set while the host waits for the end of a hung process. */
  let onKilled: (() => void) | null = null;
  let cancelReload: (() => void) | null = null;
  let cancelStability: (() => void) | null = null;
  let cancelHangGrace: (() => void) | null = null;

  const controller = createRendererRecoveryController({
    window,
    isTrustedRendererURL,
    load,
    onLoadError(error, target) {
      console.error("Ostrel renderer manual recovery failed:", errorCode(error) || "unknown");
      void showRendererRecoveryPage("reload-failed", target);
    },
  });

  const isAlive = () => window.alive && page.alive;
  const stopReload = () => {
    cancelReload?.();
    cancelReload = null;
  };
  const stopStability = () => {
    cancelStability?.();
    cancelStability = null;
  };
  const endHang = () => {
    isHung = false;
    cancelHangGrace?.();
    cancelHangGrace = null;
  };
  const record = (operation: string, code: string, fields: Readonly<Record<string, unknown>> = {}): unknown => {
    const sessionID = parts.sessionID();
    try {
      return parts.record?.(operation, code, { ...(sessionID === null ? {} : { sessionID }), ...fields });
    } catch {
      return undefined; // a failed record must not stop the recovery
    }
  };

  /** Ignores the failure of a load that another load has replaced or a crash has ended: a reload is planned then. */
  async function load(url: string): Promise<void> {
    const earlier = crashes;
    try {
      await page.load(url);
    } catch (error) {
      await new Promise(setImmediate); // the news of the crash may come after the end of the load
      const isReplaced = errorCode(error) === "ERR_ABORTED" || crashes > earlier;
      if (!isReplaced || !isAlive()) throw error;
    }
  }

  /** A hung process would never load the next document: it is killed first. */
  async function replaceDocument(url: string): Promise<void> {
    if (isHung) {
      await new Promise<void>((resolve) => {
        onKilled = resolve;
        page.kill();
      });
    }
    await load(url);
  }

  function rendererTargetURL(): string {
    let hash: string | null = null;
    try {
      const { url } = page;
      if (isTrustedRendererURL(url)) hash = sessionListHash(new URL(url).hash);
    } catch {
      // A page that is shutting down may have no address any more.
    }
    return `${parts.entryURL()}${RECOVERED}${hash ?? parts.landingHash}`;
  }

  async function showRendererRecoveryPage(reason: string, target?: string): Promise<boolean> {
    if (!isAlive() || isQuitting()) return false;
    stopReload();
    const destination = target ?? rendererTargetURL();
    const nonce = randomBytes(16).toString("hex");
    const documentURL = dataPage(
      rendererRecoveryHTML({ nonce, reason, version: parts.version, icon: readIcon(parts.icon), dark: parts.dark() }),
    );
    controller.arm(documentURL, nonce, destination);
    console.error("Ostrel renderer recovery page shown:", reason);
    isShowingPage = true;
    try {
      await replaceDocument(documentURL);
      return true;
    } catch (error) {
      controller.clear();
      isShowingPage = false;
      console.error("Ostrel renderer recovery page failed to load:", error);
      return false;
    }
  }

  function scheduleRendererRecovery(reason: string): void {
    if (!isAlive() || isQuitting() || cancelReload) return;
    // A page that fails before it counted as stable continues the row of attempts.
    stopStability();
    attempts += 1;
    if (attempts > MAX_RENDERER_RECOVERY_ATTEMPTS) {
      void showRendererRecoveryPage(reason);
      return;
    }
    console.warn(`Ostrel renderer recovery scheduled (attempt ${attempts}): ${reason}`);
    cancelReload = timers.after(Math.min(1500, 250 * attempts), () => {
      cancelReload = null;
      if (!isAlive() || isQuitting()) return;
      parts.dropSession();
      replaceDocument(rendererTargetURL()).catch((error: unknown) => {
        console.error("Ostrel renderer recovery reload failed:", error);
      });
    });
  }

  const stops = [
    page.on("loaded", () => {
      stopReload();
      stopStability();
      endHang();
      if (isTrustedWindow(window)) {
        isShowingPage = false;
        controller.clear();
      }
      cancelStability = timers.after(RENDERER_STABLE_WINDOW_MS, () => {
        cancelStability = null;
        attempts = 0;
        if (failureID === undefined || !isTrustedWindow(window)) return;
        record("renderer.crash", "NONE", { result: "recovered", recoveryOf: failureID });
        failureID = undefined;
      });
    }),
    page.on("failed", ({ code, text, url, mainFrame }) => {
      if (!mainFrame || code === LOAD_ABORTED || !window.alive || isQuitting()) return;
      // Ignored once the recovery page is shown: the report of an earlier load may come late.
      if (controller.documentURL !== null && url !== controller.documentURL) return;
      console.error("Ostrel renderer failed to load:", code, text, url);
      scheduleRendererRecovery(`load-failed:${code}`);
    }),
    page.on("gone", ({ reason }) => {
      endHang();
      if (onKilled) {
        onKilled();
        onKilled = null;
        return;
      }
      if (reason === "clean-exit" || !window.alive || isQuitting()) return;
      crashes += 1;
      failureID = record("renderer.crash", "RENDERER_CRASH") ?? undefined;
      console.error("Ostrel renderer exited unexpectedly:", reason);
      scheduleRendererRecovery(`process-gone:${reason || "unknown"}`);
    }),
    page.on("hung", () => {
      isHung = true;
      failureID = record("renderer.unresponsive", "RENDERER_UNRESPONSIVE") ?? undefined;
      console.warn("Ostrel renderer became unresponsive");
      if (cancelHangGrace || !window.alive) return;
      cancelHangGrace = timers.after(UNRESPONSIVE_GRACE_MS, () => {
        cancelHangGrace = null;
        if (!window.alive || isQuitting()) return;
        console.warn("Ostrel renderer remained unresponsive; reloading window");
        scheduleRendererRecovery("unresponsive");
      });
    }),
    page.on("responsive", () => {
      // Ignored after a crash: it comes late then, and the reload is still needed.
      if (!isHung) return;
      endHang();
      if (!cancelReload) return;
      stopReload();
      attempts = 0;
    }),
  ];

  return {
    controller,
    load,
    isShowingPage: () => isShowingPage,
    showRendererRecoveryPage,
    dispose() {
      for (const stop of stops) stop();
      stopReload();
      stopStability();
      endHang();
      controller.dispose();
      isShowingPage = false;
    },
  };
}

function readIcon(icon: () => string): string {
  try {
    return icon();
  } catch {
    return ""; // the page shows no icon then
  }
}
