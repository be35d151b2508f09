/**
 * The bridge `ostrel`: everything a page can ask of the host, and everything the host tells a page.
 * The bridge script builds it once per page load; `getDesktopBridge` reads it.
 */

import type { KnowledgeChange, KnowledgeCredentialReply, KnowledgeServiceReply } from "./knowledge";
import type { BetaUpdateState, UpdateState } from "./update";

// --- Engine, versions, memory -------------------------------------------------------------------

/** What a window needs to reach the engine. */
export interface EngineServerInfo {
  readonly url: string;
  /** Absent for an adopted engine. */
  readonly password?: string;
  readonly directory: string;
  /** The directory is only the start-up default, not one that the user chose. */
  readonly bootstrapDirectory: boolean;
  readonly visualCompanionScripts: readonly string[];
}

/** A development engine that was found running and not taken over. */
export interface EngineAdoptionRefusal {
  readonly url: string;
  /**
   * The type doesn't tie `reason` to `version`, so test `version` for null by itself instead of
   * inferring it from "unversioned".
   */
  readonly reason: "unversioned" | "outdated";
  readonly version: string | null;
  readonly floor: string;
}

/**
 * A page must be able to draw itself with no engine at all: `engine` is then "unknown", and
 * `engineUrl` and `adoptionRefusal` may both be null. The shell, platform and `ostrel` fields are
 * plain strings in any case.
 */
export interface VersionInfo {
  readonly ostrel: string;
  /** "unknown" until an engine has reported one. */
  readonly engine: string;
  readonly engineOwned: boolean;
  readonly engineUrl: string | null;
  readonly adoptionRefusal: EngineAdoptionRefusal | null;
  readonly platform: string;
  readonly arch: string;
  /** Version of the desktop shell that the host runs on. */
  readonly shell: string;
}

/**
 * These values report changes. None of them stands for an engine that has run undisturbed from the
 * start, so a page mustn't wait for an event before it treats the engine as up.
 */
export type EngineStatus = "unavailable" | "restarting" | "restarted";

/**
 * Only `status` is sure to be there. The type links none of the other fields to a status, so read
 * each one as possibly absent, whichever status arrives.
 */
export interface EngineStateEvent {
  readonly status: EngineStatus;
  readonly reason?: string;
  /**
   * Null and absent are two different cases here, as they are for `signal`: null is a value that
   * was sent, absent means that the event says nothing about it. Exit code 0 is falsy too, so
   * compare explicitly.
   */
  readonly exitCode?: number | null;
  readonly signal?: string | null;
  readonly oom?: boolean;
  readonly logTail?: string;
  readonly attempt?: number;
  readonly maxAttempts?: number;
  readonly delayMs?: number;
  /**
   * Either true or left out, so a plain truth test is enough and a comparison with false doesn't
   * compile.
   */
  readonly autoRestartExhausted?: true;
}

/**
 * A restart can fail in two ways: the promise resolves with `ok: false` and an `error`, or it
 * rejects as any other bridge request may. A caller has to handle both. `error` can be read only
 * after `ok` has been tested.
 */
export type EngineRestartReply = { readonly ok: true } | { readonly ok: false; readonly error: string };

export interface MemoryFeatureSupport {
  readonly support: "ready" | "blocked" | "unsupported";
  readonly defaultOn: boolean;
}

/**
 * The ratio is sent along with both byte counts and isn't computed here, so whoever fills this in
 * must take all three from one reading.
 */
export interface MemoryTarget {
  readonly usedBytes: number;
  readonly budgetBytes: number;
  readonly ratio: number;
}

/**
 * A level can come without either target. Check `engine` and `renderer` separately before showing
 * numbers for them.
 */
export interface MemoryPressure {
  readonly level: "ok" | "warn" | "critical";
  readonly engine?: MemoryTarget;
  readonly renderer?: MemoryTarget;
}

export interface DiagnosticContext {
  /** Pseudonym of the account: 64 hexadecimal digits. */
  readonly owner: string | null;
  /**
   * Independent of `owner`: the type allows true together with a null owner, so test both before
   * relying on an account.
   */
  readonly enabled: boolean;
}

// --- Windows, menus, login material -------------------------------------------------------------

export interface WindowState {
  readonly maximized: boolean;
  readonly fullscreen: boolean;
}

export interface WindowChromeInfo {
  readonly compactMacControls: boolean;
}

export interface SessionWindowInput {
  readonly directory: string;
  readonly sessionID: string;
}

/**
 * The four flags match the four entries of `FILE_MENU_COMMANDS` by name, but no type connects
 * them. Whoever adds a command has to think of its flag here as well.
 */
export interface FileMenuState {
  readonly canNewSession: boolean;
  readonly canOpenFolder: boolean;
  readonly canCloseProject: boolean;
  readonly canLogout: boolean;
}

/**
 * The list exists at run time, so it can be looped over or used to check input, and the type below
 * is derived from it. Without `as const` the elements would be plain strings and `FileMenuCommand`
 * would accept any text. As it stands, "logout" compiles and "save" doesn't.
 */
