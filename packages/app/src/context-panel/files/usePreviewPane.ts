import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import {
  useRecords,
  useRuntimeBoot,
  useRuntimeSelector,
  useSessionStructureRevision,
} from "../../runtime/provider/hooks";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { resolveFileReferenceInWorkspace } from "../../thread/models/references";
import { sessionDiffFingerprint } from "../../transcript/view/threadFingerprint";
import { useLatest } from "../../ui/hooks";
import { getDesktopBridge } from "../../util/bridge";
import type { PreviewAttempt, WorkspacePreviewRequest } from "../panel/requests";
import type { PreviewEntry, PreviewSelection } from "../preview/records";
import {
  cachedExistingWorkspaceFiles,
  isPreviewSelectionCurrent,
  relatedSessionFiles,
  withSelectedFile,
  workspacePreviewEntry,
} from "./relatedFiles";

export interface PreviewPaneInput {
  readonly sessionID?: string | undefined;
  readonly requestedPreview?: PreviewSelection | undefined;
  readonly latestAttempt: PreviewAttempt | undefined;
  readonly onBeginPreviewRequest: () => PreviewAttempt;
  readonly independentRequest?: boolean;
  /** Takes what is picked in the pane; without it the pane shows it by itself. */
  readonly onOpenPreview?: ((selection: PreviewSelection) => void) | undefined;
}

const NO_ENTRIES: readonly PreviewEntry[] = [];

function selectionIdentity({ directory, workspaceGeneration, request }: PreviewSelection): string {
  return [directory, workspaceGeneration, request.requestID].join("\0");
}

/** Which file a preview shows, and which others of the session stand beside it. */
export function usePreviewPane(input: PreviewPaneInput) {
  const { sessionID, requestedPreview, latestAttempt, independentRequest = false } = input;
  const { directory: currentDirectory } = useRuntimeBoot();
  const [owned, setOwned] = useState<PreviewSelection>();
  const [takenOver, setTakenOver] = useState<string>();
  const [query, setQuery] = useState("");
  const latest = useLatest(input);

  const directory = independentRequest
    ? (requestedPreview?.directory ?? owned?.directory ?? currentDirectory)
    : currentDirectory;
  const scope = `${directory}\0${sessionID ?? ""}`;
  const [lastScope, setLastScope] = useState(scope);
  if (lastScope !== scope) {
    setLastScope(scope);
    setOwned(undefined);
    setTakenOver(undefined);
    setQuery("");
  }
  // A request is taken over once: what is picked later in the pane may replace it.
  const isNewRequest = requestedPreview?.directory === directory && selectionIdentity(requestedPreview) !== takenOver;
  if (isNewRequest && lastScope === scope) {
    setTakenOver(selectionIdentity(requestedPreview));
    setOwned(requestedPreview);
  }
  const active = isNewRequest ? requestedPreview : owned;

  const related = useRelatedFiles(directory, sessionID);
  const entries = useMemo(() => withSelectedFile(related, active), [related, active]);
  const existing = useExistingEntries(entries, active, directory);

  const current = active
    ? entries.find(({ relativePath }) => relativePath === active.request.relativePath)
    : entries.at(-1);
  // Without a selection the session's latest file is shown, under the attempt that was current when it was found.
  const implicit = useMemo(() => {
    const attempt = latest.current.latestAttempt;
    return current && attempt ? implicitSelection(current, directory, attempt) : undefined;
  }, [current, directory, latest]);

  const currency = {
    paneDirectory: directory,
    currentDirectory,
    latestAttempt,
    isIndependent: independentRequest,
  };
  const latestCurrency = useLatest(currency);
  const selection = active ?? implicit;
  const isCurrent = useCallback(
    (wanted: PreviewSelection, generation: number) =>
      isPreviewSelectionCurrent(wanted, generation, latestCurrency.current) &&
      isWindowAt(latestCurrency.current.currentDirectory),
    [latestCurrency],
  );

  const picks = useRef(0);
  const pick = (entry: PreviewEntry, place: Pick<WorkspacePreviewRequest, "line" | "section"> = {}) => {
    const attempt = latest.current.onBeginPreviewRequest();
    picks.current -= 1;
    const isOwnAttachment = active?.scope === "external" && active.request.absolutePath === entry.absolutePath;
    const { absolutePath, relativePath } = entry;
    const picked: PreviewSelection = {
      request: { requestID: picks.current, absolutePath, relativePath, ...place },
      directory: independentRequest ? directory : attempt.directory,
      workspaceGeneration: attempt.workspaceGeneration,
      invalidationRequestID: attempt.requestID,
      ...(isOwnAttachment
        ? {
            source: "attachment",
            scope: "external",
            ...(active.sessionID && { sessionID: active.sessionID }),
            ...(active.attachmentSource && { attachmentSource: active.attachmentSource }),
          }
        : { source: "files" }),
    };
    const open = latest.current.onOpenPreview;
    if (open) open(picked);
    else setOwned(picked);
  };
  /** A link in the shown text to another file of the workspace. */
  const followReference = (reference: string) => {
    if (!selection || selection.scope === "external") return;
    const [, path = "", section] = /^(.*)#(.*)$/s.exec(reference) ?? [];
    const known = resolveFileReferenceInWorkspace(selection.directory, reference);
    const target = known ?? resolveFileReferenceInWorkspace(selection.directory, path);
    const entry = target && workspacePreviewEntry(selection.directory, target.absolutePath, "request");
    if (entry) pick(entry, known ? { line: known.line } : { section });
  };

  return {
    directory,
    /** The file that was asked for or picked. Undefined while the latest one is shown instead. */
    active,
    selection,
    current,
    entries,
    existing,
    query,
    setQuery,
    pick,
    followReference,
    isCurrent,
    invalidated: selection !== undefined && !isPreviewSelectionCurrent(selection, 1, currency),
  };
}

