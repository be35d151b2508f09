import { CHANNELS } from "@ostrel/protocol/bridge";
import {
  type BetaUpdateState,
  sanitizeBetaState,
  sanitizeUpdateState,
  type UpdateState,
} from "@ostrel/protocol/update";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { UpdateOwner } from "./update-parts";

/** The update channels. Nothing of the updater's own, no address and no account, gets through them. */
export function createUpdaterIpc(parts: {
  readonly trust: Pick<TrustedSenders, "broadcast">;
  readonly getController: () => UpdateOwner | null;
}) {
  const { trust, getController } = parts;
  const owner = () => {
    const controller = getController();
    if (!controller) throw new Error("Updater is unavailable");
    return controller;
  };
  return {
    broadcast: (state: unknown) => trust.broadcast(CHANNELS.onUpdateState, sanitizeUpdateState(state)),
    broadcastBeta: (state: unknown) => trust.broadcast(CHANNELS.onUpdateBetaState, sanitizeBetaState(state)),
    /** Handlers of the gate "window" (see `ipc/router.ts`). */
    handlers: {
      getUpdateState: (): UpdateState => sanitizeUpdateState(owner().getState()),
      async checkForUpdate(): Promise<void> {
        await owner().checkForUpdates();
      },
      async downloadUpdate(): Promise<void> {
        await owner().downloadUpdate();
      },
      async cancelUpdateDownload(): Promise<void> {
        await owner().cancelDownload();
      },
      async installUpdate(): Promise<void> {
        await owner().installUpdate();
      },
      getUpdateBetaState: async (): Promise<BetaUpdateState> => sanitizeBetaState(await owner().getBetaState?.()),
      async setUpdateBetaEnabled(_request: PageRequest, enabled: unknown): Promise<BetaUpdateState> {
        const controller = owner();
        if (typeof enabled !== "boolean" || !controller.setBetaEnabled) throw new Error("Beta updates unavailable");
        return sanitizeBetaState(await controller.setBetaEnabled(enabled));
      },
      /** An update needs no confirmation of its first start. */
      confirmUpdateBoot: () => false,
    },
  };
}
