import { serialChain } from "@ostrel/protocol/async";
import type { AutoModeState, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { ApiResponseError, isGone } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";
import { PERMISSION_LEVELS, type PermissionLevel } from "../../util/settingsCore";
import { perOwner } from "../../util/store";
import {
  TrustModeLineageError,
  TrustModeResponseError,
  TrustModeUnsupportedError,
  validateTrustReply,
} from "./trustErrors";

/**
 * How far the agent may go by itself. The engine keeps it on the root of a tree of sessions, as two switches: auto mode
 * and trust mode. They are changed in an order that never allows more than was asked, and each change of a root waits
 * for the one before.
 */

/** In the order of the run-mode menu. "plan" is an intent of the composer; the others are levels of the engine. */
export const RUN_MODES = ["plan", ...PERMISSION_LEVELS] as const;
export type RunMode = (typeof RUN_MODES)[number];

export interface TrustRuntime {
  readonly store: EngineRuntime["store"];
  readonly actions: Pick<EngineRuntime["actions"], "refreshAutoMode" | "setAutoMode" | "setTrustMode">;
  readonly api: Pick<EngineRuntime["api"], "getAutoMode">;
}

export interface TrustState {
  readonly rootID: string;
  /** Trust mode is on. */
  readonly active: boolean;
  /** The engine has said whether it is. */
  readonly trustKnown: boolean;
  /** The user has confirmed trust mode for this root before. */
  readonly optIn: boolean;
  readonly autoActive: boolean;
}

function findRootSession(sessions: readonly SessionInfo[], sessionID: string): SessionInfo | undefined {
  const seen = new Set<string>();
  let id: string | undefined = sessionID;
  while (id !== undefined && !seen.has(id)) {
    seen.add(id);
    const session: SessionInfo | undefined = sessions.find((each) => each.id === id);
    if (!session?.parentID) return session;
    id = session.parentID;
  }
  return undefined;
}

function trustStateOf(rootID: string, record: Partial<AutoModeState> | undefined): TrustState {
  return {
    rootID,
    active: record?.trust === true,
    trustKnown: typeof record?.trust === "boolean",
    optIn: record?.trustOptIn === true,
    autoActive: record?.active === true,
  };
}

/** Nothing when the session's root isn't known. */
export function readRootTrustState(
  sessions: readonly SessionInfo[],
  autoModes: Readonly<Record<string, AutoModeState | undefined>>,
  sessionID: string,
): TrustState | undefined {
  const root = findRootSession(sessions, sessionID);
  return root && trustStateOf(root.id, { ...root.autoMode, ...autoModes[root.id] });
}

function readStoredState({ store }: TrustRuntime, directory: string, sessionID: string): TrustState | undefined {
  const instance = store.get().instances[directory];
  return instance && readRootTrustState(instance.sessions, instance.autoModes, sessionID);
}

function resolveTrustRoot(runtime: TrustRuntime, directory: string, sessionID: string): string {
  const state = readStoredState(runtime, directory, sessionID);
  if (!state) throw new TrustModeLineageError(sessionID);
  return state.rootID;
}

export function levelFromTrustState(trustActive: boolean, autoActive: boolean): PermissionLevel {
  if (trustActive) return "trust";
  return autoActive ? "auto" : "manual";
}

export function stricterLevel(a: PermissionLevel, b: PermissionLevel): PermissionLevel {
  return PERMISSION_LEVELS.indexOf(a) < PERMISSION_LEVELS.indexOf(b) ? a : b;
}

/** `undefined` for trust mode, which has a switch of its own. */
function autoModeForLevel(level: PermissionLevel): boolean | undefined {
  return level === "trust" ? undefined : level === "auto";
}

// One operation after another for each root

interface RootOperations {
  readonly run: ReturnType<typeof serialChain>;
  /** Queued or running. */
  count: number;
  /** The last operation of the queue, if it is a read: another call shares it. */
  refresh?: Promise<TrustState> | undefined;
  application?: { readonly level: PermissionLevel; readonly result: Promise<void> } | undefined;
}

const operationsOf = perOwner<object, Map<string, RootOperations>>(() => new Map());

function rootOperations(runtime: object, directory: string, rootID: string): RootOperations {
  const roots = operationsOf(runtime);
  const key = directorySessionKey(directory, rootID);
  const known = roots.get(key);
  if (known) return known;
  const operations: RootOperations = { run: serialChain(), count: 0 };
  roots.set(key, operations);
  return operations;
}

function serialiseOnRoot<T>(runtime: object, directory: string, rootID: string, task: () => Promise<T>): Promise<T> {
  const operations = rootOperations(runtime, directory, rootID);
  operations.refresh = undefined;
  operations.count += 1;
  return operations.run(task).finally(() => {
    operations.count -= 1;
    releaseIfIdle(runtime, directory, rootID);
  });
}

function releaseIfIdle(runtime: object, directory: string, rootID: string): void {
  const roots = operationsOf(runtime);
  const key = directorySessionKey(directory, rootID);
  const operations = roots.get(key);
  if (operations && operations.count === 0 && !operations.application) roots.delete(key);
}

/**
 * Reads the engine's state as it is now: what another client chooses later is only shown, and not changed back. Calls
 * that come during a read share it.
 */
export async function refreshTrustState(
  runtime: TrustRuntime,
  directory: string,
  sessionID: string,
): Promise<TrustState> {
  const rootID = resolveTrustRoot(runtime, directory, sessionID);
  const operations = rootOperations(runtime, directory, rootID);
  if (operations.refresh) return operations.refresh;
  const refresh = serialiseOnRoot(runtime, directory, rootID, async () => {
    return trustStateOf(rootID, validateTrustReply(await runtime.actions.refreshAutoMode(directory, rootID)));
  }).finally(() => {
    if (operations.refresh === refresh) operations.refresh = undefined;
  });
  operations.refresh = refresh;
  return refresh;
}

function trustWriteError(error: unknown): unknown {
  if (!(error instanceof ApiResponseError)) return error;
  const isUnsupported = [404, 405, 501].includes(error.status) && !isGone(error, { isRouteOptional: true });
  return isUnsupported ? new TrustModeUnsupportedError(error) : new TrustModeResponseError(error);
}

/** Switches trust mode; the reply must confirm it. */
async function writeTrustMode(runtime: TrustRuntime, directory: string, rootID: string, on: boolean): Promise<void> {
  try {
    validateTrustReply(await runtime.actions.setTrustMode(directory, rootID, on), on);
  } catch (error) {
    throw trustWriteError(error);
  }
}

/** Switches auto mode and reads it back. */
async function writeAutoMode(runtime: TrustRuntime, directory: string, rootID: string, active: boolean): Promise<void> {
  await runtime.actions.setAutoMode(directory, rootID, active);
  const reply = await runtime.api.getAutoMode(directory, rootID);
  if (!isPlainRecord(reply) || reply["active"] !== active) throw new Error("Auto Mode 状态未被 Engine 确认");
}

export interface ApplyLevelOptions {
  /** The caller has just made this root; the store may not list it yet. */
  readonly createdRoot?: boolean;
  /** False abandons the change before its next step. */
  readonly isCurrent?: () => boolean;
}

async function applyLevel(
  runtime: TrustRuntime,
  directory: string,
  rootID: string,
  level: PermissionLevel,
  { createdRoot, isCurrent }: ApplyLevelOptions,
): Promise<void> {
  const beforeWrite = () => {
    if (isCurrent?.() === false) throw new Error("Permission synchronization was superseded");
  };
  beforeWrite();
  let state = createdRoot ? undefined : readStoredState(runtime, directory, rootID);
  if (!createdRoot && !state?.trustKnown) state = await refreshTrustState(runtime, directory, rootID);
  beforeWrite();
  const wasTrusted = state?.active === true;
  const wanted = autoModeForLevel(level);
  const write = (step: () => Promise<void>) =>
    serialiseOnRoot(runtime, directory, rootID, async () => {
      beforeWrite();
      await step();
    });
  if (wanted === undefined) {
    if (!wasTrusted) await write(() => writeTrustMode(runtime, directory, rootID, true));
    return;
  }
  // Trust mode is switched off first: so it is off even if the next step fails.
  if (wasTrusted) await write(() => writeTrustMode(runtime, directory, rootID, false));
  if (wasTrusted && state?.autoActive === wanted) return;
  await write(() => writeAutoMode(runtime, directory, rootID, wanted));
}

/** Resolves once the engine has confirmed the level. Without `isCurrent` it joins the last change to the same level. */
export async function applyPermissionLevel(
  runtime: TrustRuntime,
  directory: string,
  sessionID: string,
  level: PermissionLevel,
  options: ApplyLevelOptions = {},
): Promise<void> {
  const rootID = options.createdRoot ? sessionID : resolveTrustRoot(runtime, directory, sessionID);
  const operations = rootOperations(runtime, directory, rootID);
  const latest = operations.application;
  if (!options.isCurrent && latest?.level === level) return latest.result;
  const run = () => applyLevel(runtime, directory, rootID, level, options);
  const result = (latest ? latest.result.then(run, run) : run()).finally(() => {
    if (operations.application === application) operations.application = undefined;
    releaseIfIdle(runtime, directory, rootID);
  });
  const application = { level, result };
  operations.application = application;
  return result;
}
