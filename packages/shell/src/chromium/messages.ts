import { type Outcome, outcomeOf } from "../outcome";
import type { Messages, Sender } from "../port";

type Receiver = (sender: Sender, ...values: unknown[]) => unknown;

export interface MessageRouter extends Messages {
  /** Answers a request of a page, with what the handler gave or threw. */
  answer(channel: string, sender: Sender, values: readonly unknown[]): Promise<Outcome>;
  take(channel: string, sender: Sender, values: readonly unknown[]): void;
}

export function createMessageRouter(): MessageRouter {
  const handlers = new Map<string, Receiver>();
  const listeners = new Map<string, Set<Receiver>>();
  return {
    handle(channel, answer) {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`);
      handlers.set(channel, answer);
    },
    listen(channel, take) {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(take));
    },
    answer: (channel, sender, values) =>
      outcomeOf(() => {
        const answer = handlers.get(channel);
        if (!answer) throw new Error(`No handler registered for "${channel}"`);
        return answer(sender, ...values);
      }),
    take(channel, sender, values) {
      for (const listener of listeners.get(channel) ?? []) listener(sender, ...values);
    },
  };
}
