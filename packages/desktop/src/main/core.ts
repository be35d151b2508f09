import { randomBytes } from "node:crypto";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { Shell } from "@ostrel/shell/port";
import { createEngineHost, type EngineHost } from "../engine/engine-host";
import type { EngineBrowserSupport } from "../engine/engine-state";
import { type HostEvents, hostEvents } from "../ipc/host-events";
import { installPageRelease } from "../ipc/page-release";
import { createServerRecord, type ServerRecord } from "../ipc/server-record";
import { createTrustedSenders, type TrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings, type WindowBindings } from "../ipc/window-binding";
import type { HostSettings } from "../util/environment";
import type { RendererAssetSnapshot } from "../windows/renderer-assets";
import { createHostDiagnostics, type HostDiagnostics } from "./host-diagnostics";
import { type HostLocations, locate, type PackageFacts, readPackageFacts } from "./locations";

/** Where a development engine may already listen. */
const ADOPT_PORT = 4096;

export interface HostOptions {
  readonly shell: Shell;
  readonly settings: HostSettings;
  readonly dataFolder: string;
  /** Where the host's entry file stands, with the bridge scripts and the package's description beside it. */
  readonly hostFolder: string;
}

/** How far the application's start and end have come. */
export interface HostFlags {
  /** The first window is open. Before that a second launch is remembered and an activation ignored. */
  bootComplete: boolean;
  /** Nothing starts, restarts or hands out the engine any more, and no page is recovered. */
  isQuitting: boolean;
  /** Close buttons close their window instead of hiding it. Only a failed install sets this back. */
  allowWindowClose: boolean;
}

/** What every feature needs: folders, facts, events, and the checks of who may ask. */
export interface HostGround extends HostOptions {
  readonly flags: HostFlags;
  readonly facts: PackageFacts;
  readonly locations: HostLocations;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  /** The page assets, once they are pinned; from then on every page comes from there. */
  readonly pages: { snapshot: RendererAssetSnapshot | null };
  readonly assetDirectory: () => string;
}

export function createHostGround(options: HostOptions): HostGround {
  const { shell, settings, hostFolder } = options;
  const facts = readPackageFacts(hostFolder, shell.app.packaged ? undefined : settings.revision);
  const locations = locate(shell.app, settings, hostFolder);
  const pages: HostGround["pages"] = { snapshot: null };
  const assetDirectory = () => pages.snapshot?.directory ?? locations.assets;
  const events = hostEvents();
  installPageRelease(events);
  return {
    ...options,
    flags: { bootComplete: false, isQuitting: false, allowWindowClose: false },
    facts,
    locations,
    events,
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory }),
    bindings: createWindowBindings({ defaultWorkspace: locations.defaultWorkspace, events }),
    pages,
    assetDirectory,
  };
}

export interface HostEngine {
  readonly diagnostics: HostDiagnostics;
  readonly engine: EngineHost;
  readonly server: ServerRecord;
  /** Proves to the engine that a question about updates comes from this host. */
  readonly updateToken: string;
}

export function createHostEngine(
  ground: HostGround,
  browser: {
    readonly engineSupport: EngineBrowserSupport;
    /** A page has got the engine's address. */
    serverRecordGiven(): void;
  },
): HostEngine {
  const { shell, settings, dataFolder, flags, facts, locations, trust, bindings } = ground;
  const { packaged } = shell.app;
  const isQuitting = () => flags.isQuitting;
  const mayAdopt = !packaged && settings.allowEngineAdoption && !settings.forceOwnedEngine;
  const updateToken = randomBytes(32).toString("hex");
  const diagnostics = createHostDiagnostics({ dataFolder, facts, engine: () => engine.state });

  const engine: EngineHost = createEngineHost({
    run: {
      packaged,
      password: randomBytes(18).toString("base64url"),
      updateToken,
      startedAt: Math.round(Date.now() - process.uptime() * 1000),
      adoptionURL: mayAdopt ? `http://127.0.0.1:${ADOPT_PORT}` : null,
    },
    settings,
    locations,
    isQuitting,
    onState: (event) => trust.broadcast(CHANNELS.onEngineState, event),
    diagnostics: {
      native: diagnostics.native,
      engineReady() {
        void diagnostics.open().start();
        void diagnostics.open().refresh(true);
      },
    },
    browser: browser.engineSupport,
  });

  return {
    diagnostics,
    engine,
    server: createServerRecord({
      engine,
      trust,
      bindings,
      isQuitting,
      onServed: browser.serverRecordGiven,
      versions: { ostrel: facts.version, shell: process.versions.electron ?? `Node.js ${process.versions.node}` },
    }),
    updateToken,
  };
}