export const FILE_MENU_COMMANDS = ["new-session", "open-folder", "close-project", "logout"] as const;
export type FileMenuCommand = (typeof FILE_MENU_COMMANDS)[number];

/**
 * Works like `FILE_MENU_COMMANDS`: a new entry here also widens `AppMenuID`, and with it what
 * `showAppMenu` accepts.
 */
export const APP_MENUS = ["file", "edit", "view", "help"] as const;
export type AppMenuID = (typeof APP_MENUS)[number];

export interface AppMenuAnchor {
  readonly x: number;
  readonly y: number;
}

export interface TerminalMenuInput {
  readonly selectionText: string;
  readonly canPaste: boolean;
}

/**
 * Narrow on `action` first: `text` exists only for "paste" and `message` only for "error". An
 * "error" arrives as a resolved value, so a catch block alone doesn't see it.
 */
export type TerminalMenuResult =
  | { readonly action: "cancel" | "copied" | "selectAll" }
  | { readonly action: "paste"; readonly text: string }
  | { readonly action: "error"; readonly message: string };

export type PdfZoomDirection = "in" | "out" | "reset";

/**
 * `LoginMaterialState` extends this and so repeats all four fields. That lets a page compare
 * `documentEpoch` and `generation` with its latest request and drop a state that answers an
 * earlier one: with generation 3 sent last, a state that carries 2 is out of date.
 */
export interface LoginMaterialRequest {
  /**
   * A literal type: any other number fails to compile, so a change of format has to be made here,
   * and then in each place that builds a request.
   */
  readonly version: 1;
  readonly documentEpoch: string;
  readonly generation: number;
  readonly active: boolean;
}

export type LoginMaterial = "opaque" | "vibrancy" | "acrylic";
export type LoginMaterialReason =
  | "inactive"
  | "native"
  | "unsupported"
  | "reduced-transparency"
  | "high-contrast"
  | "error";

/**
 * The same shape comes back from `getLoginMaterial` and `setLoginMaterial` and arrives through
 * `onLoginMaterialChanged`, so one function can handle all three sources.
 */
export interface LoginMaterialState extends LoginMaterialRequest {
  /**
   * Found in the state but not in the request, so it is separate from `generation`, which the
   * state repeats from the request's shape.
   */
  readonly revision: number;
  readonly material: LoginMaterial;
  /**
   * Present for each material, not just for "opaque", and the type doesn't limit which reason goes
   * with which material.
   */
  readonly reason: LoginMaterialReason;
  readonly dark: boolean;
  readonly highContrast: boolean;
  readonly reducedTransparency: boolean;
}

export interface OnboardingState {
  readonly version: 1;
  readonly status: "pending" | "completed";
  /** The state holds for this run only: it couldn't be written. */
  readonly persistenceError?: true;
}

// --- Local files --------------------------------------------------------------------------------

/** A file or folder that the user picked or dropped, and that the window may now read. */
export interface LocalFileInspection {
  readonly path: string;
  readonly name: string;
  readonly mime: string;
  readonly size: number;
  /**
   * Set for folders and left out for files, so test for "directory" and take anything else as a
   * file. `AttachmentInspection.type` differs: it can name both cases.
   */
  readonly kind?: "directory";
}

/** Message part that a file was attached to; it goes beside the request's own `path`. */
export interface AttachmentPartSource {
  readonly messageID: string;
  readonly partID: string;
}

/**
 * The path is added because an inspection covers many paths at once, and each source has to say
 * which of them it belongs to. A request about one file has its path beside the source, so there
 * `AttachmentPartSource` is enough.
 */
export interface AttachmentSource extends AttachmentPartSource {
  readonly path: string;
}

/**
 * Trouble with one path is reported as a status of that path, so a reply can hold "ready" for one
 * file and "missing" for the next.
 */
export type AttachmentStatus =
  | "ready"
  | "too-large"
  | "unsupported"
  | "not-granted"
  | "missing"
  | "permission-denied"
  | "unavailable";

/**
 * `type`, `mime` and `size` are optional for every status, "ready" included. Match results to
 * requests by `path`.
 */
export interface AttachmentInspection {
  readonly path: string;
  readonly status: AttachmentStatus;
  readonly type?: "file" | "directory";
  readonly mime?: string;
  readonly size?: number;
}

export interface AttachmentInspectionInput {
  readonly paths: readonly string[];
  readonly sources?: readonly AttachmentSource[];
  readonly sessionID?: string;
}

/** Input of every request about one local file. */
export interface LocalPathInput {
  readonly path: string;
  readonly sessionID?: string;
  readonly attachmentSource?: AttachmentPartSource;
}

export interface FileContextMenuInput extends LocalPathInput {
  readonly allowAddToChat?: boolean;
}

/**
 * Has no attachment source, unlike `LocalPathInput`. TypeScript compares shapes, so a variable of
 * that other type is still accepted here, and its extra field then travels along at run time.
 */
export interface ExternalPathInput {
  readonly path: string;
  readonly sessionID?: string;
}

