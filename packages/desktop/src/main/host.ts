import { release } from "node:os";
import path from "node:path";
import { type BridgeEnvironment, CHANNELS } from "@ostrel/protocol/bridge";
import type { Window } from "@ostrel/shell/port";
import { createBrowserGuests } from "../browser/browser-guests";
import { createBrowserMcpIntegration } from "../browser/browser-mcp-readiness";
import { createCloudHandlers } from "../cloud-remote/cloud-handlers";
import { createCloudRemoteService } from "../cloud-remote/cloud-remote";
import { createDocProjectManager } from "../doc-projects/doc-projects";
import { desktopEngineEnvironment } from "../engine/engine-environment";
import { createMemoryPressureWatch } from "../engine/memory-watch";
import { maxRendererWorkingSetBytes } from "../engine/process-memory";
import { createFileServices } from "../files/files";
import { KnowledgeError } from "../knowledge/knowledge-error";
import { createKnowledgeHandlers } from "../knowledge/knowledge-handlers";
import { createKnowledgeWiring } from "../knowledge/knowledge-wiring";
import { createApplicationMenu } from "../menus/application-menu";
import { createContextMenuController } from "../menus/context-menus";
import { createFileMenuController } from "../menus/file-menu";
import { createShellActions } from "../menus/shell-actions";
import { createWindowsTrayController } from "../menus/tray";
import { createTaskNotifications } from "../notifications/task-notifications";
import { createOpenWith } from "../open-with/open-with";
import { createUpdateWiring } from "../update/update-wiring";
import { engineHome, forceOwnedEngineNextRun } from "../util/environment";
import { errorCode } from "../util/paths";
import { createApplicationWindows } from "../windows/application-windows";
import { createEngineDetails } from "../windows/engine-details";
import { createLoginMaterialController } from "../windows/login-material";
import { createMacOSWindowControls, nativeWindowControls } from "../windows/macos-window-controls";
import { createOnboardingStateStore, onboardingFile } from "../windows/onboarding-state";
import { createProductAbout } from "../windows/product-about";
import { createWindowChromeHandlers, windowsTitleBarOverlay } from "../windows/window-chrome";
import { createHostEngine, createHostGround, type HostOptions } from "./core";
import { createHostShutdown } from "./host-shutdown";

export type Host = ReturnType<typeof createHost>;

/**
 * Makes the services and ties them together. Nothing here starts a process or opens a window. `bridgeEnvironment` is
 * asked for each window.
 */
