/**
 * The host's settings from outside. Every `OSTREL_…` and `ORVANE_…` variable that the host reads for itself is read
 * here and nowhere else; what the engine gets is built in `engine/engine-environment.ts`.
 */
import { homedir } from "node:os";
import { firstConfiguredPath } from "./paths";

export type Environment = Readonly<Record<string, string | undefined>>;

/** Values that switch the two test modes of a packaged build on. No secrets: they only keep a stray "1" out. */
const TEST_MODES = { updater: "khjhdizm-lvpsvgv-j5", diagnostics: "brnuqoah-fnxyusyglvw-i6" } as const;

/** What holds for the whole run, read once when the host loads. */
export interface HostSettings {
  /** Folder that takes the data folder in the packaged updater test. */
  readonly testDataRoot: string | null;
  readonly engineWorktree: string | null;
  readonly engineBinary: string | null;
  readonly allowInstalledEngine: boolean;
  readonly allowEngineAdoption: boolean;
  readonly forceOwnedEngine: boolean;
  readonly workspace: string | undefined;
  readonly revision: string | undefined;
  readonly diagnosticsTest: boolean;
}

export function readHostSettings(env: Environment = process.env): HostSettings {
  return {
    testDataRoot: isUpdaterTest(env) ? firstConfiguredPath(env.ORVANE_E2E_ROOT) : null,
    engineWorktree: firstConfiguredPath(env.OSTREL_ENGINE_WORKTREE, env.ORVANE_WORKTREE),
    engineBinary: firstConfiguredPath(env.OSTREL_ENGINE_BINARY, env.ORVANE_BINARY),
    allowInstalledEngine: env.OSTREL_ALLOW_INSTALLED_ENGINE === "1",
    allowEngineAdoption: env.OSTREL_ALLOW_ENGINE_ADOPTION === "1",
    forceOwnedEngine: env.OSTREL_FORCE_OWNED_ENGINE === "1",
    workspace: env.OSTREL_WORKSPACE,
    revision: env.OSTREL_REVISION,
    diagnosticsTest: env.OSTREL_E2E_DIAGNOSTICS === TEST_MODES.diagnostics,
  };
}

export function isUpdaterTest(env: Environment = process.env): boolean {
  return env.OSTREL_E2E_UPDATER === TEST_MODES.updater;
}

/** The home that the engine works in, read anew each time: tests give it another one. */
export function engineHome(env: Environment = process.env): string {
  return env.ORVANE_TEST_HOME || homedir();
}

/** With this variable, which is read at each start of an engine, an engine of any version is adopted. */
export function adoptsAnyEngineVersion(env: Environment = process.env): boolean {
  return env.OSTREL_ADOPT_ANY_ENGINE_VERSION === "1";
}

/** Makes the next run, which inherits this environment, start an engine of its own. */
export function forceOwnedEngineNextRun(env: NodeJS.ProcessEnv = process.env): void {
  env.OSTREL_FORCE_OWNED_ENGINE = "1";
}

/** Base address of the anonymous collector; without one nothing is sent. A variable that is set but empty counts as set. */
export function diagnosticsAddress(packaged: string, env: Environment = process.env): string {
  return env.ORVANE_DIAGNOSTICS_URL ?? env.ORVANE_ENTERPRISE_URL ?? packaged;
}

export function areDiagnosticsEnabled(env: Environment = process.env): boolean {
  if (env.ORVANE_TRACING_EXPORT_MODE === "dev-direct") return false;
  return !["false", "0", "off"].includes((env.ORVANE_TRACING_ENABLED ?? "true").toLowerCase());
}

/** What the updater reads of the environment. */
export interface UpdateSettings {
  readonly mode: string | undefined;
  readonly disabled: boolean;
  readonly test: boolean;
  readonly feedURL: string;
  readonly feedChannel: string;
  /** For a feed on this machine. */
  readonly allowInsecureFeed: boolean;
  readonly allowPrerelease: boolean;
}

export function readUpdateSettings(env: Environment = process.env): UpdateSettings {
  return {
    mode: env.OSTREL_UPDATE_MODE,
    disabled: env.OSTREL_DISABLE_AUTO_UPDATE === "1",
    test: isUpdaterTest(env),
    feedURL: env.OSTREL_FULL_OTA_BASE_URL?.trim() ?? "",
    feedChannel: env.OSTREL_FULL_OTA_CHANNEL?.trim() ?? "",
    allowInsecureFeed: env.OSTREL_FULL_OTA_ALLOW_INSECURE_HTTP === "1",
    allowPrerelease: env.OSTREL_ADMIN_BUNDLE_UPDATER === "1" || env.OSTREL_ALLOW_PRERELEASE_UPDATES === "1",
  };
}

/** The environment for update controllers, with their switch set as the host decided. */
export function withAutoUpdate(env: Environment, enabled: boolean): Environment {
  return { ...env, OSTREL_DISABLE_AUTO_UPDATE: enabled ? "0" : "1" };
}