/** The tool call through which the agent read the file that the page wants to preview. */
export interface ReadPreviewCapabilityInput {
  readonly path: string;
  readonly sessionID: string;
  readonly messageID: string;
  readonly callID: string;
  readonly partID: string;
}

export interface ExternalDirectoryEntry {
  readonly name: string;
  readonly path: string;
  /**
   * Test this before using `mime` or `size`: both are required for folders as well, so their
   * presence doesn't mark an entry as a file.
   */
  readonly type: "directory" | "file";
  readonly mime: string;
  readonly size: number;
}

export interface ExternalDirectoryListing {
  /** Workspace or granted folder that covers the listed one. */
  readonly rootPath: string;
  readonly currentPath: string;
  /**
   * May be absent, so check it before offering a way up from the listed folder.
   */
  readonly parentPath?: string;
  readonly entries: readonly ExternalDirectoryEntry[];
}

/** Images come as `dataURL`, texts as `content`. */
export interface ExternalFile {
  readonly path: string;
  readonly name: string;
  readonly mime: string;
  readonly size: number;
  readonly dataURL?: string;
  /**
   * Compare with undefined instead of testing for truth: an empty text is "" and would otherwise
   * look like a file without content. Both this and `dataURL` are optional, so a caller also needs
   * a branch for neither.
   */
  readonly content?: string;
}

/** A whole file for the preview panel. */
export interface PreviewFile {
  readonly name: string;
  readonly mime: string;
  /**
   * Base64 uses four characters for every three bytes, so 3,000 bytes make a string of 4,000. The
   * length of this string is therefore not the size of the file.
   */
  readonly base64: string;
  readonly size: number;
}

/**
 * Carries neither contents nor size, unlike `PreviewFile`; a page that holds one still has to
 * request the file itself.
 */
export interface PreviewFileReference {
  readonly path: string;
  readonly name: string;
  readonly mime: string;
}

/**
 * "cancelled" is separate from "error" so that a page can stay silent when there is no reason to
 * show. `ReadPreviewGrant` has no such case.
 */
export type FileLinkGrant =
  | { readonly status: "ready"; readonly file: LocalFileInspection }
  | { readonly status: "cancelled" }
  | { readonly status: "error"; readonly reason: string };

export type ReadPreviewGrant =
  | { readonly status: "ready"; readonly file: PreviewFileReference }
  | { readonly status: "error"; readonly reason: string };

export interface OpenTarget {
  readonly label: string;
  /** PNG data address, or "" when there is no icon. */
  readonly iconDataURL: string;
}

/**
 * The two shapes share no field, so test with `"error" in result`. Reading `result.error` straight
 * away doesn't compile.
 */
export type OpenResult = { readonly opened: true } | { readonly error: string };
/**
 * `action` may be missing although the menu was shown; that is a normal result and not an error.
 */
export type FileMenuResult = { readonly shown: true; readonly action?: string } | { readonly error: string };
export type WorkspaceDirectoryStatus = "directory" | "not-directory" | "missing" | "inaccessible";

export interface MarkdownSaveInput {
  readonly defaultName: string;
  readonly content: string;
}

/**
 * `saved: false` brings no path and no reason. A refusal by the host isn't reported this way but
 * rejects the promise.
 */
export type MarkdownSaveResult = { readonly saved: false } | { readonly saved: true; readonly path: string };
export type SkillInstallResult = { readonly name: string; readonly location: string } | { readonly error: string };
export type SkillRemoveResult = { readonly ok: true } | { readonly error: string };

export interface ChildRepository {
  readonly name: string;
  readonly directory: string;
  readonly relativePath: string;
}

/**
 * The list is there even when `ok` is false, so an empty list by itself doesn't prove that a
 * folder has no repositories. Look at `ok` first.
 */
export interface ChildRepositoryReply {
  readonly ok: boolean;
  readonly repositories: readonly ChildRepository[];
}

// --- Built-in browser ---------------------------------------------------------------------------

export interface BrowserGuestRegistration {
  readonly browserID: string;
  readonly guestID: number;
  readonly sessionID: string;
}

export interface BrowserGuestActiveState {
  readonly browserID: string;
  readonly active: boolean;
}

/**
 * This list and the union below are kept in step by hand: an action added to one isn't added to
 * the other. `BrowserUseActivity` takes its action type from this list.
 */
export const BROWSER_ACTIONS = ["navigate", "click", "type", "key", "scroll", "inspect", "screenshot"] as const;
export type BrowserAction = (typeof BROWSER_ACTIONS)[number];

/**
 * The intersection gives `browserID` to each branch, and `action` decides which other fields are
 * allowed. A click needs both `x` and `y`, while a scroll compiles with no distance and no point
 * at all, so its receiver must cope with all four missing.
 */
