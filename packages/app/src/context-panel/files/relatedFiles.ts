import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { LimitedMap } from "@ostrel/protocol/collections";
import type { MessageInfo, TurnFileDiff } from "@ostrel/protocol/engine";
import { changedFilesOfToolPart } from "../../thread/models/changedFiles";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { findExistingFiles } from "../../util/existingFiles";
import { joinWorkspacePath, workspaceRelativePath } from "../../util/paths";
import type { PreviewAttempt } from "../panel/requests";
import type { PreviewEntry, PreviewSelection } from "../preview/records";

/** A file of the workspace for the list; nothing for one outside. */
export function workspacePreviewEntry(
  directory: string,
  path: string,
  source: PreviewEntry["source"],
): PreviewEntry | undefined {
  const relativePath = workspaceRelativePath(directory, path);
  if (relativePath === undefined) return undefined;
  return { absolutePath: joinWorkspacePath(directory, relativePath), relativePath, source };
}

/** The files that a session has touched, each once, in the order in which they first appear. */
export function relatedSessionFiles(
  directory: string,
  partsByMessage: PartsByMessage,
  messages: readonly MessageInfo[],
  sessionDiff: readonly TurnFileDiff[],
): readonly PreviewEntry[] {
  const entries = new Map<string, PreviewEntry>();
  const add = (path: string, source: PreviewEntry["source"]) => {
    const entry = workspacePreviewEntry(directory, path, source);
    if (entry && !entries.has(entry.relativePath)) entries.set(entry.relativePath, entry);
  };
  for (const { id } of messages) {
    for (const part of partsOf(partsByMessage, id)) {
      if (part.type === "tool") for (const { path } of changedFilesOfToolPart(directory, part)) add(path, "edit");
      if (part.type === "patch") for (const path of part.files) add(path, "patch");
    }
  }
  for (const { file } of sessionDiff) add(file, "diff");
  return [...entries.values()];
}

/** The selected file takes its own place in the list, or the last one. */
export function withSelectedFile(
  entries: readonly PreviewEntry[],
  selection: PreviewSelection | undefined,
): readonly PreviewEntry[] {
  if (!selection) return entries;
  const { absolutePath, relativePath } = selection.request;
  const selected: PreviewEntry = { absolutePath, relativePath, source: "request" };
  const isListed = entries.some((entry) => entry.relativePath === relativePath);
  if (!isListed) return [...entries, selected];
  return entries.map((entry) => (entry.relativePath === relativePath ? selected : entry));
}

// Which of them still exist

const ANSWER_MAX_AGE_MS = 10_000;

interface ExistenceAnswer {
  readonly expiresAt: number;
  readonly existing: Promise<ReadonlySet<string>>;
}

const EXISTING_FILES_CACHE = new LimitedMap<string, ExistenceAnswer>(24);

/** Asks the host, at most every ten seconds for the same files. Failures are remembered as well. */
export function cachedExistingWorkspaceFiles(
  directory: string,
  paths: readonly string[],
  existingWorkspaceFiles: NonNullable<OstrelBridge["existingWorkspaceFiles"]>,
  now = Date.now,
): Promise<ReadonlySet<string>> {
  const wanted = [...new Set(paths)].sort();
  const key = `${directory}\0${wanted.join("\0")}`;
  const known = EXISTING_FILES_CACHE.get(key);
  if (known && known.expiresAt > now()) return known.existing;
  const existing = findExistingFiles(existingWorkspaceFiles, wanted).then(
    (found) => new Set(found.map((path) => path.replaceAll("\\", "/"))),
  );
  EXISTING_FILES_CACHE.set(key, { expiresAt: now() + ANSWER_MAX_AGE_MS, existing });
  return existing;
}

// Whose selection counts

export interface PreviewCurrency {
  readonly paneDirectory: string;
  readonly currentDirectory: string;
  readonly latestAttempt: PreviewAttempt | undefined;
  /** A newer request elsewhere in the window doesn't replace the pane's selection. */
  readonly isIndependent: boolean;
}

export function isPreviewSelectionCurrent(
  selection: PreviewSelection,
  generation: number,
  { paneDirectory, currentDirectory, latestAttempt, isIndependent }: PreviewCurrency,
): boolean {
  if (generation <= 0 || selection.directory !== paneDirectory || !latestAttempt) return false;
  const { directory, workspaceGeneration, requestID } = latestAttempt;
  if (directory !== currentDirectory || workspaceGeneration !== selection.workspaceGeneration) return false;
  return isIndependent || (directory === selection.directory && requestID === selection.invalidationRequestID);
}
