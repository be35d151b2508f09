import type { EngineServerInfo, OstrelBridge } from "@ostrel/protocol/bridge";
import { getDesktopBridge } from "../../util/bridge";
import { isAbsoluteWorkspacePath } from "../../util/paths";
import { readHashWorkspaceDirectory } from "../../util/route";

export interface EngineConnection {
  readonly url: string;
  readonly password: string;
  readonly directory: string;
}

/** For pages in a plain browser. Settings of the build, and of development builds only: the password never ships. */
export const DEV_ENGINE_CONNECTION: EngineConnection = import.meta.env.DEV
  ? developmentConnection({
      url: import.meta.env["VITE_ENGINE_URL"],
      password: import.meta.env["VITE_ENGINE_PASSWORD"],
      directory: import.meta.env["VITE_ENGINE_DIRECTORY"],
    })
  : developmentConnection({});

function developmentConnection(settings: {
  readonly url?: string | undefined;
  readonly password?: string | undefined;
  readonly directory?: string | undefined;
}): EngineConnection {
  const { url = "", password = "", directory } = settings;
  return {
    url: url || "http://127.0.0.1:4177",
    password,
    directory: isAbsoluteWorkspacePath(directory) ? directory : "/",
  };
}

/** @public */
export const hasDesktopBridge: boolean = getDesktopBridge() !== undefined;

/**
 * The workspace that this window shows. Only what moves the window reads it. Views get it from `useRuntimeBoot`, other
 * parts as an argument: it may be another one before they have gone.
 */
export let currentWorkspaceDirectory: string = readHashWorkspaceDirectory() ?? DEV_ENGINE_CONNECTION.directory;

/** For what goes on after a wait: whether the window still shows the workspace. */
export function isWindowAt(directory: string): boolean {
  return directory === currentWorkspaceDirectory;
}

/** The window shows the folder in which the engine started, and the user hasn't made it a workspace. */
export let unclaimedBootstrapFlag = false;

/** Scripts beside the engine that belong to its visual companion. */
export let visualCompanionScripts: readonly string[] = [];

/** Only the runtime provider moves the window. */
export function setCurrentWorkspace(directory: string, isUnclaimedBootstrap: boolean): void {
  currentWorkspaceDirectory = directory;
  unclaimedBootstrapFlag = isUnclaimedBootstrap;
}

export function clearUnclaimedBootstrapFlag(): void {
  unclaimedBootstrapFlag = false;
}

export function setVisualCompanionScripts(scripts: unknown): void {
  visualCompanionScripts = Array.isArray(scripts) ? [...new Set(scripts.filter(isAbsoluteWorkspacePath))] : [];
}

export interface ServerLookup {
  readonly bridge: OstrelBridge | undefined;
  readonly fallback: EngineConnection;
  readonly protocol: string;
  readonly userAgent: string;
}

export type EngineServer = Pick<EngineServerInfo, "url" | "password" | "directory"> & Partial<EngineServerInfo>;

/** Another one after each start of the engine. */
export let givenEngineUrl: string | undefined;

/** How to reach the engine. The host answers once the engine is ready. */
export async function resolveEngineServer(lookup: ServerLookup): Promise<EngineServer> {
  const { bridge, fallback, protocol, userAgent } = lookup;
  if (bridge?.getServer) {
    const server = await bridge.getServer();
    givenEngineUrl = server.url;
    return server;
  }
  // A page of the application that lost its bridge must not talk to a development engine.
  if (bridge || protocol === "file:" || /\bElectron\//i.test(userAgent)) {
    throw new Error("Ostrel desktop bridge is unavailable. Restart the application.");
  }
  return fallback;
}

/** Whether the host still has the engine that it gave to this page. */
export async function hasGivenEngine(bridge: OstrelBridge): Promise<boolean> {
  const versions = await bridge.getVersion?.().catch(() => undefined);
  return givenEngineUrl !== undefined && versions?.engineUrl === givenEngineUrl;
}