export type BrowserActionInput = { readonly browserID: string } & (
  | { readonly action: "navigate"; readonly url: string }
  | {
      readonly action: "click";
      readonly x: number;
      readonly y: number;
      readonly button?: string;
      readonly clickCount?: number;
    }
  | { readonly action: "type"; readonly text: string }
  | { readonly action: "key"; readonly key: string; readonly modifiers?: readonly unknown[] }
  | {
      readonly action: "scroll";
      readonly deltaX?: number;
      readonly deltaY?: number;
      readonly x?: number;
      readonly y?: number;
    }
  | { readonly action: "inspect" }
  | { readonly action: "screenshot"; readonly maxWidth?: number; readonly maxHeight?: number }
);

/** Points are fractions of the page's view, from 0 to 1. */
export interface BrowserAnnotationInput {
  readonly browserID: string;
  readonly url: string;
  /**
   * For example, 0.25 in a view 1,200 wide is the point 300 from its left edge.
   * `BrowserActionInput` makes no such promise for its own `x` and `y`, so don't pass values from
   * one to the other unconverted.
   */
  readonly x: number;
  readonly y: number;
  readonly preview?: boolean;
}

export interface BrowserAnnotation {
  readonly url: string;
  readonly title: string;
  readonly tag: string;
  readonly label?: string;
  readonly text?: string;
  readonly selector: string;
  readonly rect: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly viewport: { readonly width: number; readonly height: number };
  /**
   * A caller must manage without it; a field marked `privateInput` comes without its picture.
   */
  readonly screenshot?: { readonly dataURL: string; readonly bytes: number };
  /** A field where somebody types: its value and picture are withheld. */
  readonly privateInput?: true;
}

export interface BrowserZoomInput {
  readonly browserID: string;
  readonly url: string;
  /**
   * May be left out, but the reply of `browserZoom` contains a factor in either case.
   */
  readonly factor?: number;
}

/**
 * Identifies the guest by `guestID` alone. To find the browser it belongs to, a page has to
 * remember the pair that it gave to `browserRegisterGuest`.
 */
export interface BrowserGuestHealth {
  readonly guestID: number;
  readonly state: "unresponsive" | "responsive";
}

export interface BrowserUseActivity {
  /**
   * A reduced form of `BrowserActionInput`: it has no field for the text of a "type" action or the
   * key of a "key" action, so an activity display can't show them.
   */
  readonly request: {
    readonly browserID: string;
    readonly action: BrowserAction;
    readonly url?: string;
    readonly x?: number;
    readonly y?: number;
  };
  /**
   * The type doesn't bind `result` to "finish" or `error` to "error", so check that the field
   * exists as well as the phase.
   */
  readonly phase: "start" | "finish" | "error";
  readonly result?: Readonly<Record<string, unknown>>;
  readonly error?: { readonly message: string };
}

export interface BrowserMcpReadinessSnapshot {
  readonly status: "preparing" | "ready" | "unsupported" | "error";
}

export interface BrowserOpenRequest {
  readonly browserID: string;
  readonly sessionID: string;
}

// --- Notices ------------------------------------------------------------------------------------

export interface TaskCompletionInput {
  readonly completionID: string;
  readonly directory: string;
  readonly sessionID: string;
  readonly title: string;
  readonly finalReply?: string;
  readonly foreground?: boolean;
  readonly requestID?: string;
}

export interface TaskCompletionReply {
  readonly notified: boolean;
  readonly unreadCount: number;
}

/**
 * Has the directory, session and request of a `TaskCompletionInput` but not its `completionID`, so
 * an opened notice can't be matched to a completion by that ID.
 */
export interface TaskNotificationTarget {
  readonly directory: string;
  readonly sessionID: string;
  readonly requestID?: string;
}

// --- Cloud tasks --------------------------------------------------------------------------------

export interface CloudOperationInput {
  readonly directory: string;
  /**
   * Any string compiles, so a misspelled action shows up only at run time. The same input type
   * serves `cloudTaskOperation` and `cloudTaskStream`.
   */
  readonly action: string;
  readonly taskID: string;
  readonly after?: number;
  readonly entry?: string;
  readonly body?: Readonly<Record<string, unknown>>;
}

/**
 * `cloudTaskOperation` leaves `T` at its default, so `value` is unknown there and must be checked
 * before use. Failures with a `code` are resolved values, in addition to possible rejections.
 */
export type CloudReply<T = unknown> =
  | { readonly ok: true; readonly value: T }
  | { readonly ok: false; readonly code: string; readonly message: string };

/**
 * Connection changes and data share one callback. A stream has no error callback, so a lost
 * connection has to be read from a "connection" frame with `connected: false`, and `retry` and
 * `message` may be missing even then.
 */
export type CloudStreamFrame =
  | {
      readonly event: "connection";
      readonly connected: boolean;
      readonly retry?: "stop" | "backoff";
      readonly message?: string;
    }
  | { readonly event: "trace" | "signals"; readonly data: unknown };

// --- The bridge ---------------------------------------------------------------------------------

/** Ends a subscription; a second call does nothing. */
export type Unsubscribe = () => void;

