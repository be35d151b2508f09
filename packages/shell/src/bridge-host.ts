import type { Json, Stop } from "./port";

/**
 * What a bridge script gets. The script is a function of this record, the default export of its file. It runs in a world
 * of its own, in the top frame only, at every load, before any script of the page.
 */
export interface BridgeHost {
  /** `WindowOptions.bridge.data` */
  readonly data: Json;
  /** Rejects with the handler's message, unchanged */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (...values: unknown[]) => void): Stop;
  /**
   * Gives the page a frozen record under this global name. Members may take and return functions and promises, throw at
   * the call, and get answers from the page's callbacks.
   */
  expose(name: string, members: Readonly<Record<string, (...values: never[]) => unknown>>): void;
  /** "" for a File that a script made */
  pathOf(file: File): Promise<string>;
}
