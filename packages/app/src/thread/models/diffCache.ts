import { createLruCache } from "@ostrel/protocol/collections";
import type { DiffHunk, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { computeDiffHunks, type ToolFileDiff } from "./diffs";
import { toolFields } from "./records";
import { toolPartFileDiffs } from "./toolDiffs";

/** Keeps computed diffs, since views ask for the same ones again and again. */
export interface DiffCache {
  /** The diffs of a tool call. Only edits and writes are kept: a patch comes with its diff. */
  inline(part: ToolPart): readonly ToolFileDiff[];
  hunks(file: string, before: string | undefined, after: string | undefined): readonly DiffHunk[];
  clear(): void;
  stats(): { readonly entries: number; readonly retainedBytes: number };
}

export interface DiffCacheOptions {
  readonly maxBytes?: number;
  readonly maxEntries?: number;
  readonly calculateInline?: (part: ToolPart) => readonly ToolFileDiff[];
  readonly calculateHunks?: (file: string, before?: string, after?: string) => readonly DiffHunk[];
}

interface CachedDiffs {
  readonly inputs: readonly unknown[];
  readonly diffs: readonly ToolFileDiff[];
}

const DEFAULT_MAX_BYTES = 8 * 1024 * 1024;
const DEFAULT_MAX_ENTRIES = 64;

export function createDiffCache(options: DiffCacheOptions = {}): DiffCache {
  const { calculateInline = toolPartFileDiffs, calculateHunks = computeDiffHunks } = options;
  const cache = createLruCache<string, CachedDiffs>({
    entries: options.maxEntries ?? DEFAULT_MAX_ENTRIES,
    weight: options.maxBytes ?? DEFAULT_MAX_BYTES,
    weigh: estimateBytes,
  });

  function lookUp(key: string, inputs: readonly unknown[], compute: () => readonly ToolFileDiff[]) {
    const cached = cache.get(key);
    if (cached && hasSameValues(cached.inputs, inputs)) return copyDiffs(cached.diffs);
    cache.delete(key);
    const diffs = compute();
    // The cache keeps a copy: the caller may change the diffs that it gets.
    cache.set(key, { inputs, diffs: copyDiffs(diffs) });
    return diffs;
  }

  return {
    inline(part) {
      const inputs = inlineInputs(part);
      const identity = [part.sessionID, part.messageID, part.id, part.tool];
      const isCacheable = inputs?.every(isPrimitive) && identity.every((each) => typeof each === "string");
      if (!inputs || !isCacheable) return calculateInline(part);
      return lookUp(`part:${JSON.stringify(identity)}`, inputs, () => calculateInline(part));
    },
    hunks(file, before, after) {
      const compute = () => [{ file, hunks: calculateHunks(file, before, after) }];
      return lookUp(`file:${file}`, [before, after], compute)[0]?.hunks ?? [];
    },
    clear: cache.clear,
    stats: () => ({ entries: cache.size, retainedBytes: cache.weight }),
  };
}

/** All that the diff of an edit or write is made from. */
function inlineInputs(part: ToolPart): unknown[] | undefined {
  if (part.tool !== "edit" && part.tool !== "write") return undefined;
  const { status, title, input, metadata } = toolFields(part);
  const common = [status, title, input["filePath"]];
  if (part.tool === "write") return [...common, input["content"]];
  const { file, before, after, additions, deletions } = asPlainRecord(metadata["filediff"]) ?? {};
  return [...common, input["oldString"], input["newString"], file, before, after, additions, deletions];
}

function isPrimitive(value: unknown): boolean {
  return value === null || (typeof value !== "object" && typeof value !== "function");
}

function hasSameValues(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((value, index) => Object.is(value, b[index]));
}

function copyDiffs(diffs: readonly ToolFileDiff[]): ToolFileDiff[] {
  return diffs.map((diff) => ({ ...diff, hunks: diff.hunks.map((hunk) => ({ ...hunk, lines: [...hunk.lines] })) }));
}

const VALUE_BYTES = 8;
const TEXT_BYTES = 32;
const RECORD_BYTES = 64;
const HUNK_BYTES = 128;

function sizeOf(value: unknown): number {
  return typeof value === "string" ? 2 * value.length + TEXT_BYTES : VALUE_BYTES;
}

function estimateBytes({ inputs, diffs }: CachedDiffs, key: string): number {
  let bytes = sizeOf(key) + HUNK_BYTES;
  for (const input of inputs) bytes += sizeOf(input);
  for (const { file, note, hunks } of diffs) {
    bytes += sizeOf(file) + sizeOf(note) + RECORD_BYTES;
    for (const { lines } of hunks) {
      bytes += HUNK_BYTES;
      for (const line of lines) bytes += sizeOf(line) + VALUE_BYTES;
    }
  }
  return bytes;
}

const SHARED_DIFF_CACHE = createDiffCache();
export const { inline: cachedToolPartFileDiffs, hunks: cachedFileDiffHunks } = SHARED_DIFF_CACHE;
