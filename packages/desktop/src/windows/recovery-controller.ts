import { RECOVERY_NONCE_PATTERN } from "@ostrel/protocol/bridge-input";
import type { Sender, Window } from "@ostrel/shell/port";

interface ArmedReload {
  readonly documentURL: string;
  readonly nonce: string;
  readonly target: string;
}

export interface RecoveryController {
  arm(documentURL: string, nonce: string, target: string): void;
  /** Loads the target once, for the very document that was armed. */
  reload(sender: Sender, ...values: unknown[]): true;
  clear(): void;
  dispose(): void;
  /** Address of the recovery document that may ask for its reload. */
  readonly documentURL: string | null;
}

/** The recovery page is never trusted. It may ask for its reload once, and only from its own document. */
export function createRendererRecoveryController(parts: {
  readonly window: Window;
  readonly isTrustedRendererURL: (url: unknown) => boolean;
  readonly load: (url: string) => Promise<void>;
  readonly onLoadError: (error: unknown, target: string) => void;
}): RecoveryController {
  const { window, isTrustedRendererURL, load, onLoadError } = parts;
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
      load(request.target).catch((error: unknown) => {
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
