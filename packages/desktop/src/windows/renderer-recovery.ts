import { randomBytes } from "node:crypto";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { RECOVERY_NONCE_PATTERN } from "@ostrel/protocol/bridge-input";
import type { Sender, Window } from "@ostrel/shell/port";
import { dataPage } from "../util/pages";
import { errorCode } from "../util/paths";
import { rendererRecoveryHTML } from "./recovery-page";

const MAX_RENDERER_RECOVERY_ATTEMPTS = 3;
const RENDERER_STABLE_WINDOW_MS = 5_000;
const UNRESPONSIVE_GRACE_MS = 8_000;
const LOAD_ABORTED = -3;

/**
 * The route that a page is brought back on: its workspace, without the session. A session that exhausted the page's
 * memory would exhaust it again.
 */
export function sessionListHash(hash: unknown): string | null {
  if (typeof hash !== "string") return null;
  return /^#\/[pd]\/[^/]+/.exec(hash)?.[0] ?? null;
}

interface ArmedReload {
  readonly documentURL: string;
  readonly nonce: string;
  readonly target: string;
}

interface RecoveryController {
  arm(documentURL: string, nonce: string, target: string): void;
  /** Loads the target once, for the very document that was armed. */
  reload(sender: Sender, ...values: unknown[]): true;
  clear(): void;
  dispose(): void;
  /** Address of the recovery document that may ask for its reload. */
  readonly documentURL: string | null;
}

/** The recovery page is never trusted. Its one right is bound to its document and ends with its use. */
function createRendererRecoveryController(parts: {
  readonly window: Window;
  readonly isTrustedRendererURL: (url: unknown) => boolean;
  readonly onLoadError: (error: unknown, target: string) => void;
}): RecoveryController {
  const { window, isTrustedRendererURL, onLoadError } = parts;
  let armed: ArmedReload | null = null;
  let generation = 0;
  let disposed = false;
  const isAlive = () => !disposed && window.alive && window.page.alive;
  const clear = () => {
    armed = null;
    generation += 1;
  };

  return {
    get documentURL() {
      return armed?.documentURL ?? null;
    },
    arm(documentURL, nonce, target) {
      const valid =
        isAlive() &&
        documentURL.startsWith("data:text/html;charset=utf-8,") &&
        !documentURL.includes("#") &&
        RECOVERY_NONCE_PATTERN.test(nonce) &&
        isTrustedRendererURL(target);
      if (!valid) throw new TypeError("Invalid renderer recovery state");
      generation += 1;
      armed = { documentURL, nonce, target };
    },
    reload(sender, ...values) {
      const request = armed;
      const valid =
        isAlive() &&
        request !== null &&
        values.length === 1 &&
        values[0] === request.nonce &&
        sender.page.id === window.page.id &&
        sender.mainFrame &&
        sender.current &&
        sender.url === request.documentURL &&
        window.page.url === request.documentURL;
      if (!valid) throw new Error("Invalid renderer recovery request");
      armed = null;
      const mine = generation;
      window.page.load(request.target).catch((error: unknown) => {
        if (isAlive() && generation === mine) onLoadError(error, request.target);
      });
      return true;
    },
    clear,
    dispose() {
      if (disposed) return;
      clear();
      disposed = true;
    },
  };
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
  let isShowingPage = false;
  let cancelReload: (() => void) | null = null;
  let cancelStability: (() => void) | null = null;
  let cancelHangGrace: (() => void) | null = null;

  const controller = createRendererRecoveryController({
    window,
    isTrustedRendererURL,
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
  const stopHangGrace = () => {
    cancelHangGrace?.();
    cancelHangGrace = null;
  };
  const record = (operation: string, code: string, fields: Readonly<Record<string, unknown>> = {}): unknown => {
    const sessionID = parts.sessionID();
    try {
      return parts.record?.(operation, code, { ...(sessionID === null ? {} : { sessionID }), ...fields });
    } catch {
      return undefined; // recovery comes first
    }
  };

  function rendererTargetURL(): string {
    let hash: string | null = null;
    try {
      const { url } = page;
      if (isTrustedRendererURL(url)) hash = sessionListHash(new URL(url).hash);
    } catch {
      // A page that is shutting down may have no address any more.
    }
    return `${parts.entryURL()}${hash ?? parts.landingHash}`;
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
      await page.load(documentURL);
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
    // A failure inside the stable window belongs to the same row.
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
      page.load(rendererTargetURL()).catch((error: unknown) => {
        console.error("Ostrel renderer recovery reload failed:", error);
      });
    });
  }

  const stops = [
    page.on("loaded", () => {
      stopReload();
      stopStability();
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
      // The news of a failed load may come after the recovery page has taken its place.
      if (controller.documentURL !== null && url !== controller.documentURL) return;
      console.error("Ostrel renderer failed to load:", code, text, url);
      scheduleRendererRecovery(`load-failed:${code}`);
    }),
    page.on("gone", ({ reason }) => {
      if (reason === "clean-exit" || !window.alive || isQuitting()) return;
      failureID = record("renderer.crash", "RENDERER_CRASH") ?? undefined;
      console.error("Ostrel renderer exited unexpectedly:", reason);
      scheduleRendererRecovery(`process-gone:${reason || "unknown"}`);
    }),
    page.on("hung", () => {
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
      stopHangGrace();
      if (!cancelReload) return;
      stopReload();
      attempts = 0;
    }),
  ];

  return {
    controller,
    isShowingPage: () => isShowingPage,
    showRendererRecoveryPage,
    dispose() {
      for (const stop of stops) stop();
      stopReload();
      stopStability();
      stopHangGrace();
      controller.dispose();
      isShowingPage = false;
    },
  };
}

function readIcon(icon: () => string): string {
  try {
    return icon();
  } catch {
    return ""; // the page does without
  }
}
