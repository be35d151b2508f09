import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { AppUpdater, CancellationToken } from "electron-updater";
import type { Updater } from "../port";

export function openUpdater(dataFolder: () => string): Updater {
  // The package makes its updater on first use, behind a name that `import` doesn't see.
  const load = createRequire(import.meta.url);
  const { autoUpdater, CancellationToken: Token }: typeof import("electron-updater") = load("electron-updater");
  return completeUpdater(autoUpdater, {
    config: join(process.resourcesPath, "app-update.yml"),
    dataFolder,
    createToken: () => new Token(),
  });
}

export interface UpdaterParts {
  /** Where the installer puts the updater's configuration. */
  readonly config: string;
  readonly dataFolder: () => string;
  readonly createToken: () => CancellationToken;
}

/** The package's own updater, with what the port wants besides. */
export function completeUpdater(native: AppUpdater, { config, dataFolder, createToken }: UpdaterParts): Updater {
  native.logger = null;
  // Where a proxy wants a password: without an answer the request would never end, and no other check would follow.
  native.on("login", (_proxy, answer) => (answer as () => void)());
  const setFeedURL: Updater["setFeedURL"] = native.setFeedURL.bind(native);
  return Object.assign(Object(native), {
    createToken,
    setFeedURL(feed) {
      if (!existsSync(config)) native.updateConfigPath = writeConfig(dataFolder());
      setFeedURL(feed);
    },
    filterRequests: (allow) =>
      native.netSession.webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !allow(url) })),
    closeInstallServer() {
      // Only the macOS updater has one, and its types keep it private.
      const { closeServerIfExists }: { closeServerIfExists?: () => void } = Object(native);
      closeServerIfExists?.call(native);
    },
  } satisfies Partial<Updater>);
}

/**
 * The updater reads the name of its cache folder from a file that the installer brings, also when the feed comes from a
 * setting. A build without that file gets a small one of its own.
 */
function writeConfig(folder: string): string {
  const file = join(folder, "app-update.yml");
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, "updaterCacheDirName: ostrel-updater\n");
  return file;
}
