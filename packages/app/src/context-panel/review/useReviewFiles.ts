import { useEffect, useMemo, useRef, useState } from "react";
import { type FileChangeEntry, filterChangedFiles } from "../../thread/models/fileChanges";
import { normalizeChangedFilePath } from "../../util/paths";
import { type ReviewScrollAlignment, useReviewScrollAlignment } from "../diff/useReviewScrollAlignment";

export interface ReviewFilesInput {
  readonly files: readonly FileChangeEntry[];
  readonly requestedPath?: string | undefined;
  /** Rises with each request to show the files, also for the same path. */
  readonly requestRevision: number;
  /** Names the review: for another one the filter starts empty. */
  readonly owner?: string;
}

export interface ReviewFiles extends ReviewScrollAlignment {
  readonly query: string;
  readonly setQuery: (query: string) => void;
  readonly filtered: readonly FileChangeEntry[];
  readonly activePath: string | undefined;
}

/** Requests may spell a path in another way than git. */
function findRequested(files: readonly FileChangeEntry[], requested = ""): FileChangeEntry | undefined {
  const wanted = normalizeChangedFilePath(requested);
  return (
    files.find(({ path }) => path === requested) ?? files.find(({ path }) => normalizeChangedFilePath(path) === wanted)
  );
}

/** Which of the changed files are listed, and which one is on show. */
export function useReviewFiles(input: ReviewFilesInput): ReviewFiles {
  const { files, requestedPath, requestRevision, owner = "" } = input;
  const [query, setQuery] = useState("");
  const [chosenPath, setChosenPath] = useState<string>();
  const alignment = useReviewScrollAlignment(setChosenPath);
  const filterKey = `${requestRevision}\0${owner}`;
  const [lastFilterKey, setLastFilterKey] = useState(filterKey);
  if (lastFilterKey !== filterKey) {
    setLastFilterKey(filterKey);
    setQuery("");
  }
  const filtered = useMemo(() => filterChangedFiles(files, query), [files, query]);
  const active = filtered.find(({ path }) => path === chosenPath) ?? filtered[0];

  // A request stays open until there are files: its path may arrive with them.
  const handledRevision = useRef<number>(undefined);
  const { scrollToPath } = alignment;
  useEffect(() => {
    if (handledRevision.current === requestRevision) return;
    const target = findRequested(files, requestedPath) ?? files[0];
    if (!target) return;
    handledRevision.current = requestRevision;
    setChosenPath(target.path);
    scrollToPath(target.path, "auto", true);
  }, [files, requestedPath, requestRevision, scrollToPath]);

  return { ...alignment, query, setQuery, filtered, activePath: active?.path };
}
