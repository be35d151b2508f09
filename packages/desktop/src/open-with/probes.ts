import { access, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { runTool } from "../util/process";

/** What the search for applications asks of the machine. Tests answer for machines that they don't run on. */
export interface MachineProbes {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly home: string;
  exists(file: string): Promise<boolean>;
  /** Names in a folder; none when it can't be listed. */
  list(folder: string): Promise<readonly string[]>;
  readonly run: typeof runTool;
}

export const thisMachine: MachineProbes = {
  platform: process.platform,
  env: process.env,
  home: homedir(),
  // Not by `stat`, which fails for what Windows' store has installed.
  exists: (file) =>
    access(file).then(
      () => true,
      () => false,
    ),
  list: (folder) => readdir(folder).catch(() => []),
  run: runTool,
};

/** Joins paths by the rules of this platform, which in tests isn't the one that they run on. */
export function joinOn(platform: string, ...segments: readonly string[]): string {
  return (platform === "win32" ? path.win32 : path.posix).join(...segments);
}

export async function firstThatExists(
  probes: Pick<MachineProbes, "exists">,
  candidates: readonly (string | null | undefined)[],
): Promise<string | null> {
  for (const candidate of candidates) {
    if (candidate && (await probes.exists(candidate))) return candidate;
  }
  return null;
}