/** Requests. Refused input, and whatever the host refuses, rejects with the reason as message. */
export interface BridgeOperations {
  getServer(): Promise<EngineServerInfo>;
  getVersion(): Promise<VersionInfo>;
  memorySupport(input: { readonly directory: string }): Promise<MemoryFeatureSupport>;
  restartEngine(): Promise<EngineRestartReply>;
  diagnosticContext(): Promise<DiagnosticContext>;
  /**
   * Accepts any value, so the compiler gives a caller no help with the shape of an event.
   */
  reportDiagnostic(event: unknown): Promise<boolean>;

  getWindowChrome(): Promise<WindowChromeInfo>;
  /**
   * The type `true` means that there is no false to test for: a refusal is a rejection. Where a
   * request returns `boolean`, such as `showAppMenu`, false is an ordinary answer and must be
   * handled.
   */
  setDirectory(directory: string): Promise<true>;
  setActiveSession(sessionID: string | null): Promise<true>;
  newWindow(): Promise<true>;
  openSessionWindow(input: SessionWindowInput): Promise<true>;
  restart(): Promise<true>;
  openAbout(): Promise<void>;
  openEngineDetails(): Promise<void>;
  openExternal(url: string): Promise<void>;

  updateFileMenuState(state: FileMenuState): Promise<true>;
  showTerminalContextMenu(input: TerminalMenuInput): Promise<TerminalMenuResult>;
  zoomPdf(direction: PdfZoomDirection): Promise<true>;
  getWindowState(): Promise<WindowState>;
  showAppMenu(menu: AppMenuID): Promise<boolean>;
  showAppMenuCascade(anchor: AppMenuAnchor): Promise<boolean>;
  setTitlebarTheme(theme: "light" | "dark"): Promise<boolean>;
  setTitlebarThemeSource(source: "system" | "light" | "dark"): Promise<boolean>;
  getLoginMaterial(): Promise<LoginMaterialState>;
  setLoginMaterial(request: LoginMaterialRequest): Promise<LoginMaterialState>;

  /**
   * Having no folder to return gives null and not a rejection. `pickDocFiles` has no null in its
   * type, so there the same case has to be an empty list.
   */
  pickDirectory(): Promise<string | null>;
  pickWorkspaceDirectory(): Promise<string | null>;
  pickAttachmentDirectory(): Promise<LocalFileInspection | null>;
  pickDocFiles(): Promise<readonly LocalFileInspection[]>;
  /**
   * A DOM `File` tells a page its name but not its full path; the path comes back in the
   * inspection, and null means that there is none to use.
   */
  resolveLocalDocFile(file: File): Promise<LocalFileInspection | null>;
  resolveLocalAttachment(file: File): Promise<LocalFileInspection | null>;
  getWorkspaceOpenTarget(): Promise<OpenTarget>;
  openWorkspaceDirectory(): Promise<boolean>;
  showWorkspaceOpenMenu(): Promise<true>;
  openWorkspaceInFileManager(input: { readonly directory: string }): Promise<boolean>;
  workspaceDirectoryStatus(input: { readonly directory: string }): Promise<WorkspaceDirectoryStatus>;
  /**
   * The reply is a list of paths and not one flag per input, so look paths up by value, not by
   * position: if the first and third of three exist, the reply has two entries.
   */
  existingWorkspaceFiles(input: { readonly paths: readonly string[] }): Promise<readonly string[]>;
  listChildGitRepos(input: { readonly directory: string }): Promise<ChildRepositoryReply>;

  listExternalDirectory(input: ExternalPathInput): Promise<ExternalDirectoryListing>;
  readExternalFile(input: ExternalPathInput): Promise<ExternalFile>;
  inspectLocalAttachments(input: AttachmentInspectionInput): Promise<readonly AttachmentInspection[]>;
  authorizeLocalFileLink(input: { readonly url: string }): Promise<FileLinkGrant>;
  authorizeReadPreview(input: ReadPreviewCapabilityInput): Promise<ReadPreviewGrant>;
  readDocFile(input: LocalPathInput): Promise<PreviewFile>;
  openLocalFile(input: LocalPathInput): Promise<OpenResult>;
  openLocalAttachment(input: LocalPathInput): Promise<OpenResult>;
  getFileOpenTarget(input: LocalPathInput): Promise<OpenTarget | null>;
  showFileOpenMenu(input: LocalPathInput): Promise<boolean>;
  showFileContextMenu(input: FileContextMenuInput): Promise<FileMenuResult>;
  workspaceHtmlPreviewURL(input: { readonly path: string }): Promise<{ readonly url: string }>;
  saveMarkdown(input: MarkdownSaveInput): Promise<MarkdownSaveResult>;
  /**
   * There are three outcomes: null, an `error`, or a name with its location. Test for null first,
   * because `in` throws on it.
   */
  installSkill(): Promise<SkillInstallResult | null>;
  removeSkill(name: string): Promise<SkillRemoveResult>;

