/** The bridge script of the engine-details window: two messages, no answers. */

import { CHANNELS } from "@ostrel/protocol/bridge";
import type { BridgeHost } from "@ostrel/shell/bridge-host";

export default function installAboutBridge(host: BridgeHost): void {
  host.expose("orvaneAbout", {
    close: () => host.send(CHANNELS.closeAbout),
    useOwnedEngine: () => host.send(CHANNELS.useOwnedEngine),
  });
}
