import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * The updater reads the name of its cache folder from a file that the installer brings, also when the feed comes from a
 * setting. A build without that file gets a small one of its own.
 */
export function giveUpdaterConfig(updater: { updateConfigPath: string | null }, bundled: string, folder: string): void {
  if (existsSync(bundled)) return;
  const own = join(folder, "app-update.yml");
  mkdirSync(folder, { recursive: true });
  writeFileSync(own, "updaterCacheDirName: ostrel-updater\n");
  updater.updateConfigPath = own;
}
