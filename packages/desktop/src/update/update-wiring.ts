import { existsSync } from "node:fs";
import path from "node:path";
import type { UpdateState } from "@ostrel/protocol/update";
import type { App, Updater } from "@ostrel/shell/port";
import type { EngineHost } from "../engine/engine-host";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { type Environment, withAutoUpdate } from "../util/environment";
import { requestOstrelUpdateContext, type UpdateContextInput } from "./update-context";
import { configureFullAppUpdater, readStableUpdateFeed } from "./update-feed";
import { desktopUpdateMode, fullAppUpdateConfigured, updaterE2EGate } from "./update-mode";
import type { SelfUpdater, UpdateOwner } from "./update-parts";
import { readUpdatePreference, writeUpdatePreference } from "./update-preference";
import { createUpdaterController, unsupportedReason, unsupportedUpdater } from "./updater";
import { createBetaUpdateCoordinator } from "./updater-beta";
import { createUpdaterE2EAdapter } from "./updater-e2e";
import { createUpdaterIpc } from "./updater-ipc";

export interface UpdateWiringParts {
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
  readonly onInstallFailure: () => void;
  /** Menus show whether an update can be looked for. */
  readonly onStateSent: () => void;
}

/** Connects self-update with the rest of the host. Boot calls the steps in this order. */
export function createUpdateWiring(parts: UpdateWiringParts) {
  const { app, platform, env, trust, engine, dataFolder } = parts;
  const { packaged } = app;
  const preferenceFile = path.join(dataFolder, "ostrel.settings.updates.v1.json");
  const simulation = updaterE2EGate({ packaged, platform, env }) ? createUpdaterE2EAdapter() : null;
  let controller: UpdateOwner | null = null;

  const ipc = createUpdaterIpc({ trust, getController: () => controller });
  const broadcast = (state: unknown) => {
    ipc.broadcast(state);
    parts.onStateSent();
  };

  const createController = (
    updater: SelfUpdater,
    controllerEnv: Environment,
    onState: (state: UpdateState) => void,
    authorizeInstall: () => Promise<void>,
  ) =>
    createUpdaterController({
      updater,
      packaged,
      platform,
      env: controllerEnv,
      acceptPrerelease: simulation === null,
      async installDownloadedUpdate() {
        await authorizeInstall();
        await (simulation ? simulation.install() : parts.installUpdate());
      },
      onInstallFailure: parts.onInstallFailure,
      createCancellationToken: () => parts.updater()?.createToken(),
      onState,
      // Never the error itself: it may hold the feed's address or a token.
      logger: (_error, operation) => console.error(`updater ${operation} failed`),
    });

  /** What an engine of this run knows of the account's right to beta updates. Starts the engine when needed. */
  const context = async (input: UpdateContextInput, signal: AbortSignal) => {
    await engine.ensureEngineReady();
    const { engineOwned, engineUrl: url, enginePassword: password } = engine.state;
    if (!engineOwned || url === null) return { status: "unavailable", reason: "unsupported" };
    return requestOstrelUpdateContext({ url, password, token: parts.updateToken }, input, signal);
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
      if (simulation) {
        controller = createController(simulation.updater, withAutoUpdate(env, true), broadcast, async () => {});
        return;
      }
      const feedFile = path.join(app.folders.resources, "app-update.yml");
      const configured = fullAppUpdateConfigured({ packaged, bundledConfigExists: existsSync(feedFile), env });
      const controllerEnv = mode === "off" || !configured ? withAutoUpdate(env, false) : env;
      if (mode === "full" && packaged && !configured) {
        console.warn("Full App OTA is disabled because no packaged or runtime feed is configured");
      }
      if (!updater) {
        const reason = unsupportedReason({ packaged, platform, env: controllerEnv });
        controller = unsupportedUpdater(reason ?? "unavailable");
        return;
      }
      if (mode === "full") configureFullAppUpdater(updater, env);
      const stable = configured ? await readStableUpdateFeed(feedFile, env) : null;
      const preference = await readUpdatePreference(preferenceFile);
      const coordinator = createBetaUpdateCoordinator({
        updater,
        createController: (adapter, onState, authorize) => createController(adapter, controllerEnv, onState, authorize),
        context,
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
