import type { UpdateState } from "@ostrel/protocol/update";
import type { CancelToken, Updater } from "@ostrel/shell/port";
import type { Environment } from "../util/environment";

/** What the update controller uses of the platform's updater. The simulation has the same members. */
export type SelfUpdater = Pick<
  Updater,
  "autoDownload" | "autoInstallOnAppQuit" | "allowPrerelease" | "checkForUpdates" | "downloadUpdate" | "on" | "off"
>;

/**
 * Controls the application's update: the controller, the coordinator of beta updates above it, or `unsupportedUpdater`.
 */
export interface UpdateOwner {
  getState(): UpdateState;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(): Promise<unknown>;
  cancelDownload(): Promise<void>;
  installUpdate(): Promise<void>;
  scheduleAutomaticCheck(): void;
  dispose(): void;
  getBetaState?(): Promise<unknown>;
  setBetaEnabled?(enabled: boolean): Promise<unknown>;
}

export interface ControllerParts {
  readonly updater: SelfUpdater;
  readonly packaged: boolean;
  readonly platform: string;
  readonly env: Environment;
  readonly acceptPrerelease: boolean;
  readonly installDownloadedUpdate: () => Promise<void>;
  readonly onInstallFailure: () => void;
  readonly createCancellationToken: () => CancelToken | undefined;
  readonly onState: (state: UpdateState) => void;
  readonly logger: (error: unknown, operation: string) => void;
}
