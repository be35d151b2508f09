import { type ChildProcess, spawn } from "node:child_process";
import { adoptsAnyEngineVersion } from "../util/environment";
import { resolveVisualCompanionScripts } from "./companion-scripts";
import { createEngineCliEnvironment, type EngineCliEnvironment } from "./engine-cli";
import { desktopEngineEnvironment, engineSpawnEnv } from "./engine-environment";
import type { EngineLogTail } from "./engine-exit";
import { ENGINE_START_TIMEOUT_MS, fetchEngineHealth, waitForEngineStart, waitHealthy } from "./engine-health";
import type { EngineLaunch } from "./engine-launch";
import { clearEngine, type EngineBrowserSupport, type EngineDiagnostics, type EngineState } from "./engine-state";
import { evaluateAdoption, MIN_ADOPTABLE_ENGINE_VERSION } from "./engine-version";
import { readUserEnvironment } from "./user-environment";

const VERSION_TIMEOUT_MS = 2_000;

/** What stays the same for every engine of this run. */
export interface EngineRun {
  readonly packaged: boolean;
  /** The run's secret for the engine's Basic authentication. */
  readonly password: string;
  readonly updateToken: string;
  /** When the host started, in epoch milliseconds. */
  readonly startedAt: number;
  /** Where an engine that a developer has started may listen; null when the host takes none but its own. */
  readonly adoptionURL: string | null;
}

export interface EngineStartParts {
  readonly state: EngineState;
  readonly run: EngineRun;
  readonly resolveLaunch: () => Promise<EngineLaunch | null>;
  /** The program that the user has named, whether it can be run or not. */
  readonly engineBinary: string | null;
  readonly isQuitting: () => boolean;
  readonly now: () => number;
  readonly browser: EngineBrowserSupport;
  readonly diagnostics: EngineDiagnostics;
  readonly stopOwnedEngine: (child: ChildProcess) => Promise<void>;
  /** A child was spawned: listen to its output, which is given back, and to its end. */
  readonly watchChild: (child: ChildProcess, isStarted: () => boolean) => EngineLogTail;
  readonly keepCli: (child: ChildProcess, cli: EngineCliEnvironment) => void;
}

