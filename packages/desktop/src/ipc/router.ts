import type { Messages, Sender, Window } from "@ostrel/shell/port";
import type { TrustedSenders } from "./trusted-senders";

/** A request that has passed its gate. */
export interface PageRequest {
  readonly sender: Sender;
  readonly window: Window;
}

/**
 * One way into the host.
 * - "window": any frame of a trusted window. "main-frame": the window's own page, at its top.
 * - "own": the handler checks the sender itself (the recovery page, the login window).
 * - "message": one way and without a reply; the handler ignores unknown senders.
 */
export type Channel =
  | {
      readonly channel: string;
      readonly gate: "window" | "main-frame";
      readonly handler: (request: PageRequest, ...values: unknown[]) => unknown;
    }
  | {
      readonly channel: string;
      readonly gate: "own";
      readonly handler: (sender: Sender, ...values: unknown[]) => unknown;
    }
  | {
      readonly channel: string;
      readonly gate: "message";
      readonly handler: (sender: Sender, ...values: unknown[]) => void;
    };

/** Registers the whole table. Runs once, before the first window, so that no page meets a missing channel. */
export function registerIpc(messages: Messages, trust: TrustedSenders, channels: readonly Channel[]): void {
  for (const entry of channels) {
    switch (entry.gate) {
      case "message":
        messages.listen(entry.channel, entry.handler);
        break;
      case "own":
        messages.handle(entry.channel, entry.handler);
        break;
      default: {
        const gate = entry.gate === "window" ? trust.getTrustedRendererWindow : trust.getTrustedMainRendererWindow;
        messages.handle(entry.channel, (sender, ...values) =>
          entry.handler({ sender, window: gate(sender) }, ...values),
        );
      }
    }
  }
}
