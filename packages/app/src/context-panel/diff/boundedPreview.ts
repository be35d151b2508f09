import type { DiffHunk } from "@ostrel/protocol/engine";
import { isCount, isPlainRecord } from "@ostrel/protocol/records";

/** The engine's answer about one uncommitted file. It is cut where it would grow too large. */
export interface BoundedDiffPreview {
  readonly version: 1;
  readonly file: string;
  readonly truncated: boolean;
  readonly binary?: boolean;
  /** Lines of the new text. */
  readonly newLineCount?: number;
  readonly revision?: string;
  readonly reason?: DiffPreviewReason;
  readonly hunks: readonly DiffHunk[];
}

const REASONS = ["source-limit", "preview-limit", "binary", "unsupported", "missing"] as const;
type DiffPreviewReason = (typeof REASONS)[number];

const MAX_HUNKS = 64;
const MAX_HUNK_LINES = 20_000;
const REVISION_PATTERN = /^[0-9a-f]{64}$/;

function isHunk(value: unknown): boolean {
  if (!isPlainRecord(value)) return false;
  const { oldStart, oldLines, newStart, newLines, lines } = value;
  return (
    [oldStart, oldLines, newStart, newLines].every(isCount) &&
    Array.isArray(lines) &&
    lines.length <= MAX_HUNK_LINES &&
    lines.every((line) => typeof line === "string")
  );
}

function isBoundedDiffPreview(value: unknown, file: string): value is BoundedDiffPreview {
  if (!isPlainRecord(value)) return false;
  const { version, truncated, binary, newLineCount, revision, reason, hunks } = value;
  return (
    version === 1 &&
    value["file"] === file &&
    typeof truncated === "boolean" &&
    (binary === undefined || typeof binary === "boolean") &&
    (newLineCount === undefined || isCount(newLineCount)) &&
    (revision === undefined || (typeof revision === "string" && REVISION_PATTERN.test(revision))) &&
    (reason === undefined || REASONS.some((known) => known === reason)) &&
    Array.isArray(hunks) &&
    hunks.length <= MAX_HUNKS &&
    hunks.every(isHunk)
  );
}

/** An answer about another file, or beyond the agreed size, is refused as a whole. */
export function validateBoundedDiffPreview(value: unknown, file: string): BoundedDiffPreview {
  if (!isBoundedDiffPreview(value, file)) throw new Error("Invalid bounded diff preview");
  return value;
}
