// biome-ignore-all lint/suspicious/noConfusingVoidType: an event without a value is sent with no argument at all

/**
 * All that the host asks of the desktop. Two adapters fill it: Electron, and an installed Chromium.
 *
 * - What a shell can't do is absent: ask before use. Read the optional members of `Shell` after `ready()`.
 * - Once `alive` is false, calls throw or reject. After every wait ask `alive` again.
 * - Icons are PNG data addresses, "" when there is none. Paths are absolute. Sizes are window points;
 *   a menu's place is in page pixels times `zoom`.
 * - A promise rejects with an `Error` that has a plain message. Operations without a promise don't fail,
 *   but for a wrong use: a channel handled twice, an unknown role.
 * - A page may do nothing by itself until `guard()` has been called: no navigation, no new window.
 */
export interface Shell {
  readonly app: App;
  readonly windows: Windows;
  readonly messages: Messages;
  readonly menus: Menus;
  readonly guests: Guests;
  readonly clipboard: Clipboard;
  readonly theme: Theme;
  readonly system: System;
  /** Absent: this machine has no dialogs */
  readonly dialogs?: Dialogs;
  /** Absent: the desktop shows none. Read it only before showing one: some systems then ask the user for permission */
  readonly notifications?: Notifications | undefined;
  /** Only on Windows */
  readonly tray?: (options: { icon: string; tip: string; click(): void }) => Tray;
  /** Electron on macOS and Windows */
  readonly updater?: Updater;
}
/** Ends a subscription; a second call does nothing */
export type Stop = () => void;
export interface Events<M> {
  on<K extends keyof M>(event: K, listener: (value: M[K]) => void): Stop;
}
/** Has an effect only inside the listener */
export interface Cancellable {
  cancel(): void;
}

export interface App extends Events<AppEvents> {
  readonly packaged: boolean;
  readonly folders: { readonly appData: string; readonly downloads: string; readonly resources: string };
  /** Before lock() and ready() */
  setDataFolder(path: string): void;
  setName(name: string): void;
  /** False: another instance runs and has been told */
  lock(onSecondLaunch: () => void): Promise<boolean>;
  /** Before ready(): reserves storage for the pages that no other run uses. Absent: opening a window does that */
  takeProfile?(): Promise<void>;
  /** Rejects when there is no browser to run in */
  ready(): Promise<void>;
  /** Fires "before-quit", closes the windows, fires "will-quit", exits with 0 */
  quit(): void;
  /** Ends at once, without events */
  exit(status: number): void;
  /** Starts the application again, with the same environment, once this process has ended */
  relaunch(): void;
  /** Blocks until closed; without a display: standard error */
  errorBox(title: string, text: string): void;
  /** Pages have the type "Renderer" */
  processes(): Promise<{ type: string; workingSetKiB: number }[]>;
  /** 0 removes it */
  setBadge?(count: number): void;
  /** Only on Windows */
  setUserModelId?(id: string): void;
  /** On macOS, in Electron: an icon that "activate" comes from. With it the application runs on without a window */
  readonly hasDock?: boolean;
}
export interface AppEvents {
  activate: void;
  "all-closed": void;
  "before-quit": Cancellable;
  "will-quit": void;
}

export interface Windows {
  /** Blank until page.load() */
  create(options: WindowOptions): Window;
  /** Oldest first */
  all(): Window[];
  /** A guest can have the focus inside a window */
  focusedPage(): Page | null;
}
export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title: string;
  background?: string;
  icon?: string;
  /** No resizing, minimising, maximising; no menu bar */
  fixed?: boolean;
  /** Not shown until show() */
  hidden?: boolean;
  /** Modal to it */
  parent?: Window;
  frame?: "system" | "hidden" | "inset" | "none";
  /** Place of the three window buttons, on macOS */
  buttons?: Point;
  /** The system's buttons over the page, on Windows */
  overlay?: Overlay;
  /** The script's path without its ending; it runs before the page's scripts. Absent: no way to the host */
  bridge?: { script: string; data: Json };
  /** Absent: no guests */
  guests?: (wanted: { partition: string; url: string }) => boolean;
}
export interface Window extends Events<WindowEvents> {
  readonly page: Page;
  readonly alive: boolean;
  readonly state: WindowState;
  /** Restores it, shows it, brings it forward and focuses it */
  show(): void;
  /** As the close button does */
  close(): void;
  /** Without the close event */
  destroy(): void;
  /** Absent on Linux */
  hide?(): void;
  /** Electron on macOS and Windows */
  readonly chrome?: Chrome;
}
export interface WindowEvents {
  focus: void;
  blur: void;
  closed: void;
  /** After any change of it */
  state: WindowState;
  /** Never comes from a shell that can't keep a window open */
  close: Cancellable;
  /** A guest has been attached */
  guest: Guest;
}
export interface WindowState {
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullscreen: boolean;
  readonly width: number;
  readonly height: number;
}
/** What only windows of macOS and Windows have */
export interface Chrome {
  readonly materials: readonly ("vibrancy" | "acrylic")[];
  /** Throws when the system refuses, as the other members may */
  setMaterial(material: "vibrancy" | "acrylic" | "none"): void;
  background: string;
  buttons: Point | null;
  setOverlay(overlay: Overlay): void;
  /** Taskbar; "" removes it */
  setBadge(icon: string, description: string): void;
  leaveFullscreen(): void;
  /** For the native window-controls module */
  handle(): Buffer;
}
export interface Point {
  readonly x: number;
  readonly y: number;
}
export interface Overlay {
  readonly color: string;
  readonly symbolColor: string;
  readonly height: number;
}