  /**
   * The four document project requests resolve to unknown, so a changed reply isn't caught by the
   * compiler and each caller has to check what it gets.
   */
  listDocProjects(): Promise<unknown>;
  createDocProject(input: { readonly name: string }): Promise<unknown>;
  importDocMaterials(input: { readonly projectId: string }): Promise<unknown>;
  openDocProjectFile(input: { readonly projectId: string; readonly relativePath: string }): Promise<unknown>;

  getBrowserMcpState(): Promise<BrowserMcpReadinessSnapshot>;
  retryBrowserMcp(): Promise<BrowserMcpReadinessSnapshot | undefined>;
  browserRegisterGuest(input: BrowserGuestRegistration): Promise<{ readonly browserID: string }>;
  /**
   * Takes the full registration, `guestID` included, so the host can tell the guest that is
   * leaving from another one under the same `browserID`.
   */
  browserUnregisterGuest(input: BrowserGuestRegistration): Promise<{ readonly ok: true; readonly removed: boolean }>;
  browserSetGuestActive(
    input: BrowserGuestActiveState,
  ): Promise<{ readonly ok: true; readonly browserID: string; readonly active: boolean }>;
  browserUse(input: BrowserActionInput): Promise<unknown>;
  browserAnnotate(input: BrowserAnnotationInput): Promise<BrowserAnnotation>;
  browserZoom(input: BrowserZoomInput): Promise<{ readonly factor: number }>;

  notifyTaskComplete(input: TaskCompletionInput): Promise<TaskCompletionReply>;
  getOnboardingState(input: { readonly legacyProfile: boolean }): Promise<OnboardingState>;
  completeOnboarding(): Promise<OnboardingState>;

  getUpdateState(): Promise<UpdateState>;
  /**
   * This and the next three requests resolve without a value. What came of them has to be read
   * from `getUpdateState` or `onUpdateState`.
   */
  checkForUpdate(): Promise<void>;
  downloadUpdate(): Promise<void>;
  cancelUpdateDownload(): Promise<void>;
  installUpdate(): Promise<void>;
  getUpdateBetaState(): Promise<BetaUpdateState>;
  setUpdateBetaEnabled(enabled: boolean): Promise<BetaUpdateState>;
  confirmUpdateBoot(): Promise<boolean>;

  cloudTaskOperation(input: CloudOperationInput): Promise<CloudReply>;

  setE2EUpdateState(transition: string): Promise<true>;
  getE2EUpdateProbe(): Promise<{ readonly check: number; readonly download: number; readonly install: number }>;
  getE2EDiagnostics(): Promise<unknown>;
  getE2EResourceSnapshot(): Promise<unknown>;
}

export interface KnowledgeOperations {
  /**
   * `token` is optional for every action, so the compiler doesn't notice a "save" without one.
   * Pass a `requestID` if the call may have to be stopped, since `knowledgeCredentialCancel` needs
   * that ID.
   */
  knowledgeCredential(input: {
    readonly action: "status" | "test" | "save" | "delete" | "authorize";
    readonly token?: string;
    readonly requestID?: string;
  }): Promise<KnowledgeCredentialReply>;
  knowledgeCredentialCancel(input: { readonly requestID: string }): Promise<void>;
  knowledgeWorkspaceStatus(input: { readonly expectedDirectory: string }): Promise<KnowledgeCredentialReply>;
  knowledgeProjects(input: { readonly expectedDirectory: string }): Promise<KnowledgeCredentialReply>;
  knowledgeConnect(input: {
    readonly expectedDirectory: string;
    readonly projectId: string;
  }): Promise<KnowledgeCredentialReply>;
  verifyKnowledgeNexilToken(input: { readonly token: string }): Promise<unknown>;
  /**
   * Apart from `action`, any field with any value compiles, so the receiver has to check each
   * field it reads.
   */
  knowledge(request: { readonly action: string; readonly [field: string]: unknown }): Promise<KnowledgeServiceReply>;
  /**
   * Returns nothing to wait for, so a caller can't learn whether it had an effect. It takes no ID
   * either, unlike `knowledgeCredentialCancel`, and so can't name one request among several.
   */
  cancelKnowledge(): void;
}

