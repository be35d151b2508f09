import { existsSync } from "node:fs";
import path from "node:path";
import type { UpdateState } from "@ostrel/protocol/update";
import type { App, CancelToken, Updater } from "@ostrel/shell/port";
import type { EngineHost } from "../engine/engine-host";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { type Environment, withAutoUpdate } from "../util/environment";
import type { EngineAddress } from "../util/http";
import { desktopUpdateMode, fullAppUpdateConfigured, updaterE2EGate } from "./update-mode";
import { readUpdatePreference, writeUpdatePreference } from "./update-preference";
import { createUpdaterIpc, type UpdateOwner } from "./updater-ipc";

/** What the update controller does with the platform's updater; the simulation has the same face. */
export type SelfUpdater = Pick<
  Updater,
  "autoDownload" | "autoInstallOnAppQuit" | "allowPrerelease" | "checkForUpdates" | "downloadUpdate" | "on" | "off"
>;

interface StableFeed {
  readonly provider: "generic";
  readonly url: string;
  readonly channel: string;
}

export interface ControllerParts {
  readonly updater: SelfUpdater;
  readonly packaged: boolean;
  readonly platform: string;
  readonly env: Environment;
  readonly acceptPrerelease: boolean;
  readonly scheduler: (task: () => void, delayMs: number) => () => void;
  readonly installDownloadedUpdate: () => Promise<void>;
  readonly onInstallFailure: () => void;
  readonly createCancellationToken: () => CancelToken;
  readonly onState: (state: UpdateState) => void;
  readonly logger: (error: unknown, operation: string) => void;
}

export interface CoordinatorParts {
  readonly updater: Updater;
  readonly createController: (
    updater: SelfUpdater,
    onState: (state: UpdateState) => void,
    authorizeInstall: () => Promise<void>,
  ) => UpdateOwner;
  readonly context: (input: unknown, signal: AbortSignal) => Promise<unknown>;
  readonly input: { readonly platform: string; readonly arch: string; readonly currentVersion: string };
  readonly configureStable: (updater: Updater) => void;
  readonly initialEnabled: boolean;
  readonly initialAccount: unknown;
  readonly saveEnabled: (enabled: boolean, account?: string) => Promise<void>;
  readonly onState: (state: unknown) => void;
  readonly onBetaState: (state: unknown) => void;
}

/** The updater's own logic. The wiring ties it to this host; without it no update is ever looked for. */
export interface UpdateLogic {
  createUpdaterController(parts: ControllerParts): UpdateOwner;
  createBetaUpdateCoordinator(parts: CoordinatorParts): UpdateOwner & { allowRequest(url: string): boolean };
  createUpdaterE2EAdapter(): {
    readonly updater: SelfUpdater;
    install(): Promise<void>;
    inject(transition: unknown): Promise<true>;
    snapshot(): { readonly check: number; readonly download: number; readonly install: number };
  };
  /** Applies feed and channel of the environment; throws for invalid ones. */
  configureFullAppUpdater(updater: Updater, env: Environment): void;
  readStableUpdateFeed(file: string, env: Environment): Promise<StableFeed>;
  requestOstrelUpdateContext(
    engine: EngineAddress & { readonly token: string },
    input: unknown,
    signal: AbortSignal,
  ): Promise<unknown>;
}

export interface UpdateWiringParts {
  readonly logic: UpdateLogic | null;
  /** The platform's updater; absent where the shell has none. */
  readonly updater: () => Updater | undefined;
  readonly app: Pick<App, "packaged" | "folders">;
  readonly platform: string;
  readonly arch: string;
  readonly version: string;
  readonly dataFolder: string;
  readonly env: Environment;
  readonly trust: TrustedSenders;
  readonly engine: Pick<EngineHost, "ensureEngineReady" | "state">;
  readonly updateToken: string;
  /** Ends everything and hands over to the installer; and takes that back when the installer refuses. */
  readonly installUpdate: () => Promise<void>;
  readonly resetFailedInstall: () => boolean;
  /** Menus show whether an update can be looked for. */
  readonly onStateSent: () => void;
}