function implicitSelection(entry: PreviewEntry, directory: string, attempt: PreviewAttempt): PreviewSelection {
  return {
    request: { requestID: 0, absolutePath: entry.absolutePath, relativePath: entry.relativePath },
    directory,
    workspaceGeneration: attempt.workspaceGeneration,
    invalidationRequestID: attempt.requestID,
    source: "files",
  };
}

function useRelatedFiles(directory: string, sessionID: string | undefined): readonly PreviewEntry[] {
  const structure = useSessionStructureRevision(directory, sessionID);
  const diffs = useRuntimeSelector(
    (state) => sessionDiffFingerprint((sessionID && state.instances[directory]?.sessionDiff[sessionID]) || []),
    [directory, sessionID],
  );
  return useRecords(
    `${structure}\0${diffs}`,
    ({ instances }) => {
      const instance = instances[directory];
      if (!instance || !sessionID) return NO_ENTRIES;
      return relatedSessionFiles(
        directory,
        instance.parts,
        instance.messages[sessionID] ?? [],
        instance.sessionDiff[sessionID] ?? [],
      );
    },
    [directory, sessionID],
  );
}

/** Until the host has answered, every file counts as there. */
function useExistingEntries(
  entries: readonly PreviewEntry[],
  active: PreviewSelection | undefined,
  directory: string,
): readonly PreviewEntry[] {
  const ownPath = active?.request.relativePath;
  const candidates = entries
    .map(({ relativePath }) => relativePath)
    .filter((path) => active?.scope !== "external" || path !== ownPath);
  const key = candidates.join("\0");
  const [answer, setAnswer] = useState<{ readonly key: string; readonly existing: ReadonlySet<string> }>();
  useEffect(() => {
    const existingWorkspaceFiles = getDesktopBridge()?.existingWorkspaceFiles;
    if (key === "" || !isWindowAt(directory) || !existingWorkspaceFiles) return undefined;
    let isWanted = true;
    const show = (existing: ReadonlySet<string>) => {
      if (isWanted) setAnswer({ key, existing });
    };
    cachedExistingWorkspaceFiles(directory, key.split("\0"), existingWorkspaceFiles).then(show, () => show(new Set()));
    return () => {
      isWanted = false;
    };
  }, [key, directory]);
  return useMemo(() => {
    if (answer?.key !== key) return entries;
    return entries.filter(({ relativePath }) => relativePath === ownPath || answer.existing.has(relativePath));
  }, [entries, answer, key, ownPath]);
}