/** Each takes a callback and returns its unsubscribe function. */
export interface BridgeSubscriptions {
  /**
   * No request returns an `EngineStateEvent`, so a page that subscribes late has no way to ask for
   * the events it missed.
   */
  onEngineState(callback: (event: EngineStateEvent) => void): Unsubscribe;
  onMemoryPressure(callback: (pressure: MemoryPressure) => void): Unsubscribe;
  onUpdateState(callback: (state: UpdateState) => void): Unsubscribe;
  onUpdateBetaState(callback: (state: BetaUpdateState) => void): Unsubscribe;
  onUpdateOpenRequested(callback: (request: { readonly check: boolean }) => void): Unsubscribe;
  onOpenSettingsRequested(callback: () => void): Unsubscribe;
  onFileMenuAction(callback: (command: FileMenuCommand) => void): Unsubscribe;
  onTaskNotificationOpen(callback: (target: TaskNotificationTarget) => void): Unsubscribe;
  onOnboardingChanged(callback: (state: OnboardingState) => void): Unsubscribe;
  onLoginMaterialChanged(callback: (state: LoginMaterialState) => void): Unsubscribe;
  /**
   * Nothing here promises a first call with the current state. A page that needs it at once should
   * subscribe and then call `getWindowState`; in the opposite order, a change between the two
   * steps would be lost.
   */
  onWindowState(callback: (state: WindowState) => void): Unsubscribe;
  onBrowserMcpState(callback: (snapshot: BrowserMcpReadinessSnapshot) => void): Unsubscribe;
  onBrowserUseActivity(callback: (activity: BrowserUseActivity) => void): Unsubscribe;
  onBrowserGuestHealth(callback: (health: BrowserGuestHealth) => void): Unsubscribe;
  onBrowserUseOpenRequested(callback: (request: BrowserOpenRequest) => void): Unsubscribe;
  /** The callback says whether the window shows this very session. */
  onBrowserUseSessionCheck(
    callback: (check: { readonly sessionID: string }) => boolean | Promise<boolean>,
  ): Unsubscribe;
  onKnowledgeChanged(callback: (change: KnowledgeChange) => void): Unsubscribe;
  /**
   * Returns at once and without a promise, so `onFrame` is the place where a page learns how the
   * stream is doing. Frames and cancellation have channels of their own in `CHANNELS`, listed
   * after the members.
   */
  cloudTaskStream(input: CloudOperationInput, onFrame: (frame: CloudStreamFrame) => void): Unsubscribe;
}

/**
 * `CHANNELS` is checked against the keys of this type, so a member added to any of the three
 * interfaces fails to compile until it has a channel.
 */
export type BridgeMembers = BridgeOperations & KnowledgeOperations & BridgeSubscriptions;

/** What a page sees. Test for a member before you call it: some depend on the platform and the shell. */
export type OstrelBridge = Readonly<Partial<BridgeMembers>>;

/** What the host tells a window's bridge script when it creates the window. */
export type BridgeEnvironment = {
  readonly platform: string;
  /** Members that this machine's shell can't serve. */
  readonly absent: readonly string[];
};

// --- Channels -----------------------------------------------------------------------------------