/** Makes an engine ready. Calls that come meanwhile wait for the same attempt. */
export function createEngineStart(parts: EngineStartParts): { ensureEngineReady(): Promise<void> } {
  const { state, run, isQuitting, browser, diagnostics, stopOwnedEngine } = parts;
  // Asked early, since a shell with much to load takes a second.
  const userEnvironment = run.packaged ? readUserEnvironment(process.env) : undefined;
  /** What the attempt's engine has said: often why it ended. */
  let log: EngineLogTail | null = null;
  let toldReason = "";

  /** Said once: the page asks for an engine right after the host, and both fail alike. */
  const tellReason = (error: unknown) => {
    const cause = error instanceof Error && error.cause;
    const reason = [error, cause, log?.tail().trim()].filter(Boolean).join("\n");
    if (reason !== toldReason) console.error(`engine start failed: ${reason}`);
    toldReason = reason;
  };

  const stopBrowserSupport = () =>
    browser.stop().catch((error: unknown) => console.error("browser MCP stop failed:", error));

  /** Part of the attempt: no new engine starts while the old one may still run. */
  const cleanUp = async () => {
    const owned = state.engineOwned ? state.engine : null;
    state.engineCleanupPending = true;
    await stopBrowserSupport();
    if (owned) await stopOwnedEngine(owned);
    state.engineCleanupPending = false;
    clearEngine(state); // also when it died by itself in the middle of the attempt, which stored its address later
  };

  const attempt = async () => {
    log = null;
    try {
      if (state.engineCleanupPending) await cleanUp();
      await initializeEngine();
      if (isQuitting() || state.engineUrl === null) throw new Error("Engine startup interrupted");
    } catch (error) {
      if (!isQuitting()) tellReason(error);
      state.lastEngineFailureId =
        diagnostics.native("engine.start", "ENGINE_START_FAILED") ?? state.lastEngineFailureId;
      // A clean-up that has just failed isn't repeated: its engine waits for the next attempt.
      if (!state.engineCleanupPending) await cleanUp();
      throw error;
    }
    state.engineReady = true;
    state.engineReadyAt = parts.now();
    diagnostics.engineReady();
  };

  const initializeEngine = async () => {
    if (run.adoptionURL !== null && (await adoptEngine(run.adoptionURL))) {
      browser.unsupported();
      console.warn(
        "Browser Use is disabled for an adopted Engine because runtime-only MCP registration is unavailable",
      );
    } else {
      await startOwnedEngine();
    }
    const url = state.engineUrl;
    if (url === null) return; // it died meanwhile
    const { version } = await fetchEngineHealth({ url, password: state.enginePassword }, VERSION_TIMEOUT_MS);
    state.engineVersion = version?.trim() ? version : "unknown";
    if (state.engineOwned) browser.verify();
  };

  const adoptEngine = async (url: string): Promise<boolean> => {
    const { ok: healthy, version } = await fetchEngineHealth({ url });
    const verdict = evaluateAdoption({ healthy, version });
    if (!healthy) return false;
    const floor = MIN_ADOPTABLE_ENGINE_VERSION;
    if (!verdict.adopt) {
      const reason = verdict.reason === "outdated" ? "outdated" : "unversioned";
      if (!adoptsAnyEngineVersion()) {
        state.adoptionRefusal = { url, reason, version: version ?? null, floor };
        const rest = `${version ?? "(no version)"} — requires engine >= ${floor}; starting the bundled engine instead`;
        console.warn(`refusing to adopt orvane server at ${url}: ${reason} ${rest}`);
        return false;
      }
      const bypass = "despite version floor (OSTREL_ADOPT_ANY_ENGINE_VERSION=1)";
      console.warn(`adopting orvane server at ${url} ${bypass}: ${reason} ${version ?? "(no version)"} floor ${floor}`);
    }
    clearEngine(state);
    state.engineUrl = url;
    console.log(`adopted existing orvane server at ${url} (version ${version ?? "unknown"})`);
    return true;
  };

  const startOwnedEngine = async () => {
    const launch = await parts.resolveLaunch();
    if (!launch) {
      throw new Error(
        run.packaged
          ? "Bundled Orvane Engine is missing or not executable. Repair or reinstall Ostrel; local CLI/TUI engines will not be used."
          : "no usable orvane engine is available in development mode",
        { cause: parts.engineBinary && `${parts.engineBinary} can't be run` },
      );
    }
    console.log(`starting ${launch.kind} orvane engine`);
    let env: NodeJS.ProcessEnv = { ...process.env };
    try {
      env = await browser.prepare(env);
    } catch (error) {
      console.error("browser MCP preparation failed:", error);
      await stopBrowserSupport();
      browser.fail();
    }
    const url = await startEngine(launch, { ...env, ...(await userEnvironment) });
    await waitHealthy({ url, password: run.password }, () => state.engineUrl === url);
    console.log(`spawned orvane server at ${url}`);
  };

  const startEngine = async (launch: EngineLaunch, launchEnv: NodeJS.ProcessEnv): Promise<string> => {
    if (isQuitting()) throw new Error("Ostrel is shutting down");
    const child = spawnEngine(launch, launchEnv);
    state.engine = child;
    state.engineOwned = true;
    state.enginePassword = run.password;
    state.engineSource = launch.kind;
    state.visualCompanionScripts = resolveVisualCompanionScripts(launch);
    let started = false;
    log = parts.watchChild(child, () => started);
    try {
      const url = await waitForEngineStart(child, ENGINE_START_TIMEOUT_MS);
      started = true;
      state.engineUrl = url;
      return url;
    } catch (error) {
      try {
        await stopOwnedEngine(child);
      } catch (cleanup) {
        throw new AggregateError([error, cleanup], "engine start failed and cleanup was incomplete");
      }
      throw error;
    }
  };

  const spawnEngine = (launch: EngineLaunch, launchEnv: NodeJS.ProcessEnv): ChildProcess => {
    let cli: EngineCliEnvironment | undefined;
    try {
      cli = createEngineCliEnvironment(launch, desktopEngineEnvironment(launchEnv, { packaged: run.packaged }));
      const env = engineSpawnEnv(cli.env, {
        password: run.password,
        updateToken: run.updateToken,
        ownerPid: process.pid,
        ownerStart: run.startedAt,
      });
      const child = spawn(launch.cmd, launch.args, {
        cwd: launch.cwd,
        env,
        stdio: ["ignore", "pipe", "pipe"],
        windowsHide: true,
      });
      parts.keepCli(child, cli);
      return child;
    } catch (error) {
      try {
        cli?.dispose();
      } catch (cleanup) {
        throw new AggregateError([error, cleanup], "engine spawn and CLI cleanup failed");
      }
      throw new Error("engine spawn failed", { cause: error });
    }
  };

  return {
    ensureEngineReady() {
      if (isQuitting()) return Promise.reject(new Error("Ostrel is shutting down"));
      if (state.engineReady) return Promise.resolve();
      state.engineReadiness ??= attempt().finally(() => {
        state.engineReadiness = null;
      });
      return state.engineReadiness;
    },
  };
}