export interface Page extends Events<PageEvents> {
  /** 1 to 2^31 - 1, never used again */
  readonly id: number;
  readonly alive: boolean;
  /** Address of the main frame now */
  readonly url: string;
  readonly zoom: number;
  /** Rejects with { code: "ERR_…" }; passes the guard */
  load(url: string): Promise<void>;
  /** In the page's own world; rejects with what it throws */
  run(code: string): Promise<unknown>;
  /** To the bridge script; lost when there is none */
  send(channel: string, ...values: unknown[]): void;
  press(key: { type: "keyDown" | "keyUp"; keyCode: string; modifiers: readonly Modifier[] }): void;
  /** Ends the page's process, also one that is hung; `gone` follows */
  kill(): void;
  /**
   * `navigate` is asked for every navigation that the page starts, in any frame, and for every redirect; false stops
   * it and the page stays. `open` is told each address for which the page wanted a window, in a frame as far as its
   * sandbox allows one; none is ever made.
   */
  guard(rules: { navigate(to: Navigation): boolean; open(url: string): void }): void;
}
export type Modifier = "control" | "meta" | "shift" | "alt";
export interface Navigation {
  readonly url: string;
  readonly mainFrame: boolean;
  readonly redirect: boolean;
  /** The name that the frame was created with */
  readonly frameName: string;
}
export interface PageEvents {
  navigating: { url: string; mainFrame: boolean; sameDocument: boolean };
  /** Main frame, new document */
  navigated: { url: string };
  /** Never for an error page */
  loaded: void;
  /** Code -3: aborted */
  failed: { code: number; text: string; url: string; mainFrame: boolean };
  /** The page's process has ended; load() brings the page back */
  gone: { reason: string };
  hung: void;
  responsive: void;
  destroyed: void;
  key: { type: "keyDown" | "keyUp"; key: string };
  /** Right click, or the menu key */
  menu: MenuRequest;
}
export interface MenuRequest extends Point {
  readonly link: string;
  readonly selection: string;
  readonly editable: boolean;
  readonly can: Readonly<Record<"undo" | "redo" | "cut" | "copy" | "paste" | "selectAll", boolean>>;
  /** The frame still exists */
  readonly current: boolean;
}

/**
 * Values cross as JSON: check `undefined`, `NaN` and odd keys in the bridge. What `handle` throws reaches the page as an
 * `Error` with the same message.
 */
export interface Messages {
  /** Answers requests */
  handle(channel: string, answer: (sender: Sender, ...values: unknown[]) => unknown): void;
  /** Takes messages that want no answer */
  listen(channel: string, take: (sender: Sender, ...values: unknown[]) => void): void;
}
/** Told by the shell, never by the message */
export interface Sender {
  readonly page: Page;
  /** For a guest: the window around it */
  readonly window: Window | null;
  /** Of the sending frame */
  readonly url: string;
  readonly mainFrame: boolean;
  /** The page still has the document that sent it */
  readonly current: boolean;
}
export type Json = null | boolean | number | string | readonly Json[] | { readonly [key: string]: Json };