/** Connects self-update with the rest of the host. Boot calls the steps in this order. */
export function createUpdateWiring(parts: UpdateWiringParts) {
  const { logic, app, platform, env, trust, engine, dataFolder } = parts;
  const { packaged } = app;
  const preferenceFile = path.join(dataFolder, "ostrel.settings.updates.v1.json");
  const simulation = logic && updaterE2EGate({ packaged, platform, env }) ? logic.createUpdaterE2EAdapter() : null;
  let controller: UpdateOwner | null = null;

  const ipc = createUpdaterIpc({ trust, getController: () => controller });
  const broadcast = (state: unknown) => {
    ipc.broadcast(state);
    parts.onStateSent();
  };

  const createController = (
    rules: UpdateLogic,
    updater: SelfUpdater,
    controllerEnv: Environment,
    onState: (state: UpdateState) => void,
    authorizeInstall: () => Promise<void>,
  ) =>
    rules.createUpdaterController({
      updater,
      packaged,
      platform,
      env: controllerEnv,
      acceptPrerelease: simulation === null,
      scheduler(task, delayMs) {
        const timer = setTimeout(task, delayMs);
        return () => clearTimeout(timer);
      },
      async installDownloadedUpdate() {
        await authorizeInstall();
        await (simulation ? simulation.install() : parts.installUpdate());
      },
      onInstallFailure: () => void parts.resetFailedInstall(),
      createCancellationToken: () => createToken(parts.updater()),
      onState,
      // Never the error itself: it may hold the feed's address or a token.
      logger: (_error, operation) => console.warn(`updater ${operation} failed`),
    });

  /** What an engine of this run knows of the account's right to beta updates. Starts the engine when needed. */
  const context = async (rules: UpdateLogic, input: unknown, signal: AbortSignal) => {
    await engine.ensureEngineReady();
    const { engineOwned, engineUrl: url, enginePassword: password } = engine.state;
    if (!engineOwned || url === null) return { status: "unavailable", reason: "unsupported" };
    return rules.requestOstrelUpdateContext({ url, password, token: parts.updateToken }, input, signal);
  };

  return {
    handlers: ipc.handlers,
    /** Only in the simulation: drives and observes it. */
    simulationHandlers: simulation
      ? {
          setE2EUpdateState: (_request: unknown, transition: unknown) => simulation.inject(transition),
          getE2EUpdateProbe: () => simulation.snapshot(),
        }
      : null,

    /** The updater's present status, for menus; null while there is no controller. */
    status(): string | null {
      return controller ? ipc.handlers.getUpdateState().status : null;
    },

    /** Makes the controller. A setting or a feed that is invalid throws: the start fails where the user sees it. */
    async connect(): Promise<void> {
      const mode = desktopUpdateMode(env);
      const updater = parts.updater();
      if (logic && simulation) {
        controller = createController(logic, simulation.updater, withAutoUpdate(env, true), broadcast, async () => {});
        return;
      }
      const feedFile = path.join(app.folders.resources, "app-update.yml");
      const configured = fullAppUpdateConfigured({ packaged, bundledConfigExists: existsSync(feedFile), env });
      const controllerEnv = mode === "off" || !configured ? withAutoUpdate(env, false) : env;
      if (!logic || !updater) {
        controller = unsupportedController(unsupportedReason(packaged, platform, !configured || mode === "off"));
        return;
      }
      if (mode === "full") logic.configureFullAppUpdater(updater, env);
      if (mode === "full" && packaged && !configured) {
        console.warn("Full App OTA is disabled because no packaged or runtime feed is configured");
      }
      const stable = configured ? await logic.readStableUpdateFeed(feedFile, env) : null;
      const preference = await readUpdatePreference(preferenceFile);
      const coordinator = logic.createBetaUpdateCoordinator({
        updater,
        createController: (adapter, onState, authorize) =>
          createController(logic, adapter, controllerEnv, onState, authorize),
        context: (input, signal) => context(logic, input, signal),
        input: { platform, arch: parts.arch, currentVersion: parts.version },
        configureStable(target) {
          if (!stable) throw new Error("Stable update feed unavailable");
          target.setFeedURL(stable);
          target.channel = stable.channel;
          target.allowDowngrade = false;
        },
        initialEnabled: preference.enabled,
        initialAccount: preference.account,
        saveEnabled: (enabled, account) => writeUpdatePreference(preferenceFile, enabled, account),
        onState: broadcast,
        onBetaState: ipc.broadcastBeta,
      });
      updater.filterRequests((url) => coordinator.allowRequest(url));
      controller = coordinator;
    },

    scheduleAutomaticCheck: () => controller?.scheduleAutomaticCheck(),
    dispose: () => controller?.dispose(),
  };
}

function createToken(updater: Updater | undefined): CancelToken {
  if (!updater) throw new Error("Download cancellation is unavailable");
  return updater.createToken();
}

type UnsupportedReason = Extract<UpdateState, { status: "unsupported" }>["reason"];

function unsupportedReason(packaged: boolean, platform: string, disabled: boolean): UnsupportedReason {
  if (!packaged) return "unpackaged";
  if (platform !== "darwin" && platform !== "win32") return "platform";
  return disabled ? "disabled" : "unavailable";
}

/** Stands where no update can be installed: it says so, and refuses everything. */
function unsupportedController(reason: UnsupportedReason): UpdateOwner {
  const refuse = async () => {
    throw Object.assign(new Error("Automatic updates are unsupported"), { code: "UPDATER_UNSUPPORTED" });
  };
  return {
    getState: () => ({ status: "unsupported", reason }),
    checkForUpdates: refuse,
    downloadUpdate: refuse,
    cancelDownload: refuse,
    installUpdate: refuse,
    scheduleAutomaticCheck() {},
    dispose() {},
  };
}
