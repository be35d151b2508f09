import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  NativeImage,
  WebContents,
  WebPreferences,
} from "electron";
import type { Chrome, Window, WindowEvents, WindowOptions, WindowState } from "../port";
import { cancellable, eventsOf, listen } from "./events";
import { pageOf } from "./pages";

const mac = process.platform === "darwin";
const windows = process.platform === "win32";

/** Until they have left it. macOS says so earlier, and a window that is hidden then leaves a black screen. */
const inFullscreen = new WeakSet<BrowserWindow>();
const ported = new WeakMap<BrowserWindow, Window>();
const natives = new WeakMap<Window, BrowserWindow>();

export const windowOf = (window: BrowserWindow | null): Window | null => (window && ported.get(window)) ?? null;

export function nativeOf(window: Window): BrowserWindow {
  const native = natives.get(window);
  if (!native) throw new Error("The window isn't one of this shell");
  return native;
}

export function createWindow(
  Native: typeof BrowserWindow,
  options: WindowOptions,
  picture: (icon: string) => NativeImage | null,
): Window {
  const native = new Native(nativeOptions(options));
  if (windows || options.fixed) native.setMenuBarVisibility(false);
  if (mac) {
    native.on("enter-full-screen", () => inFullscreen.add(native));
    native.on("leave-full-screen", () => inFullscreen.delete(native));
  }
  const contents = native.webContents;
  contents.on("will-attach-webview", (event, preferences, { partition = "", src = "" }) => {
    if (!options.guests?.({ partition, url: src })) return event.preventDefault();
    // The element's own attributes are ignored: they could ask for scripts, access to the host or weaker rules.
    for (const key of Object.keys(preferences)) Reflect.deleteProperty(preferences, key);
    Object.assign(preferences, guestPreferences(partition));
  });
  const window: Window = {
    page: pageOf(contents),
    get alive() {
      return !native.isDestroyed();
    },
    get state() {
      return stateOf(native);
    },
    show() {
      if (native.isMinimized()) native.restore();
      native.show();
      native.focus();
    },
    close: () => native.close(),
    destroy: () => native.destroy(),
    ...((mac || windows) && { hide: () => native.hide(), chrome: chromeOf(native, picture) }),
    on: eventsOf<WindowEvents>({
      focus: (take) => listen(native, "focus", () => take()),
      blur: (take) => listen(native, "blur", () => take()),
      closed: (take) => listen(native, "closed", () => take()),
      close: (take) => listen(native, "close", cancellable(take)),
      state(take) {
        const stops = STATE_EVENTS.map((event) => listen(native, event, () => take(stateOf(native))));
        return () => {
          for (const stop of stops) stop();
        };
      },
      guest: (take) =>
        listen(contents, "did-attach-webview", (_event, guest: WebContents) => {
          // Takes Electron's name out of the user agent that sites see.
          guest.setUserAgent(guest.getUserAgent().replace(/ Electron\/\S+/, ""));
          take(pageOf(guest));
          // Electron counts a guest as focused along with its window, and would give it the menu's zoom and File keys.
          const isFocused = guest.isFocused.bind(guest);
          guest.isFocused = () => guest.focusedFrame !== null && isFocused();
          // Ctrl+F6 (⌘F6 on macOS) leads out of a guest. The page handles it, but hears no keys of its guests: so it is
          // sent there.
          guest.on("before-input-event", (event, { type, key, control, meta }) => {
            if (type !== "keyDown" || key !== "F6" || !(process.platform === "darwin" ? meta : control)) return;
            event.preventDefault();
            contents.focus();
            const press = JSON.stringify({ key, ctrlKey: control, metaKey: meta, bubbles: true, cancelable: true });
            const dispatch = `document.activeElement.dispatchEvent(new KeyboardEvent("keydown", ${press}));`;
            contents.executeJavaScript(dispatch).catch(() => {}); // the page has just gone
          });
        }),
    }),
  };
  ported.set(native, window);
  natives.set(window, native);
  return window;
}

const STATE_EVENTS = [
  "focus",
  "blur",
  "show",
  "hide",
  "minimize",
  "restore",
  "maximize",
  "unmaximize",
  "enter-full-screen",
  "leave-full-screen",
  "resize",
];

function nativeOptions(options: WindowOptions): BrowserWindowConstructorOptions {
  const { width, height, minWidth, minHeight, title, background, icon, fixed, hidden, parent, frame } = options;
  const free = !fixed;
  return {
    width,
    height,
    title,
    show: !hidden,
    resizable: free,
    minimizable: free,
    maximizable: free,
    frame: frame !== "none",
    skipTaskbar: frame === "none",
    titleBarStyle: frame === "hidden" ? "hidden" : frame === "inset" ? "hiddenInset" : "default",
    visualEffectState: "followWindow",
    ...(minWidth !== undefined && { minWidth }),
    ...(minHeight !== undefined && { minHeight }),
    ...(background !== undefined && { backgroundColor: background }),
    ...(icon !== undefined && { icon }),
    ...(parent && { parent: nativeOf(parent), modal: true }),
    ...(options.buttons && { trafficLightPosition: options.buttons }),
    ...(options.overlay && { titleBarOverlay: options.overlay }),
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webviewTag: options.guests !== undefined,
      ...(options.bridge && {
        preload: `${options.bridge.script}.electron.cjs`,
        additionalArguments: [`--bridge-data=${JSON.stringify(options.bridge.data)}`],
      }),
    },
  };
}

const guestPreferences = (partition: string): WebPreferences => ({
  partition,
  sandbox: true,
  contextIsolation: true,
  webSecurity: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  allowRunningInsecureContent: false,
  navigateOnDragDrop: false,
  // `showSaveFilePicker` would empty the chosen file, into which sites may not write. Without it and its like they offer a
  // download, and ask for files by a field.
  disableBlinkFeatures: "FileSystemAccessLocal",
  // The agent looks at its page while the user works in another program. A covered window would draw nothing.
  backgroundThrottling: false,
});

function stateOf(native: BrowserWindow): WindowState {
  const { width, height } = native.getContentBounds();
  return {
    visible: native.isVisible(),
    focused: native.isFocused(),
    minimized: native.isMinimized(),
    maximized: native.isMaximized(),
    fullscreen: native.isFullScreen() || inFullscreen.has(native),
    width,
    height,
  };
}

const chromeOf = (native: BrowserWindow, picture: (icon: string) => NativeImage | null): Chrome => ({
  materials: mac ? ["vibrancy"] : ["acrylic"],
  setMaterial(material) {
    if (mac) native.setVibrancy(material === "vibrancy" ? "under-window" : null);
    else native.setBackgroundMaterial(material === "acrylic" ? "acrylic" : "none");
  },
  get background() {
    return native.getBackgroundColor();
  },
  set background(color) {
    native.setBackgroundColor(color);
  },
  get buttons() {
    return native.getWindowButtonPosition();
  },
  set buttons(place) {
    native.setWindowButtonPosition(place);
  },
  setOverlay: (overlay) => native.setTitleBarOverlay({ ...overlay }),
  setBadge: (icon, description) => native.setOverlayIcon(picture(icon), description),
  leaveFullscreen: () => native.setFullScreen(false),
  handle: () => native.getNativeWindowHandle(),
});
