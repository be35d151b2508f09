/**
 * The bridge script of application windows. It runs in a world of its own before the page's scripts, at every load, and
 * is the only thing in a page that can reach the host's channels.
 */

import { APP_MENUS, type BridgeEnvironment, type BridgeOperations, CHANNELS } from "@ostrel/protocol/bridge";
import {
  attachmentInspectionInput,
  browserAnnotationInput,
  browserGuestActiveState,
  browserGuestRegistration,
  browserGuestUnregistration,
  browserUseInput,
  browserZoomInput,
  externalPathInput,
  fileContextMenuInput,
  fileMenuState,
  localPathInput,
  loginMaterialPayload,
  MAX_LOCAL_PATH_CHARS,
  onboardingSnapshot,
  parseTerminalContextMenu,
  RECOVERY_NONCE_PATTERN,
  readPreviewCapabilityInput,
  taskCompletionInput,
  terminalMenuResult,
  validSessionID,
  workspaceFilePaths,
} from "@ostrel/protocol/bridge-input";
import { hasExactKeys, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import type { BridgeHost } from "@ostrel/shell/bridge-host";
import { createKnowledgeBridge } from "./knowledge-bridge";
import { createSubscriptions } from "./subscriptions";

export default function installBridge(host: BridgeHost): void {
  const environment = bridgeEnvironment(host.data);
  host.expose("ostrel", createOstrelBridge(host, environment));
  if (location.protocol === "data:") host.expose("ostrelRecovery", createRecoveryBridge(host));
  markPlatform(environment.platform);
}

/** The members of `ostrel`. What this machine's shell or platform lacks is left out. */
export function createOstrelBridge(
  host: BridgeHost,
  environment: BridgeEnvironment,
): Record<string, (...values: never[]) => unknown> {
  const members = { ...createOperations(host), ...createSubscriptions(host), ...createKnowledgeBridge(host) };
  return Object.fromEntries(Object.entries(members).filter(([name]) => !environment.absent.includes(name)));
}

/** All that the recovery page may do: ask for its reload, with the nonce that the host wrote into it. */
export function createRecoveryBridge(host: BridgeHost) {
  return {
    async reload(...values: unknown[]): Promise<unknown> {
      const [nonce] = values;
      if (values.length !== 1 || typeof nonce !== "string" || !RECOVERY_NONCE_PATTERN.test(nonce)) {
        throw new TypeError("Invalid renderer recovery request");
      }
      return host.invoke(CHANNELS.recoveryReload, nonce);
    },
  };
}

function bridgeEnvironment(data: unknown): BridgeEnvironment {
  const { platform, absent } = isPlainRecord(data) ? data : {};
  return {
    platform: typeof platform === "string" ? platform : "",
    absent: Array.isArray(absent) ? absent.filter((name) => typeof name === "string") : [],
  };
}

/** Styles and views depend on this attribute, so it is set before the page's own (deferred) scripts run. */
function markPlatform(platform: string): void {
  const mark = () => document.documentElement.setAttribute("data-ostrel-platform", platform);
  if (document.readyState === "loading") document.addEventListener("readystatechange", mark, { once: true });
  else mark();
}

function createOperations(host: BridgeHost) {
  /** Sends nothing but the request, whatever the page passes. */
  const bare = (channel: string) => async () => host.invoke(channel);
  /** Sends what `check` returns. What it throws becomes a rejection: the call itself never throws. */
  const checked = (channel: string, check: (input: unknown) => unknown) => async (input: unknown) =>
    host.invoke(channel, check(input));
  const unchanged = (channel: string) => checked(channel, (input) => input);
  const oneOf = (channel: string, choices: readonly unknown[], refusal: string) =>
    checked(channel, (input) => (choices.includes(input) ? input : refuse(refusal)));
  const localPath = (channel: string, refusal: string) => checked(channel, (input) => localPathInput(input, refusal));
  /** Only the named fields are sent, if each passes. */
  const texts = (channel: string, keys: readonly string[], test: (text: string) => boolean, refusal: string) =>
    checked(channel, (input) => {
      const record = isPlainRecord(input) ? input : {};
      const entries = keys.map((key) => [key, record[key]] as const);
      const valid = entries.every(([, value]) => typeof value === "string" && test(value));
      return valid ? Object.fromEntries(entries) : refuse(refusal);
    });
  const droppedFile = (channel: string) => async (file: File) => {
    const path = await host.pathOf(file).catch(() => "");
    return path ? host.invoke(channel, path) : null;
  };
  const directoryOf = (input: unknown) => ({ directory: isPlainRecord(input) ? input["directory"] : undefined });
  const anyText = () => true;
  const notEmpty = (text: string) => text !== "";

  return {
    getServer: bare(CHANNELS.getServer),
    getVersion: bare(CHANNELS.getVersion),
    memorySupport: checked(CHANNELS.memorySupport, directoryOf),
    restartEngine: bare(CHANNELS.restartEngine),
    diagnosticContext: bare(CHANNELS.diagnosticContext),
    reportDiagnostic: unchanged(CHANNELS.reportDiagnostic),

    getWindowChrome: bare(CHANNELS.getWindowChrome),
    setDirectory: checked(CHANNELS.setDirectory, (input) =>
      isNonBlankText(input) ? input : refuse("directory must be a non-empty absolute path"),
    ),
    setActiveSession: checked(CHANNELS.setActiveSession, (input) =>
      input === null || validSessionID(input) ? input : refuse("invalid active session"),
    ),
    newWindow: bare(CHANNELS.newWindow),
    openSessionWindow: checked(CHANNELS.openSessionWindow, (input) => {
      const { directory, sessionID } = isPlainRecord(input) ? input : {};
      return isNonBlankText(directory) && validSessionID(sessionID)
        ? { directory, sessionID }
        : refuse("invalid session window input");
    }),
    restart: bare(CHANNELS.restart),
    openAbout: bare(CHANNELS.openAbout),
    openEngineDetails: bare(CHANNELS.openEngineDetails),
    openExternal: unchanged(CHANNELS.openExternal),

    updateFileMenuState: checked(CHANNELS.updateFileMenuState, fileMenuState),
    showTerminalContextMenu: async (input: unknown) =>
      terminalMenuResult(await host.invoke(CHANNELS.showTerminalContextMenu, parseTerminalContextMenu(input))),
    zoomPdf: oneOf(CHANNELS.zoomPdf, ["in", "out", "reset"], "invalid PDF zoom direction"),
    getWindowState: bare(CHANNELS.getWindowState),
    showAppMenu: oneOf(CHANNELS.showAppMenu, APP_MENUS, "invalid app menu"),
    showAppMenuCascade: checked(CHANNELS.showAppMenuCascade, (input) => {
      const isPlace = (value: unknown) => typeof value === "number" && value >= 0 && value <= 100_000;
      if (!isPlainRecord(input) || !hasExactKeys(input, ["x", "y"])) return refuse("invalid app menu anchor");
      const { x, y } = input;
      return isPlace(x) && isPlace(y) ? { x, y } : refuse("invalid app menu anchor");
    }),
    setTitlebarTheme: oneOf(CHANNELS.setTitlebarTheme, ["light", "dark"], "invalid titlebar theme"),
    setTitlebarThemeSource: oneOf(
      CHANNELS.setTitlebarThemeSource,
      ["system", "light", "dark"],
      "invalid titlebar theme source",
    ),
    getLoginMaterial: async () => loginMaterialPayload(await host.invoke(CHANNELS.getLoginMaterial), "snapshot"),
    setLoginMaterial: async (input: unknown) =>
      loginMaterialPayload(
        await host.invoke(CHANNELS.setLoginMaterial, loginMaterialPayload(input, "request")),
        "snapshot",
      ),

    pickDirectory: bare(CHANNELS.pickDirectory),
    pickWorkspaceDirectory: bare(CHANNELS.pickWorkspaceDirectory),
    pickAttachmentDirectory: bare(CHANNELS.pickAttachmentDirectory),
    pickDocFiles: bare(CHANNELS.pickDocFiles),
    resolveLocalDocFile: droppedFile(CHANNELS.resolveLocalDocFile),
    resolveLocalAttachment: droppedFile(CHANNELS.resolveLocalAttachment),
    getWorkspaceOpenTarget: bare(CHANNELS.getWorkspaceOpenTarget),
    openWorkspaceDirectory: bare(CHANNELS.openWorkspaceDirectory),
    showWorkspaceOpenMenu: bare(CHANNELS.showWorkspaceOpenMenu),
    openWorkspaceInFileManager: texts(
      CHANNELS.openWorkspaceInFileManager,
      ["directory"],
      notEmpty,
      "invalid workspace directory",
    ),
    workspaceDirectoryStatus: texts(
      CHANNELS.workspaceDirectoryStatus,
      ["directory"],
      notEmpty,
      "invalid workspace directory",
    ),
    existingWorkspaceFiles: checked(CHANNELS.existingWorkspaceFiles, (input) =>
      workspaceFilePaths(input, "invalid workspace file paths input"),
    ),
    listChildGitRepos: checked(CHANNELS.listChildGitRepos, directoryOf),

    listExternalDirectory: checked(CHANNELS.listExternalDirectory, externalPathInput),
    readExternalFile: checked(CHANNELS.readExternalFile, externalPathInput),
    inspectLocalAttachments: checked(CHANNELS.inspectLocalAttachments, attachmentInspectionInput),
    authorizeLocalFileLink: texts(
      CHANNELS.authorizeLocalFileLink,
      ["url"],
      (url) => url !== "" && url.length <= MAX_LOCAL_PATH_CHARS,
      "invalid local file link input",
    ),
    authorizeReadPreview: checked(CHANNELS.authorizeReadPreview, readPreviewCapabilityInput),
    readDocFile: localPath(CHANNELS.readDocFile, "invalid doc file input"),
    openLocalFile: localPath(CHANNELS.openLocalFile, "invalid local file input"),
    openLocalAttachment: localPath(CHANNELS.openLocalAttachment, "invalid local attachment input"),
    getFileOpenTarget: localPath(CHANNELS.getFileOpenTarget, "invalid file open target input"),
    showFileOpenMenu: localPath(CHANNELS.showFileOpenMenu, "invalid file open menu input"),
    showFileContextMenu: checked(CHANNELS.showFileContextMenu, fileContextMenuInput),
    workspaceHtmlPreviewURL: texts(
      CHANNELS.workspaceHtmlPreviewURL,
      ["path"],
      notEmpty,
      "invalid workspace HTML preview input",
    ),
    saveMarkdown: texts(CHANNELS.saveMarkdown, ["defaultName", "content"], anyText, "invalid Markdown save input"),
    installSkill: bare(CHANNELS.installSkill),
    removeSkill: unchanged(CHANNELS.removeSkill),

    listDocProjects: bare(CHANNELS.listDocProjects),
    createDocProject: texts(CHANNELS.createDocProject, ["name"], anyText, "invalid Doc project input"),
    importDocMaterials: texts(CHANNELS.importDocMaterials, ["projectId"], anyText, "invalid Doc material input"),
    openDocProjectFile: texts(
      CHANNELS.openDocProjectFile,
      ["projectId", "relativePath"],
      anyText,
      "invalid Doc project file input",
    ),

    getBrowserMcpState: bare(CHANNELS.getBrowserMcpState),
    retryBrowserMcp: bare(CHANNELS.retryBrowserMcp),
    browserRegisterGuest: checked(CHANNELS.browserRegisterGuest, browserGuestRegistration),
    browserUnregisterGuest: checked(CHANNELS.browserUnregisterGuest, browserGuestUnregistration),
    browserSetGuestActive: checked(CHANNELS.browserSetGuestActive, browserGuestActiveState),
    browserUse: checked(CHANNELS.browserUse, browserUseInput),
    browserAnnotate: checked(CHANNELS.browserAnnotate, browserAnnotationInput),
    browserZoom: checked(CHANNELS.browserZoom, browserZoomInput),

    notifyTaskComplete: checked(CHANNELS.notifyTaskComplete, taskCompletionInput),
    getOnboardingState: async (input: unknown) => {
      const exact = isPlainRecord(input) && hasExactKeys(input, ["legacyProfile"]);
      const legacyProfile = exact ? input["legacyProfile"] : undefined;
      if (typeof legacyProfile !== "boolean") return refuse("invalid onboarding initialization");
      return onboardingSnapshot(await host.invoke(CHANNELS.getOnboardingState, { legacyProfile }));
    },
    completeOnboarding: async () => onboardingSnapshot(await host.invoke(CHANNELS.completeOnboarding)),

    getUpdateState: bare(CHANNELS.getUpdateState),
    checkForUpdate: bare(CHANNELS.checkForUpdate),
    downloadUpdate: bare(CHANNELS.downloadUpdate),
    cancelUpdateDownload: bare(CHANNELS.cancelUpdateDownload),
    installUpdate: bare(CHANNELS.installUpdate),
    getUpdateBetaState: bare(CHANNELS.getUpdateBetaState),
    setUpdateBetaEnabled: checked(CHANNELS.setUpdateBetaEnabled, (input) => {
      if (typeof input !== "boolean") throw new Error("Invalid update preference");
      return input;
    }),
    confirmUpdateBoot: bare(CHANNELS.confirmUpdateBoot),

    cloudTaskOperation: unchanged(CHANNELS.cloudTaskOperation),

    setE2EUpdateState: unchanged(CHANNELS.setE2EUpdateState),
    getE2EUpdateProbe: bare(CHANNELS.getE2EUpdateProbe),
    getE2EDiagnostics: bare(CHANNELS.getE2EDiagnostics),
    getE2EResourceSnapshot: bare(CHANNELS.getE2EResourceSnapshot),
  } satisfies Record<keyof BridgeOperations, unknown>;
}

function refuse(message: string): never {
  throw new TypeError(message);
}
