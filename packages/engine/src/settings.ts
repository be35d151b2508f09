import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { McpConfig, ProjectMemoryEntry } from "@ostrel/protocol/engine";
import { writeWhole } from "./store";

/** What the program remembers beside its sessions. */
interface SettingsData {
  signedIn: boolean;
  memoryBeta: boolean;
  connectors: Record<string, { config: McpConfig; connected: boolean }>;
  markets: { name: string; source: string }[];
  /** By project. */
  memories: Record<string, ProjectMemoryEntry[]>;
}

export interface Settings {
  data: SettingsData;
  save(): Promise<void>;
}

export function createSettings(folder: string): Settings {
  const path = join(folder, "settings.json");
  const data: SettingsData = { signedIn: true, memoryBeta: true, connectors: {}, markets: [], memories: {} };
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    Object.assign(data, JSON.parse(readFileSync(path, "utf8")));
  } catch {
    // The first start, or a file that can't be read: the defaults hold.
  }
  let writing = Promise.resolve();
  return {
    data,
    save() {
      writing = writing.catch(() => {}).then(() => writeWhole(path, JSON.stringify(data)));
      return writing;
    },
  };
}
