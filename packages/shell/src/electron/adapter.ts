// Electron's side of the port: one call for each operation, and few decisions. Its binary doesn't run on every machine
// that builds this, so the tests put small objects in the place of Electron's own.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type {
  MenuItemConstructorOptions,
  Menu as NativeMenu,
  Notification as NativeNotification,
  SaveDialogOptions,
  Session,
} from "electron";
import { isAssetOf } from "../assets";
import { claimFolder } from "../folder-claims";
import { outcomeOf } from "../outcome";
import type { AppEvents, Filter, Menu, MenuItem, Notifications, SaveQuestion, Shell, ThemeEvents } from "../port";
import { leaveAppImage, relaunchAppImage } from "./app-image";
import { cancellable, eventsOf, listen } from "./events";
import { isWanted, menuParamsOf, pageOf, senderOf } from "./pages";
import { openUpdater } from "./updater";
import { createWindow, nativeOf, windowOf } from "./windows";

const mac = process.platform === "darwin";
const windows = process.platform === "win32";

/** As in `chromium/windows.ts`. Without this list Electron grants everything. */
const APPLICATION_PERMISSIONS = [
  "clipboard-read",
  "clipboard-sanitized-write",
  "local-network-access",
  "loopback-network",
];

/** Chromium leaves what a busy page keeps in memory for a minute, and a power cut would take it. */
const STORAGE_WRITTEN_EVERY_MS = 2000;

function setPermissions(own: Session, allowed: readonly string[]): void {
  own.setPermissionCheckHandler((_contents, permission) => allowed.includes(permission));
  own.setPermissionRequestHandler((_contents, permission, answer) => answer(allowed.includes(permission)));
}

