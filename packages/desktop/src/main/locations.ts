import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import type { App } from "@ostrel/shell/port";
import type { HostSettings } from "../util/environment";
import { isAllowedExternalURL } from "../util/http";
import { parseDirectory } from "../util/paths";

/** Where a packaged application and a source checkout keep the same things. */
export interface HostLocations {
  /** The built pages as they were delivered. */
  readonly assets: string;
  readonly bundledEngine: string;
  readonly engineLock: string;
  readonly icon: string;
  readonly defaultWorkspace: string;
}

export interface PackageFacts {
  readonly version: string;
  /** Source revision: 40 hexadecimal digits. */
  readonly revision: string | undefined;
  /** The product's page on signing in; null when the package names no home page. */
  readonly helpURL: string | null;
  /** Where anonymous diagnostics go; "" when the package names no place. */
  readonly diagnosticsURL: string;
}

export function locate(
  { packaged, folders }: Pick<App, "packaged" | "folders">,
  settings: Pick<HostSettings, "workspace">,
  hostFolder: string,
): HostLocations {
  const windows = process.platform === "win32";
  const repository = path.resolve(hostFolder, "..", "..");
  const engineFolder = packaged
    ? path.join(folders.resources, "engine")
    : path.join(repository, "packages", "desktop", "resources", "engine", "current");
  const iconFolder = packaged ? folders.resources : path.join(hostFolder, "build");
  return {
    assets: packaged ? path.join(hostFolder, "renderer") : path.join(repository, "packages", "app", "dist"),
    bundledEngine: path.join(engineFolder, windows ? "orvane.exe" : "orvane"),
    engineLock: path.join(repository, "scripts", "engine-lock.json"),
    icon: path.join(iconFolder, windows ? "orvane-icon.ico" : "orvane-icon.png"),
    defaultWorkspace: defaultWorkspace(settings.workspace, packaged ? homedir() : path.dirname(repository)),
  };
}

export function defaultWorkspace(configured: string | undefined, fallback: string): string {
  if (configured === undefined) return fallback;
  try {
    return parseDirectory(configured);
  } catch {
    return fallback; // a setting that names no folder
  }
}

/** From the package's description beside the entry file. Without it the start can't go on. */
export function readPackageFacts(hostFolder: string, developmentRevision: string | undefined): PackageFacts {
  const metadata = asPlainRecord(JSON.parse(readFileSync(path.join(hostFolder, "package.json"), "utf8")));
  const revision = stringOrEmpty(metadata?.ostrelRevision) || developmentRevision;
  const homepage = metadata?.homepage;
  return {
    version: stringOrEmpty(metadata?.version),
    revision: revision && /^[0-9a-f]{40}$/.test(revision) ? revision : undefined,
    helpURL: isAllowedExternalURL(homepage) ? new URL("/docs/login-deploy", homepage).href : null,
    diagnosticsURL: stringOrEmpty(metadata?.ostrelDiagnostics),
  };
}
