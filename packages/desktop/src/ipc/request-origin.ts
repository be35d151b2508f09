import type { Sender, Window } from "@ostrel/shell/port";
import type { TrustedSenders } from "./trusted-senders";
import type { WindowBindings } from "./window-binding";

/**
 * The window, document and workspace that a request came from. Its handler checks after each `await` that they still
 * hold.
 */
export interface Ownership {
  readonly window: Window;
  readonly directory: string;
  readonly session: string | null;
  /** The same window, page, document and workspace as at the start; with `session`, the same conversation too. */
  isCurrent(): boolean;
  /** Throws `message` when the request is stale, and the gate's own message when the sender lost its trust. */
  check(message: string): void;
}

/** Takes the snapshot. Call it before the first `await`. Throws what the window gate throws. */
export function takeOwnership(
  parts: { readonly trust: TrustedSenders; readonly bindings: WindowBindings },
  sender: Sender,
  options: { readonly session?: boolean } = {},
): Ownership {
  const { trust, bindings } = parts;
  const window = trust.getTrustedRendererWindow(sender);
  const sessionNow = () => bindings.get(window.page.id)?.session ?? null;
  const directory = bindings.dirForEvent(sender);
  const session = sessionNow();

  const isSame = () =>
    window.alive &&
    window.page.alive &&
    sender.current &&
    bindings.get(window.page.id) !== undefined &&
    bindings.dirForEvent(sender) === directory &&
    (options.session !== true || sessionNow() === session);

  return {
    window,
    directory,
    session,
    isCurrent() {
      if (!isSame()) return false;
      try {
        return trust.getTrustedRendererWindow(sender) === window;
      } catch {
        return false; // the page left the application's assets
      }
    },
    check(message) {
      if (!isSame() || trust.getTrustedRendererWindow(sender) !== window) throw new Error(message);
    },
  };
}
