import type { BridgeHost } from "../src/bridge-host";

/** A bridge that uses everything that a bridge may do. @public */
export default function bridge(host: BridgeHost): void {
  const answers: unknown[] = [];
  host.expose("probe", {
    data: () => host.data,
    invoke: (channel: string, ...values: unknown[]) => host.invoke(channel, ...values),
    send: (channel: string, ...values: unknown[]) => host.send(channel, ...values),
    listen(listener: (...values: unknown[]) => void) {
      if (typeof listener !== "function") throw new TypeError("invalid listener");
      return host.on("event", listener);
    },
    /** Asks the page's callback and keeps its answer */
    async check(ask: (value: string) => Promise<unknown>) {
      answers.push(await ask("question"));
      return answers;
    },
    pathOf: (file: File) => host.pathOf(file),
  });
}
