import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type {
  App,
  AppEvents,
  Events,
  Guest,
  Messages,
  Page,
  PageEvents,
  Sender,
  Shell,
  Window,
  WindowEvents,
  WindowOptions,
  WindowState,
} from "@ostrel/shell/port";

/** Events that a test sends itself. */
export interface FakeEvents<M> extends Events<M> {
  emit<K extends keyof M>(event: K, value: M[K]): void;
}

export function fakeEvents<M>(): FakeEvents<M> {
  const listeners = new Map<keyof M, Set<(value: never) => void>>();
  return {
    on(event, listener) {
      const known = listeners.get(event) ?? new Set();
      listeners.set(event, known.add(listener));
      return () => known.delete(listener);
    },
    emit(event, value) {
      for (const listener of [...(listeners.get(event) ?? [])]) listener(value as never);
    },
  };
}

export interface FakePage extends Page, FakeEvents<PageEvents> {
  alive: boolean;
  url: string;
  /** What the host sent to the page: channel, then values. */
  readonly sent: unknown[][];
  /** The guard that the host has set. */
  rules: Parameters<Page["guard"]>[0] | null;
}

export interface FakeWindow extends Window, FakeEvents<WindowEvents> {
  readonly page: FakePage;
  readonly options: WindowOptions;
  alive: boolean;
  state: WindowState;
  /** Changes the state and tells the host. */
  setState(change: Partial<WindowState>): void;
}

let lastPageId = 0;

export function fakePage(url = "about:blank"): FakePage {
  lastPageId += 1;
  const page: FakePage = {
    ...fakeEvents<PageEvents>(),
    id: lastPageId,
    alive: true,
    url,
    zoom: 1,
    sent: [],
    rules: null,
    async load(to) {
      page.emit("navigating", { url: to, mainFrame: true, sameDocument: false });
      page.url = to;
      page.emit("navigated", { url: to });
      page.emit("loaded", undefined);
    },
    run: async () => undefined,
    send(...message) {
      if (!page.alive) throw new Error("page is gone");
      page.sent.push(message);
    },
    press() {},
    kill: () => page.emit("gone", { reason: "killed" }),
    guard(rules) {
      page.rules = rules;
    },
  };
  return page;
}

function fakeWindow(options: WindowOptions, onClosed: (window: FakeWindow) => void): FakeWindow {
  const page = fakePage();
  const end = () => {
    if (!window.alive) return;
    window.alive = false;
    page.alive = false;
    onClosed(window);
    page.emit("destroyed", undefined);
    window.emit("closed", undefined);
  };
  const window: FakeWindow = {
    ...fakeEvents<WindowEvents>(),
    page,
    options,
    alive: true,
    state: {
      visible: options.hidden !== true,
      focused: false,
      minimized: false,
      maximized: false,
      fullscreen: false,
      width: options.width,
      height: options.height,
    },
    setState(change) {
      window.state = { ...window.state, ...change };
      window.emit("state", window.state);
    },
    show() {
      window.setState({ visible: true, focused: true, minimized: false });
      window.emit("focus", undefined);
    },
    close() {
      let cancelled = false;
      window.emit("close", { cancel: () => (cancelled = true) });
      if (!cancelled) end();
    },
    destroy: end,
    hide: () => window.setState({ visible: false, focused: false }),
  };
  return window;
}

export interface FakeShell extends Shell {
  readonly app: App & FakeEvents<AppEvents>;
  /** What the application was told to do: "quit", "relaunch", "exit 0", "errorBox …", "openExternal …". */
  readonly calls: string[];
  readonly opened: FakeWindow[];
  /** Sends a request as a page does; by default from the window's main frame. */
  invoke(window: FakeWindow, channel: string, ...values: unknown[]): Promise<unknown>;
  invokeAs(sender: Sender, channel: string, ...values: unknown[]): Promise<unknown>;
  /** Sends a one-way message. */
  post(sender: Sender, channel: string, ...values: unknown[]): void;
}

/** The sender that the shell reports for a page's main frame; change what the test is about. */
export function senderOf(window: FakeWindow, change: Partial<Sender> = {}): Sender {
  const { url } = window.page;
  const sender = {
    page: window.page,
    window,
    url,
    mainFrame: true,
    get current() {
      return window.page.alive && window.page.url === url;
    },
  };
  return Object.defineProperties(sender, Object.getOwnPropertyDescriptors(change));
}

/** A shell in memory: windows are records, pages don't run. `parts` replaces single members. */
export function fakeShell(
  parts: Partial<Omit<Shell, "app" | "windows" | "messages">> & {
    readonly packaged?: boolean;
    readonly appData?: string;
  } = {},
): FakeShell {
  const { packaged = false, appData = "/nowhere", ...members } = parts;
  const calls: string[] = [];
  const opened: FakeWindow[] = [];
  const handlers = new Map<string, Parameters<Messages["handle"]>[1]>();
  const takers = new Map<string, Parameters<Messages["listen"]>[1]>();
  const appEvents = fakeEvents<AppEvents>();
  const invokeAs = async (sender: Sender, channel: string, ...values: unknown[]) => {
    const answer = handlers.get(channel);
    if (!answer) throw new Error(`nobody handles ${channel}`);
    return answer(sender, ...values);
  };
  const register = <T>(known: Map<string, T>, channel: string, take: T) => {
    if (known.has(channel)) throw new Error(`${channel} is handled twice`);
    known.set(channel, take);
  };

  return {
    app: {
      ...appEvents,
      packaged,
      folders: { appData, downloads: path.join(appData, "Downloads"), resources: path.join(appData, "resources") },
      setDataFolder() {},
      setName() {},
      lock: async () => true,
      ready: async () => {},
      quit: () => calls.push("quit"),
      exit: (status) => calls.push(`exit ${status}`),
      relaunch: () => calls.push("relaunch"),
      errorBox: (title, text) => calls.push(`errorBox ${title}\n${text}`),
      processes: async () => [],
    },
    windows: {
      create(options) {
        const window = fakeWindow(options, (closed) => opened.splice(opened.indexOf(closed), 1));
        opened.push(window);
        return window;
      },
      all: () => [...opened],
      focusedPage: () => opened.find((window) => window.state.focused)?.page ?? null,
    },
    messages: {
      handle: (channel, answer) => register(handlers, channel, answer),
      listen: (channel, take) => register(takers, channel, take),
    },
    menus: {
      build: () => ({ enable() {}, popup: async () => {}, close() {} }),
      setApplicationMenu() {},
    },
    guests: { setRules() {} },
    clipboard: { read: async () => "", write: async () => {} },
    theme: { ...fakeEvents<{ change: undefined }>(), dark: false, setSource() {} },
    system: {
      openExternal: async (url) => void calls.push(`openExternal ${url}`),
      openPath: async () => "",
      reveal() {},
      icon: async () => "",
      image: () => "",
    },
    ...members,
    calls,
    opened,
    invoke: (window, channel, ...values) => invokeAs(senderOf(window), channel, ...values),
    invokeAs,
    post: (sender, channel, ...values) => takers.get(channel)?.(sender, ...values),
  };
}

/** A guest of the built-in browser, for tests that attach one. */
export function fakeGuest(url: string): Guest & FakePage {
  return Object.assign(fakePage(url), { setZoom: async () => {}, command: async () => ({}) });
}

/** A fresh folder that goes with the test: `using data = freshFolder()`. */
export function freshFolder(prefix = "ostrel-test-"): { readonly path: string; [Symbol.dispose](): void } {
  const folder = mkdtempSync(path.join(tmpdir(), prefix));
  return { path: folder, [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }) };
}
