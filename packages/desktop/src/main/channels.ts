import { CHANNELS } from "@ostrel/protocol/bridge";
import { reportFromPage } from "../diagnostics/client-diagnostics";
import type { Channel, PageRequest } from "../ipc/router";
import { isAllowedExternalURL } from "../util/http";
import { zoomPdf } from "../windows/pdf-zoom";
import type { Host } from "./host";

type Handlers = Partial<Record<keyof typeof CHANNELS, (request: PageRequest, ...values: unknown[]) => unknown>>;

const channelOf = new Map<string, string>(Object.entries(CHANNELS));

/** Handlers carry the names of the bridge's members; each name has its channel. */
function behind(gate: "window" | "main-frame", handlers: Handlers): Channel[] {
  return Object.entries(handlers).flatMap(([member, handler]) => {
    const channel = channelOf.get(member);
    return channel ? [{ channel, gate, handler }] : [];
  });
}

/** The one table of what pages may ask: channel, gate, handler. */
export function createChannels(host: Host): Channel[] {
  const { bindings, chrome, diagnostics, docProjects, engine, engineDetails, loginMaterial, onboarding } = host;
  const { server, settings, shell, updates, windows } = host;
  const isDiagnosticsTest = shell.app.packaged && settings.diagnosticsTest;
  const { getE2EResourceSnapshot, ...browserHandlers } = host.guests.handlers;
  return [
    ...behind("window", {
      getServer: server.getServer,
      getVersion: server.getVersion,
      restartEngine: server.restartEngine,
      setDirectory({ window }, directory) {
        bindings.setDirectory(window.page.id, directory);
        return true;
      },
      setActiveSession({ window }, sessionID) {
        bindings.setSession(window.page.id, sessionID);
        return true;
      },
      restart() {
        shell.app.relaunch();
        setImmediate(() => shell.app.quit()); // the reply leaves first
        return true;
      },
      async openExternal(_request, url) {
        if (!isAllowedExternalURL(url)) throw new TypeError("invalid external URL");
        await shell.system.openExternal(url);
      },
      getWindowState: windows.handlers.getWindowState,
      newWindow: windows.handlers.newWindow,
      openSessionWindow: windows.handlers.openSessionWindow,
      openEngineDetails: engineDetails.handlers.openEngineDetails,
      setTitlebarTheme: chrome.setTitlebarTheme,
      zoomPdf,
      ...host.files.handlers,
      ...host.openWith.handlers,
      ...browserHandlers,
      ...host.browserMcp.handlers,
      ...host.notifications.handlers,
      ...host.knowledge.windowHandlers,
      listDocProjects: () => docProjects.list(),
      createDocProject: (_request, input) => docProjects.create(input),
      importDocMaterials: ({ window }, input) =>
        docProjects.importMaterials(input, async (question) => (await shell.dialogs?.open(window, question)) ?? []),
      openDocProjectFile: (_request, input) => docProjects.openFile(input, shell.system.openPath),
      ...updates.handlers,
      ...updates.simulationHandlers,
    }),
    ...behind("main-frame", {
      memorySupport: server.memorySupport,
      getWindowChrome: chrome.getWindowChrome,
      setTitlebarThemeSource: chrome.setTitlebarThemeSource,
      ...host.about.handlers,
      ...host.applicationMenu.handlers,
      ...host.cloud.mainFrame,
      ...host.contextMenus.handlers,
      ...host.fileMenu.handlers,
      ...host.knowledge.mainFrameHandlers,
      getOnboardingState: (_request, input) => onboarding.get(input),
      completeOnboarding: () => onboarding.complete(),
      diagnosticContext: () => diagnostics.open().context(),
      reportDiagnostic: (_request, event) => reportFromPage(diagnostics.open(), event),
    }),
    { channel: CHANNELS.cancelCloudTaskStream, gate: "own", handler: host.cloud.cancelCloudTaskStream },
    { channel: CHANNELS.recoveryReload, gate: "own", handler: windows.handlers.recoveryReload },
    { channel: CHANNELS.getLoginMaterial, gate: "own", handler: loginMaterial.handlers.get },
    { channel: CHANNELS.setLoginMaterial, gate: "own", handler: loginMaterial.handlers.set },
    { channel: CHANNELS.closeAbout, gate: "message", handler: engineDetails.handlers.closeAbout },
    { channel: CHANNELS.useOwnedEngine, gate: "message", handler: engineDetails.handlers.useOwnedEngine },
    ...(isDiagnosticsTest
      ? behind("window", {
          getE2EResourceSnapshot,
          getE2EDiagnostics: () => ({
            enginePid: engine.state.engineOwned ? (engine.state.engine?.pid ?? null) : null,
            engineOwned: engine.state.engineOwned,
            engineUrl: engine.state.engineUrl,
            resourcesPath: shell.app.folders.resources,
          }),
        })
      : []),
  ];
}

/** Bridge members without a channel in the table: the bridge leaves them out, and pages do without them. */
export function absentMembers(channels: readonly Channel[]): string[] {
  const present = new Set<string>(channels.map(({ channel }) => channel));
  return Object.entries(CHANNELS)
    .filter(([member, channel]) => !/^on[A-Z]/.test(member) && !present.has(channel))
    .map(([member]) => member);
}