export function createHost(options: HostOptions, bridgeEnvironment: () => BridgeEnvironment) {
  const ground = createHostGround(options);
  const { shell, dataFolder, hostFolder, flags, facts, locations, events, trust, bindings } = ground;
  const { platform } = process;
  const { version } = facts;
  const icon = () => shell.system.image(locations.icon);
  const quit = () => shell.app.quit();
  const isQuitting = () => flags.isQuitting;

  const contextMenus = createContextMenuController({ shell, events, trust, bindings });
  const guests = createBrowserGuests({ shell, events, trust, bindings, contextMenus });
  const browserMcp = createBrowserMcpIntegration({
    shell,
    events,
    trust,
    bindings,
    guests,
    version,
    ownedEngine() {
      const { engineOwned, engineUrl: url, engineVersion, enginePassword: password } = engine.state;
      // The version is known only when the engine has answered a request, so it is ready then.
      return engineOwned && url !== null && engineVersion !== null ? { url, password } : null;
    },
    isEngineOwned: () => engine.state.engineOwned,
  });
  const engineServices = createHostEngine(ground, browserMcp);
  const { diagnostics, engine, updateToken } = engineServices;

  const files = createFileServices({
    shell,
    events,
    trust,
    bindings,
    engine() {
      const { engineReady, engineUrl: url, enginePassword: password } = engine.state;
      return engineReady && url !== null ? { url, password } : null;
    },
  });
  const knowledge = createKnowledgeWiring({
    trust,
    events,
    dataFolder,
    env: desktopEngineEnvironment(process.env, { packaged: shell.app.packaged }),
    async getLaunch() {
      // An adopted engine may be of any version, and its credentials belong to whoever started it.
      const isAdopted = engine.state.engineReady && !engine.state.engineOwned;
      const launch = isAdopted ? null : await engine.resolveLaunch();
      if (!launch) throw new KnowledgeError("unsupported", "Owned Engine required");
      return launch;
    },
  });
  const cloud = createCloudRemoteService({
    state() {
      const { engineOwned: owned, engineReady: ready, engineUrl: url, enginePassword: password } = engine.state;
      return { owned, ready, url, password };
    },
    credentialFile: () => path.join(engineHome(), ".local/share/orvane/cloud/credentials.json"),
    maasFile: () => path.join(engineHome(), ".local/share/orvane/enterprise/maas-config.json"),
    openExternal: shell.system.openExternal,
  });
  const notifications = createTaskNotifications({ shell, events, trust, platform });
  const macControls = createMacOSWindowControls({ platform, native: nativeWindowControls(hostFolder) });
  const loginMaterial = createLoginMaterialController({
    theme: shell.theme,
    platform,
    release,
    trust,
    overlay: windowsTitleBarOverlay,
  });

  const windows = createApplicationWindows({
    shell,
    trust,
    bindings,
    events,
    platform,
    assetDirectory: ground.assetDirectory,
    bridge: { script: path.join(hostFolder, "bridge"), environment: bridgeEnvironment },
    version,
    icon,
    // An AppImage has no desktop entry that would name one.
    ...(shell.app.packaged && platform !== "linux" ? {} : { windowIcon: locations.icon }),
    isQuitting,
    allowWindowClose: () => flags.allowWindowClose,
    isBootComplete: () => flags.bootComplete,
    isTrayAvailable: () => tray.isTrayAvailable(),
    record: diagnostics.native,
    guests: guests.isGuestAllowed,
    attach(window) {
      macControls.attachMacOSWindowControls(window);
      macControls.attachInactiveWindowControls(window);
      loginMaterial.attach(window);
      contextMenus.install({ window, page: window.page, isCurrent: () => trust.isTrustedOstrelWindow(window) });
      guests.installBrowserWebviewGuards(window);
    },
    loaded: () => notifications.applyTaskNotificationBadge(),
  });
  const { isApplicationWindow, preferredOstrelWindow } = windows;

  /** None while a guest has the focus: its page isn't the window's own. */
  const focusedWindow = (): Window | null => {
    const focused = shell.windows.focusedPage();
    return shell.windows.all().find((window) => window.page.id === focused?.id && isApplicationWindow(window)) ?? null;
  };

  const about = createProductAbout({
    shell,
    events,
    platform,
    version,
    icon,
    preferredOstrelWindow,
    diagnosticID: async () => (await diagnostics.open().identity()).installationID,
    isQuitting,
  });
  const actions = createShellActions({
    trust,
    windows,
    updateStatus: () => updates.status(),
    showAbout: about.showOstrelAboutPanel,
    quit,
  });
  const fileMenu = createFileMenuController({
    platform,
    events,
    trust,
    focusedWindow,
    isApplicationWindow,
    openWindow: windows.openWindowBeside,
    quit,
  });
  const tray = createWindowsTrayController({ platform, shell, actions, iconFile: locations.icon });
  const applicationMenu = createApplicationMenu({
    platform,
    shell,
    fileMenu,
    actions,
    isApplicationWindow,
    helpURL: facts.helpURL,
  });

  const shutdown = createHostShutdown({ shell, flags, diagnostics, engine, files, browserMcp, knowledge });
  const updates = createUpdateWiring({
    updater: () => shell.updater,
    app: shell.app,
    platform,
    arch: process.arch,
    version,
    dataFolder,
    env: process.env,
    trust,
    engine,
    updateToken,
    installUpdate: shutdown.coordinator.installUpdate,
    onInstallFailure: shutdown.recoverFromFailedInstall,
    onStateSent() {
      tray.refreshWindowsTrayMenu();
      applicationMenu.refreshApplicationUpdateMenu();
    },
  });

  return {
    ...ground,
    ...engineServices,
    guests,
    browserMcp,
    shutdown,
    updates,
    files,
    windows,
    contextMenus,
    notifications,
    knowledge: { ...knowledge, ...createKnowledgeHandlers({ wiring: knowledge, trust, bindings }) },
    cloud: createCloudHandlers({ service: cloud, trust, bindings, events }),
    loginMaterial,
    about,
    fileMenu,
    tray,
    applicationMenu,
    docProjects: createDocProjectManager({ root: path.join(dataFolder, "work-doc", "projects") }),
    openWith: createOpenWith({ shell, events, trust, bindings, files, contextMenus }),
    chrome: createWindowChromeHandlers({
      platform,
      theme: shell.theme,
      loginMaterial,
      isApplicationWindow,
      hasCompactMacOSWindowControls: macControls.hasCompactMacOSWindowControls,
    }),
    engineDetails: createEngineDetails({
      shell,
      events,
      version,
      icon,
      bridgeScript: path.join(hostFolder, "about-bridge"),
      preferredOstrelWindow,
      engine() {
        const { engineVersion, engineOwned: owned, adoptionRefusal } = engine.state;
        return { version: engineVersion, owned, adoptionRefusal };
      },
      forceOwnedEngineNextRun,
      isQuitting,
    }),
    onboarding: createOnboardingStateStore({
      io: onboardingFile(path.join(dataFolder, "ostrel-onboarding.v1.json")),
      publish: (state) => trust.broadcast(CHANNELS.onOnboardingChanged, state),
      diagnose(stage, error) {
        // Neither a path nor what is stored: the log may be passed on.
        const reason = errorCode(error) || (error instanceof Error ? error.name : "unknown");
        console.warn("Ostrel onboarding persistence failed:", stage, reason);
      },
    }),
    memoryWatch: createMemoryPressureWatch({
      sample: async () => ({
        engineRSSBytes: await engine.sampleEngineRSSBytes(),
        rendererBytes: maxRendererWorkingSetBytes(await shell.app.processes()),
      }),
      onChange: (pressure) => trust.broadcast(CHANNELS.onMemoryPressure, pressure),
    }),
  };
}