/** A page's own policy doesn't cover pictures, style sheets and scripts. Its document has passed the guard already. */
function keepToAssets({ webRequest }: Session): void {
  const documents = new Set<string>();
  webRequest.onBeforeRequest({ urls: ["file:///*"] }, ({ url, resourceType }, answer) => {
    if (resourceType === "mainFrame") documents.add(url.replace(/[?#].*/, ""));
    answer({ cancel: ![...documents].some((document) => isAssetOf(document, url)) });
  });
}

/**
 * While Chromium looks for a proxy, all requests of a session wait: for seconds after each change of the network, and for
 * half a minute where a company's proxy script can't be reached. So the pages have none, and `web` fetches for them what
 * they ask for by https.
 */
function keepFromProxies(pages: Session, web: Session): void {
  // Electron's `fetch` throws where nobody catches, and so ends the application: on Chinese in a header, as in a
  // picture's name, or after the status, and on a status above 599.
  web.webRequest.onHeadersReceived(({ responseHeaders, statusCode }, answer) => {
    const readable = JSON.stringify(responseHeaders ?? {}).replace(/[^\0-\xff]+/g, encodeURI);
    answer({ responseHeaders: JSON.parse(readable), statusLine: `HTTP/1.1 ${Math.min(statusCode, 599)}` });
  });
  pages.protocol.handle("https", (request) => web.fetch(request).catch(() => Response.error()));
  void pages.setProxy({ mode: "direct" });
}

export async function openElectronShell(): Promise<Shell> {
  // Loaded only here: in plain Node.js this import would start a download.
  const electron = await import("electron");
  const { app, BrowserWindow, clipboard, dialog, ipcMain, nativeImage, nativeTheme, session, webContents } = electron;
  const appImage = app.isPackaged ? leaveAppImage(process.env) : undefined;
  // Each window keeps an event stream to the engine open, and Chromium allows only six connections to one host.
  app.commandLine.appendSwitch("ignore-connections-limit", "127.0.0.1");
  // What pages store is written within a second, not once a minute.
  app.commandLine.appendSwitch("enable-aggressive-domstorage-flushing");
  // Timers of a hidden page get no more than 1 % of a core. Once agents have worked for a minute or two, it would hear of
  // ended turns and questions half a minute late, and its queued prompts would wait as long.
  app.commandLine.appendSwitch("disable-background-timer-throttling");
  const picture = (icon: string | undefined) => (icon ? nativeImage.createFromDataURL(icon) : null);

  // ---- menus
  const natives = new WeakMap<Menu, NativeMenu>();
  function nativeMenu(menu: Menu): NativeMenu {
    const native = natives.get(menu);
    if (!native) throw new Error("The menu isn't one of this shell");
    return native;
  }
  const template = (items: readonly MenuItem[]): MenuItemConstructorOptions[] =>
    items.map(({ id, label, icon, enabled, separator, role, keys, keysShownOnly, items: inner, click }) => ({
      ...(separator && { type: "separator" }),
      ...(id !== undefined && { id }),
      ...(label !== undefined && { label }),
      ...(icon && { icon: nativeImage.createFromDataURL(icon) }),
      ...(enabled !== undefined && { enabled }),
      ...(role && { role }),
      ...(keys !== undefined && { accelerator: keys }),
      ...(keysShownOnly && { registerAccelerator: false }),
      ...(inner && { submenu: template(inner) }),
      ...(click && { click: () => click() }),
    }));
  /** Electron's own shortcut means "+" with Shift. Browsers zoom without it too, and so do most users. */
  function zoomWithoutShift(menu: NativeMenu): void {
    for (const { role, submenu } of [...menu.items]) {
      if (submenu) zoomWithoutShift(submenu);
      if (role?.toLowerCase() !== "zoomin") continue;
      menu.append(new electron.MenuItem({ role: "zoomIn", accelerator: "CommandOrControl+=", visible: false }));
    }
  }
  function buildMenu(items: readonly MenuItem[]): Menu {
    const native = electron.Menu.buildFromTemplate(template(items));
    zoomWithoutShift(native);
    const menu: Menu = {
      enable(id, enabled) {
        const item = native.getMenuItemById(id);
        if (item) item.enabled = enabled;
      },
      popup: (window, at) =>
        new Promise((resolve) => {
          const asked = at && menuParamsOf(at);
          native.popup({
            window: nativeOf(window),
            ...(asked ? { sourceType: asked.menuSourceType } : at && { x: at.x, y: at.y }),
            ...(asked?.frame && { frame: asked.frame }),
            // Resolves one task later, so that the chosen item's click comes first.
            callback: () => setImmediate(resolve),
          });
        }),
      close: () => native.closePopup(),
    };
    natives.set(menu, native);
    return menu;
  }

  // ---- dialogs and notifications
  const filtersOf = (filters: readonly Filter[] = []) =>
    filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] }));
  const saveOptions = ({ title = "", button = "", path, filters }: SaveQuestion): SaveDialogOptions => ({
    title,
    buttonLabel: button,
    defaultPath: path,
    filters: filtersOf(filters),
    properties: ["showOverwriteConfirmation"], // Linux asks only when it is told to, and for downloads never
  });
  /** Kept until they end: a collected notification hears no click. */
  const shown = new Set<NativeNotification>();
  const notifications: Notifications = {
    show({ title, body, sound, clicked, ended }) {
      const note = new electron.Notification({ title, body, silent: false, ...(sound !== undefined && { sound }) });
      const end = () => {
        if (shown.delete(note)) ended?.();
      };
      note.on("click", () => {
        end();
        clicked?.();
      });
      // What Windows has put aside waits in its notification centre, and can still be clicked there.
      note.on("close", ({ reason }) => reason !== "timedOut" && end());
      note.on("failed", end);
      shown.add(note);
      note.show();
    },
  };
  const updater = mac || windows ? openUpdater(() => app.getPath("userData")) : undefined;

  return {
    app: {
      packaged: app.isPackaged,
      get folders() {
        return {
          appData: app.getPath("appData"),
          // Not asked for at the start: it may lie on a drive that isn't there, as a company's at home.
          get downloads() {
            try {
              return app.getPath("downloads");
            } catch {
              return app.getPath("home");
            }
          },
          resources: process.resourcesPath,
        };
      },
      setDataFolder(path) {
        mkdirSync(path, { recursive: true });
        app.setPath("userData", path);
      },
      setName: (name) => app.setName(name),
      async lock(onSecondLaunch) {
        app.on("second-instance", () => onSecondLaunch());
        return app.requestSingleInstanceLock();
      },
      async takeProfile() {
        for (let run = 1; ; run += 1) {
          const folder = join(app.getPath("userData"), run === 1 ? "electron" : `electron-${run}`);
          // Where the disk allows no claims, each run behaves as if it were the only one.
          if ((await claimFolder(folder).catch(() => undefined)) === null) continue;
          // The first run's storage stays in the data folder itself, as in earlier versions.
          if (run > 1) {
            app.setPath("sessionData", folder);
            console.log("Ostrel runs already: this run has projects and settings of its own.");
          }
          return;
        }
      },
      async ready() {
        await app.whenReady();
        const pages = session.defaultSession;
        keepToAssets(pages);
        setPermissions(pages, APPLICATION_PERMISSIONS);
        // Without a title the dialog shows the address, as "blob:file:///6f2c…".
        pages.on("will-download", (_event, item) => item.setSaveDialogOptions({ title: item.getFilename() }));
        keepFromProxies(pages, session.fromPartition("web"));
      },
      quit: () => app.quit(),
      exit: (status) => app.exit(status),
      relaunch: () => (appImage ? relaunchAppImage(appImage) : app.relaunch()),
      errorBox: (title, text) => dialog.showErrorBox(title, text),
      processes: async () =>
        app.getAppMetrics().map(({ type, memory }) => ({
          type: type === "Tab" ? "Renderer" : type,
          workingSetKiB: memory.workingSetSize,
        })),
      ...(!windows && { setBadge: (count: number) => void app.setBadgeCount(count) }),
      ...(windows && { setUserModelId: (id: string) => app.setAppUserModelId(id) }),
      hasDock: mac,
      on: eventsOf<AppEvents>({
        activate: (take) => listen(app, "activate", () => take()),
        "all-closed": (take) => listen(app, "window-all-closed", () => take()),
        "before-quit": (take) => listen(app, "before-quit", cancellable(take)),
        "will-quit": (take) => listen(app, "will-quit", () => take()),
      }),
    },
    windows: {
      create(options) {
        const window = createWindow(BrowserWindow, options, picture);
        const write = () => session.defaultSession.flushStorageData();
        const timer = setInterval(write, STORAGE_WRITTEN_EVERY_MS);
        window.on("closed", () => {
          clearInterval(timer);
          write();
        });
        return window;
      },
      all: () => BrowserWindow.getAllWindows().flatMap((window) => windowOf(window) ?? []),
      focusedPage() {
        const contents = webContents.getFocusedWebContents();
        return contents && pageOf(contents);
      },
    },
    messages: {
      handle: (channel, answer) =>
        ipcMain.handle(channel, ({ sender, senderFrame }, ...values) =>
          outcomeOf(() =>
            answer(senderOf(sender, senderFrame, windowOf(BrowserWindow.fromWebContents(sender))), ...values),
          ),
        ),
      listen(channel, take) {
        ipcMain.on(channel, ({ sender, senderFrame }, ...values) =>
          take(senderOf(sender, senderFrame, windowOf(BrowserWindow.fromWebContents(sender))), ...values),
        );
      },
    },
    menus: { build: buildMenu, setApplicationMenu: (menu) => electron.Menu.setApplicationMenu(nativeMenu(menu)) },
    guests: {
      setRules(partition, rules) {
        const own = session.fromPartition(partition);
        setPermissions(own, []);
        // Files are refused here as well: the element in the page can send its guest anywhere without asking the guard.
        own.webRequest.onBeforeRequest({ urls: ["file:///*"] }, (_request, answer) => answer({ cancel: true }));
        own.on("will-download", (event, item, guest) => {
          const done = new Promise<{ completed: boolean; cancelled: boolean; path: string }>((resolve) => {
            item.once("done", (_event, state) =>
              resolve({
                completed: state === "completed",
                cancelled: state === "cancelled",
                path: item.getSavePath(),
              }),
            );
          });
          const question = rules.download({
            guest: guest?.id ?? 0,
            url: item.getURL(),
            name: item.getFilename(),
            gesture: guest ? isWanted(item, guest) : false,
            done,
          });
          if (question) item.setSaveDialogOptions(saveOptions(question));
          else event.preventDefault();
        });
      },
    },
    clipboard: {
      read: async () => clipboard.readText(),
      async write(text, { title, types = {} } = {}) {
        const other = Object.entries(types).map(([type, data]) => [
          `electron application/osclipboard;format="${type}"`,
          new Blob([data]),
        ]);
        await clipboard.write([
          new electron.ClipboardItem({
            "text/plain": text,
            ...(title && { "electron application/bookmark": { title, url: text } }),
            ...Object.fromEntries(other),
          }),
        ]);
      },
    },
    theme: {
      get dark() {
        return nativeTheme.shouldUseDarkColors;
      },
      get highContrast() {
        return nativeTheme.shouldUseHighContrastColors;
      },
      get forcedColors() {
        return nativeTheme.inForcedColorsMode;
      },
      get reducedTransparency() {
        return nativeTheme.prefersReducedTransparency;
      },
      setSource(source) {
        nativeTheme.themeSource = source;
      },
      on: eventsOf<ThemeEvents>({ change: (take) => listen(nativeTheme, "updated", () => take()) }),
    },
    system: {
      openExternal: (url) => electron.shell.openExternal(url),
      async openPath(path) {
        const opened = electron.shell.openPath(path);
        return mac || windows ? opened : ""; // Linux never answers
      },
      reveal: (path) => electron.shell.showItemInFolder(path),
      async icon(path) {
        const icon = await app.getFileIcon(path, { size: "small" });
        return icon.isEmpty() ? "" : icon.toDataURL();
      },
      image(file, size) {
        const image = nativeImage.createFromPath(file);
        if (image.isEmpty()) return "";
        return (size ? image.resize({ width: size, height: size }) : image).toDataURL();
      },
    },
    dialogs: {
      async open(window, { title = "", folder, create, many, from = "", filters }) {
        const { filePaths } = await dialog.showOpenDialog(nativeOf(window), {
          title,
          defaultPath: from,
          filters: filtersOf(filters),
          properties: [
            folder ? "openDirectory" : "openFile",
            ...(many ? (["multiSelections"] as const) : []),
            ...(create ? (["createDirectory"] as const) : []),
          ],
        });
        return filePaths;
      },
      save: async (window, question) =>
        (await dialog.showSaveDialog(nativeOf(window), saveOptions(question))).filePath || null,
      async ask(window, { title, message, detail, yes, no }) {
        const { response } = await dialog.showMessageBox(nativeOf(window), {
          type: "question",
          title,
          message,
          detail,
          buttons: [yes, no],
          defaultId: 0,
          cancelId: 1,
          noLink: true,
        });
        return response === 0;
      },
    },
    // Asked late: `isSupported()` registers this process with Windows under the identifier that it has then, for good.
    get notifications() {
      return electron.Notification.isSupported() ? notifications : undefined;
    },
    ...(windows && {
      tray({ icon, tip, click }: { icon: string; tip: string; click(): void }) {
        const tray = new electron.Tray(nativeImage.createFromDataURL(icon));
        tray.setToolTip(tip);
        tray.on("click", click);
        return { setMenu: (menu: Menu) => tray.setContextMenu(nativeMenu(menu)), destroy: () => tray.destroy() };
      },
    }),
    ...(updater && { updater }),
  };
}
