/**
 * Development checkouts pin the engine they were made for: `scripts/engine-lock.json` names, for each platform, the
 * files of the staged engine and their digests. A stage that differs isn't run.
 *
 *     { "stages": [{ "platform": "linux", "arch": "x64", "commit": "…", "files": { "orvane": "SHA-256 in hex" } }] }
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { isPathInside } from "../util/paths";

export interface EngineStage {
  readonly commit: string;
  readonly files: ReadonlyMap<string, string>;
}

export async function loadEngineStage(lockFile: string, platform: string, arch: string): Promise<EngineStage> {
  const lock = asPlainRecord(JSON.parse(await readFile(lockFile, "utf8")));
  const stages: readonly unknown[] = Array.isArray(lock?.stages) ? lock.stages : [];
  const stage = stages.filter(isPlainRecord).find((entry) => entry.platform === platform && entry.arch === arch);
  const files = Object.entries(asPlainRecord(stage?.files) ?? {});
  if (!stage || !isNonBlankText(stage.commit) || files.length === 0) {
    throw new Error(`the engine lock has no stage for ${platform} ${arch}`);
  }
  return { commit: stage.commit, files: new Map(files.map(([name, digest]) => [name, String(digest)])) };
}

/** Throws when a file of the stage is missing or differs. */
export async function validateEngineStage(stage: EngineStage, folder: string): Promise<void> {
  for (const [name, digest] of stage.files) {
    const file = path.resolve(folder, name);
    if (!isPathInside(folder, file)) throw new Error(`${name} lies outside the staged engine`);
    const hash = createHash("sha256");
    await pipeline(createReadStream(file), hash);
    if (hash.digest("hex") !== digest) throw new Error(`${name} differs from the engine lock`);
  }
}
