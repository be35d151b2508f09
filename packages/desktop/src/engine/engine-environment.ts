import { homedir } from "node:os";
import path from "node:path";
import { isPlainRecord } from "@ostrel/protocol/records";
import { statOrNothing } from "../util/paths";

export type EngineEnvironment = Record<string, string | undefined>;

const MAC_SYSTEM_FOLDERS = [
  "/usr/bin",
  "/bin",
  "/usr/sbin",
  "/sbin",
  "/opt/homebrew/bin",
  "/opt/homebrew/sbin",
  "/usr/local/bin",
  "/usr/local/sbin",
];

const MAC_HOME_FOLDERS = [
  ".local/bin",
  ".npm-global/bin",
  "Library/pnpm",
  ".local/share/pnpm",
  ".bun/bin",
  ".cargo/bin",
  ".volta/bin",
  ".asdf/shims",
  ".pyenv/shims",
  ".local/share/mise/shims",
  ".mise/shims",
  ".fnm/current/bin",
  ".claude/bin",
];

const RUNTIME_VARIABLES = ["MIMALLOC_PURGE_DELAY", "BUN_JSC_useJIT", "ORVANE_RUNTIME_DEFAULTS"];

/** Joins search paths of Unix systems. An entry that comes twice keeps its first place. */
export function mergeExecutablePath(...texts: readonly unknown[]): string {
  const entries = texts
    .filter((text): text is string => typeof text === "string")
    .flatMap((text) => text.split(":"))
    .map((entry) => entry.trim())
    .filter((entry) => path.posix.isAbsolute(entry) && !/[\0\r\n]/.test(entry));
  return [...new Set(entries)].join(":");
}

function isDirectory(candidate: string): boolean {
  return statOrNothing(candidate)?.isDirectory() ?? false;
}

/**
 * The environment that the desktop gives its engine. An application started from the macOS Dock has a bare search
 * path, so the usual tool folders are added there.
 */
export function desktopEngineEnvironment(
  base: EngineEnvironment,
  options: {
    readonly packaged: boolean;
    readonly platform?: NodeJS.Platform;
    readonly home?: string;
    readonly isDirectory?: (candidate: string) => boolean;
  },
): EngineEnvironment {
  const { packaged, platform = process.platform, home = homedir(), isDirectory: probe = isDirectory } = options;
  const env = { ...base };
  if (!packaged) return env;
  // A test switch: with it the engine reports a sign-in that nobody made, and the account's models never come.
  delete env.ORVANE_BYPASS_ENTERPRISE_LOGIN;
  if (platform !== "darwin") return env;
  const homeFolders = path.posix.isAbsolute(home)
    ? MAC_HOME_FOLDERS.map((folder) => path.posix.join(home, folder))
    : [];
  env.PATH = mergeExecutablePath(env.PATH, ...[...MAC_SYSTEM_FOLDERS, ...homeFolders].filter(probe));
  // The Dock gives no locale either, and without one a shell shows typed Chinese as "<ffffffff>".
  if (!env.LC_ALL && !env.LC_CTYPE && !env.LANG) env.LC_CTYPE = "en_US.UTF-8";
  return env;
}

/**
 * The permission policy of an engine that the host owns. Cloud agents are hidden in this release, so their skill and
 * their hand-off are denied after every inherited rule.
 */
export function ostrelReleasePermissions(inherited: string | undefined): string {
  const policy: unknown = inherited ? JSON.parse(inherited) : {};
  if (!isPlainRecord(policy)) throw new Error("Invalid inherited Engine permission configuration");
  const { skill } = policy;
  const rules: Record<string, unknown> = typeof skill === "string" ? { "*": skill } : Object.assign({}, skill);
  delete rules["cloud-ombrix"]; // set again below, as the last rule
  rules["cloud-ombrix"] = "deny";
  return JSON.stringify({ ...policy, skill: rules, handoff_package: "deny" });
}

export interface SpawnIdentity {
  readonly password?: string | undefined;
  readonly updateToken?: string | undefined;
  readonly ownerPid?: number | undefined;
  /** When the owner started, in epoch milliseconds. */
  readonly ownerStart?: number | undefined;
  readonly ownerLabel?: string;
  readonly platform?: NodeJS.Platform;
}

/** What only an engine gets that the host spawns and owns. */
export function engineSpawnEnv(base: EngineEnvironment, identity: SpawnIdentity): EngineEnvironment {
  const {
    password,
    updateToken,
    ownerPid,
    ownerStart,
    ownerLabel = "ostrel-desktop",
    platform = process.platform,
  } = identity;
  const env = { ...base };
  const windows = platform === "win32";
  if (windows) {
    for (const name of RUNTIME_VARIABLES) foldCaseVariants(env, name);
    env.BUN_JSC_useJIT ??= "0";
  }
  if ((windows || platform === "darwin") && env.MIMALLOC_PURGE_DELAY === undefined) {
    env.MIMALLOC_PURGE_DELAY = "0";
    // Names what the desktop set, so that the engine takes it out before it runs the user's commands.
    const defaults = env.ORVANE_RUNTIME_DEFAULTS ? env.ORVANE_RUNTIME_DEFAULTS.split(",") : [];
    const listed = defaults.some((name) => (windows ? name.toUpperCase() : name) === "MIMALLOC_PURGE_DELAY");
    env.ORVANE_RUNTIME_DEFAULTS = (listed ? defaults : [...defaults, "MIMALLOC_PURGE_DELAY"]).join(",");
  }
  env.ORVANE_TRACING_ENABLED ??= "true";
  env.ORVANE_TRACING_EXPORT_MODE ??= "admin-auth";
  delete env.ORVANE_OWNER_PID;
  delete env.ORVANE_OWNER_START;
  delete env.ORVANE_OWNER_LABEL;
  delete env.ORVANE_OSTREL_UPDATE_TOKEN;
  if (updateToken && /^[0-9a-f]{64}$/.test(updateToken)) env.ORVANE_OSTREL_UPDATE_TOKEN = updateToken;
  env.ORVANE_CLIENT = "desktop";
  env.ORVANE_PERMISSION = ostrelReleasePermissions(env.ORVANE_PERMISSION);
  if (password) env.ORVANE_SERVER_PASSWORD = password;
  if (ownerPid !== undefined && Number.isInteger(ownerPid) && ownerPid > 0) {
    env.ORVANE_OWNER_PID = String(ownerPid);
    env.ORVANE_OWNER_LABEL = ownerLabel;
    if (ownerStart !== undefined && Number.isFinite(ownerStart) && ownerStart > 0) {
      env.ORVANE_OWNER_START = String(Math.round(ownerStart));
    }
  }
  return env;
}

/**
 * Windows takes names in any letter case, and the spawner would pick one of several variants by its own order: one
 * without a value could hide the user's.
 */
function foldCaseVariants(env: EngineEnvironment, name: string): void {
  const variants = Object.keys(env)
    .filter((key) => key.toUpperCase() === name.toUpperCase())
    .sort();
  const value = variants.map((key) => env[key]).find((candidate) => candidate !== undefined);
  for (const key of variants) delete env[key];
  if (value !== undefined) env[name] = value;
}