export interface Menus {
  build(items: readonly MenuItem[]): Menu;
  /** Also serves its shortcuts */
  setApplicationMenu(menu: Menu): void;
}
export interface MenuItem {
  id?: string;
  label?: string;
  icon?: string;
  enabled?: boolean;
  separator?: true;
  /** The system's own action, label and shortcut */
  role?: Role;
  /** "CmdOrCtrl+N"; shown only: the page takes the keys itself */
  keys?: string;
  keysShownOnly?: boolean;
  items?: readonly MenuItem[];
  /** A promise tells later whether it worked */
  click?(): void | Promise<void>;
}
export type Role =
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "selectAll"
  | "resetZoom"
  | "zoomIn"
  | "zoomOut"
  | "togglefullscreen"
  | "toggleDevTools"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "editMenu"
  | "windowMenu";
export interface Menu {
  enable(id: string, enabled: boolean): void;
  /** Default: at the pointer. Resolves when closed, after click() */
  popup(window: Window, at?: Point | MenuRequest): Promise<void>;
  close(): void;
}
export interface Tray {
  setMenu(menu: Menu): void;
  destroy(): void;
}

export interface Guests {
  /** `download` answers null to refuse. Every permission of a guest is refused anyway */
  setRules(partition: string, rules: { download(item: Download): SaveQuestion | null }): void;
}
export interface Guest extends Page {
  setZoom(factor: number): Promise<void>;
  /** Chromium's debugging protocol */
  command(method: string, params?: object): Promise<unknown>;
}
export interface Download {
  readonly guest: number;
  readonly url: string;
  readonly name: string;
  /** The user (or the agent) clicked or typed just before */
  readonly gesture: boolean;
  readonly done: Promise<{ completed: boolean; cancelled: boolean; path: string }>;
}

/** Attached to the window; a cancelled one gives [], null, false */
export interface Dialogs {
  open(window: Window, question: OpenQuestion): Promise<string[]>;
  save(window: Window, question: SaveQuestion): Promise<string | null>;
  ask(
    window: Window,
    question: { title: string; message: string; detail: string; yes: string; no: string },
  ): Promise<boolean>;
}
export interface OpenQuestion {
  title?: string;
  folder?: boolean;
  create?: boolean;
  many?: boolean;
  from?: string;
  filters?: readonly Filter[];
}
export interface SaveQuestion {
  title?: string;
  button?: string;
  path: string;
  filters?: readonly Filter[];
}
export interface Filter {
  readonly name: string;
  readonly extensions: readonly string[];
}
/** Throws when it can't be shown */
export interface Notifications {
  show(note: { title: string; body: string; sound?: string; clicked?(): void; ended?(): void }): void;
}
export interface Clipboard {
  read(): Promise<string>;
  /** Replaces everything, in one step */
  write(text: string, more?: { title?: string; types?: Readonly<Record<string, string>> }): Promise<void>;
}
export interface ThemeEvents {
  change: void;
}
export interface Theme extends Events<ThemeEvents> {
  readonly dark: boolean;
  /** Undefined: not reported */
  readonly highContrast?: boolean;
  readonly forcedColors?: boolean;
  readonly reducedTransparency?: boolean;
  /** For all windows and dialogs */
  setSource(source: "system" | "light" | "dark"): void;
}
export interface System {
  /** Rejects when nothing opens it */
  openExternal(url: string): Promise<void>;
  /** "" or the error's text */
  openPath(path: string): Promise<string>;
  /** In the file manager */
  reveal(path: string): void;
  /** The system's icon of a file or program, 16 px */
  icon(path: string): Promise<string>;
  /** A picture file as an icon */
  image(file: string, size?: number): string;
}

/** What the host uses of `electron-updater`, and three members more at the end */
export interface Updater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  allowPrerelease: boolean;
  allowDowngrade: boolean;
  channel: string | null;
  /** Sent with each request of the updater */
  requestHeaders: Record<string, string> | null;
  /** True: whole archives only, no parts of older releases */
  disableDifferentialDownload: boolean;
  disableWebInstaller: boolean;
  setFeedURL(feed: { provider: "generic"; url: string; channel?: string; useMultipleRangeRequest?: boolean }): void;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(token?: CancelToken): Promise<unknown>;
  quitAndInstall(silent: boolean, runAfter: boolean): void;
  on(event: string, listener: (value: never) => void): unknown;
  off(event: string, listener: (value: never) => void): unknown;
  createToken(): CancelToken;
  /** Each request and redirect of the updater */
  filterRequests(allow: (url: string) => boolean): void;
  /** Ends the local server from which macOS takes a downloaded update */
  closeInstallServer(): void;
}
export interface CancelToken {
  cancel(): void;
  readonly cancelled: boolean;
}
