import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";
import { type KeyValueStorage, localPageStorage } from "../util/storage";
import { readStoredJson, writeStoredJson } from "./storedJson";

export type WorkspaceMode = "code" | "doc";

const MODE_KEY = "ostrel.mode.v1";
const ACTIVE_SESSIONS_KEY = "ostrel.session.active.v1";
const ACTIVE_SESSIONS_BY_MODE_KEY = "ostrel.session.active-by-mode.v1";
const MODES: readonly WorkspaceMode[] = ["code", "doc"];

function readRecord(key: string, storage: KeyValueStorage | undefined): Map<string, unknown> {
  return new Map(Object.entries(asPlainRecord(readStoredJson(key, storage)) ?? {}));
}

function modeKey(directory: string, mode: WorkspaceMode): string {
  return `${directory}\0${mode}`;
}

export function readWorkspaceMode(storage = localPageStorage()): WorkspaceMode {
  try {
    const stored = storage?.getItem(MODE_KEY);
    return stored === "doc" || stored === "work" ? "doc" : "code";
  } catch {
    return "code";
  }
}

export function storeWorkspaceMode(mode: WorkspaceMode, storage = localPageStorage()): void {
  try {
    storage?.setItem(MODE_KEY, mode);
  } catch {
    // The mode then lasts as long as the page.
  }
}

/** The session last shown in a workspace, if it is remembered. */
export function readActiveSession(
  directory: string,
  mode: WorkspaceMode,
  storage = localPageStorage(),
): string | undefined {
  const active = readRecord(ACTIVE_SESSIONS_KEY, storage).get(directory);
  if (isNonBlankText(active)) return active;
  const byMode = readRecord(ACTIVE_SESSIONS_BY_MODE_KEY, storage);
  const other = mode === "code" ? "doc" : "code";
  const key = [modeKey(directory, mode), modeKey(directory, other)].find((name) => byMode.has(name));
  const remembered = key === undefined ? undefined : byMode.get(key);
  return isNonBlankText(remembered) ? remembered : undefined;
}

/** Remembers the session that a workspace shows, or that it shows none. Both modes always share one session. */
export function storeActiveSession(
  directory: string,
  _mode: WorkspaceMode,
  sessionID: string | null | undefined,
  storage = localPageStorage(),
): void {
  const sessions = readRecord(ACTIVE_SESSIONS_KEY, storage);
  const byMode = readRecord(ACTIVE_SESSIONS_BY_MODE_KEY, storage);
  if (isNonBlankText(sessionID)) {
    sessions.set(directory, sessionID);
    for (const mode of MODES) byMode.set(modeKey(directory, mode), sessionID);
  } else {
    sessions.delete(directory);
    for (const mode of MODES) byMode.delete(modeKey(directory, mode));
  }
  writeStoredJson(ACTIVE_SESSIONS_KEY, Object.fromEntries(sessions), storage);
  writeStoredJson(ACTIVE_SESSIONS_BY_MODE_KEY, Object.fromEntries(byMode), storage);
}