/** Channel of each bridge member, and of the few messages that belong to no member. */
export const CHANNELS = {
  getServer: "ostrel:get-server",
  getVersion: "ostrel:version",
  memorySupport: "ostrel:memory-support",
  restartEngine: "ostrel:engine-restart",
  diagnosticContext: "ostrel:diagnostic-context",
  reportDiagnostic: "ostrel:diagnostic-report",

  getWindowChrome: "ostrel:window-chrome",
  setDirectory: "ostrel:set-directory",
  setActiveSession: "ostrel:set-active-session",
  newWindow: "ostrel:new-window",
  openSessionWindow: "ostrel:open-session-window",
  restart: "ostrel:restart",
  openAbout: "ostrel:about-open",
  openEngineDetails: "ostrel:engine-details",
  openExternal: "ostrel:open-external",

  updateFileMenuState: "ostrel:update-file-menu-state",
  showTerminalContextMenu: "ostrel:terminal-context-menu",
  zoomPdf: "ostrel:pdf-zoom",
  getWindowState: "ostrel:window-get-state",
  showAppMenu: "ostrel:show-app-menu",
  showAppMenuCascade: "ostrel:show-app-menu-cascade",
  setTitlebarTheme: "ostrel:set-titlebar-theme",
  setTitlebarThemeSource: "ostrel:set-titlebar-theme-source",
  getLoginMaterial: "ostrel:login-material:get",
  setLoginMaterial: "ostrel:login-material:set",

  pickDirectory: "ostrel:pick-directory",
  pickWorkspaceDirectory: "ostrel:pick-workspace-directory",
  pickAttachmentDirectory: "ostrel:pick-attachment-directory",
  pickDocFiles: "ostrel:pick-doc-files",
  resolveLocalDocFile: "ostrel:register-doc-file",
  resolveLocalAttachment: "ostrel:register-local-attachment",
  getWorkspaceOpenTarget: "ostrel:get-workspace-open-target",
  openWorkspaceDirectory: "ostrel:open-workspace-directory",
  showWorkspaceOpenMenu: "ostrel:show-workspace-open-menu",
  openWorkspaceInFileManager: "ostrel:open-workspace-in-file-manager",
  workspaceDirectoryStatus: "ostrel:workspace-directory-status",
  existingWorkspaceFiles: "ostrel:existing-workspace-files",
  listChildGitRepos: "ostrel:child-git-repos",

  listExternalDirectory: "ostrel:list-external-directory",
  readExternalFile: "ostrel:read-external-file",
  inspectLocalAttachments: "ostrel:inspect-local-attachments",
  authorizeLocalFileLink: "ostrel:authorize-local-file-link",
  authorizeReadPreview: "ostrel:authorize-read-preview",
  readDocFile: "ostrel:doc-read-file",
  openLocalFile: "ostrel:open-local-file",
  openLocalAttachment: "ostrel:open-local-attachment",
  getFileOpenTarget: "ostrel:get-file-open-target",
  showFileOpenMenu: "ostrel:show-file-open-menu",
  showFileContextMenu: "ostrel:doc-file-context-menu",
  workspaceHtmlPreviewURL: "ostrel:workspace-html-preview-url",
  saveMarkdown: "ostrel:save-markdown",
  installSkill: "ostrel:install-skill",
  removeSkill: "ostrel:remove-skill",

  listDocProjects: "ostrel:doc-list-projects",
  createDocProject: "ostrel:doc-create-project",
  importDocMaterials: "ostrel:doc-import-materials",
  openDocProjectFile: "ostrel:doc-open-file",

  getBrowserMcpState: "ostrel:browser-mcp-state",
  retryBrowserMcp: "ostrel:browser-mcp-retry",
  browserRegisterGuest: "ostrel:browser-register-guest",
  browserUnregisterGuest: "ostrel:browser-unregister-guest",
  browserSetGuestActive: "ostrel:browser-set-guest-active",
  browserUse: "ostrel:browser-use",
  browserAnnotate: "ostrel:browser-annotate",
  browserZoom: "ostrel:browser-zoom",

  notifyTaskComplete: "ostrel:task-complete",
  getOnboardingState: "ostrel:onboarding-get",
  completeOnboarding: "ostrel:onboarding-complete",

  getUpdateState: "ostrel:update-get-state",
  checkForUpdate: "ostrel:update-check",
  downloadUpdate: "ostrel:update-download",
  cancelUpdateDownload: "ostrel:update-cancel",
  installUpdate: "ostrel:update-install",
  getUpdateBetaState: "ostrel:update-beta-state",
  setUpdateBetaEnabled: "ostrel:update-beta-set",
  confirmUpdateBoot: "ostrel:update-confirm-boot",

  cloudTaskOperation: "ostrel:cloud-task-operation",

  setE2EUpdateState: "ostrel:e2e-update-state",
  getE2EUpdateProbe: "ostrel:e2e-update-probe",
  getE2EDiagnostics: "ostrel:e2e-diagnostics",
  getE2EResourceSnapshot: "ostrel:e2e-resource-snapshot",

  knowledgeCredential: "ostrel:knowledge-credential",
  knowledgeCredentialCancel: "ostrel:knowledge-credential-cancel",
  knowledgeWorkspaceStatus: "ostrel:knowledge-workspace-status",
  knowledgeProjects: "ostrel:knowledge-projects",
  knowledgeConnect: "ostrel:knowledge-connect",
  verifyKnowledgeNexilToken: "ostrel:knowledge-token-test",
  knowledge: "ostrel:knowledge",
  cancelKnowledge: "ostrel:knowledge-cancel",

  onEngineState: "ostrel:engine-state",
  onMemoryPressure: "ostrel:memory-pressure",
  onUpdateState: "ostrel:update-state",
  onUpdateBetaState: "ostrel:update-beta-state",
  onUpdateOpenRequested: "ostrel:update-open",
  onOpenSettingsRequested: "ostrel:open-settings",
  onFileMenuAction: "ostrel:file-menu-action",
  onTaskNotificationOpen: "ostrel:task-notification-opened",
  onOnboardingChanged: "ostrel:onboarding-changed",
  onLoginMaterialChanged: "ostrel:login-material:changed",
  onWindowState: "ostrel:window-state",
  onBrowserMcpState: "ostrel:browser-mcp-state",
  onBrowserUseActivity: "ostrel:browser-use-activity",
  onBrowserGuestHealth: "ostrel:browser-guest-health",
  onBrowserUseOpenRequested: "ostrel:browser-use-open-requested",
  onBrowserUseSessionCheck: "ostrel:browser-use-session-check",
  onKnowledgeChanged: "ostrel:knowledge-changed",
  cloudTaskStream: "ostrel:cloud-task-stream",

  /** Answer to a session check. */
  browserSessionCheckResult: "ostrel:browser-use-session-check-result",
  cloudTaskStreamFrame: "ostrel:cloud-task-stream-frame",
  cancelCloudTaskStream: "ostrel:cloud-task-stream-cancel",
  /** From the recovery page only. */
  recoveryReload: "ostrel:renderer-recovery-reload",
  /** One-way messages of the engine-details window. */
  closeAbout: "ostrel:about-close",
  useOwnedEngine: "ostrel:about-use-owned-engine",
} as const satisfies Record<keyof BridgeMembers, `ostrel:${string}`> & Record<string, `ostrel:${string}`>;

/**
 * The union of the exact strings in the table, extra messages included. It has fewer entries than
 * the table has keys: `getUpdateBetaState` shares its channel with `onUpdateBetaState`, and
 * `getBrowserMcpState` with `onBrowserMcpState`, so a channel alone doesn't identify a member.
 * Look names up in the table and don't build them from the member: `readDocFile`, for example,
 * uses "ostrel:doc-read-file".
 */
export type Channel = (typeof CHANNELS)[keyof typeof CHANNELS];
