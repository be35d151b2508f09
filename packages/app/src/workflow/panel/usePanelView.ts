import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import {
  applyOpenWorkflowRequest,
  changeRunView,
  NEW_RUN_VIEW,
  type OpenRunRequest,
  pickCurrentWorkflowRun,
  type RunView,
  readPanelView,
  rememberPanelView,
  type WorkflowPanelView,
} from "./viewState";

export interface PanelView {
  readonly view: WorkflowPanelView;
  readonly selected: WorkflowRun | undefined;
  readonly runView: RunView;
  readonly change: (change: (view: WorkflowPanelView) => WorkflowPanelView) => void;
  /** The part of the panel that scrolls. */
  readonly scrollRef: RefObject<HTMLDivElement | null>;
  readonly rememberScroll: (scrollTop: number) => void;
  readonly readDraft: (runID: string) => RunView["draft"];
  readonly rememberDraft: (runID: string, draft: RunView["draft"]) => void;
}

/** Which run the panel shows, and how: kept while the user is in another session. */
export function usePanelView(
  directory: string,
  sessionID: string,
  runs: readonly WorkflowRun[],
  request: OpenRunRequest | undefined,
): PanelView {
  const [view, setView] = useState(() => applyOpenWorkflowRequest(readPanelView(directory, sessionID), request, runs));
  const scrollRef = useRef<HTMLDivElement>(null);
  const change = useCallback<PanelView["change"]>(
    (next) => {
      const changed = next(readPanelView(directory, sessionID));
      rememberPanelView(directory, sessionID, changed);
      setView(changed);
    },
    [directory, sessionID],
  );
  useEffect(() => change((now) => applyOpenWorkflowRequest(now, request, runs)), [change, request, runs]);

  const selected = pickCurrentWorkflowRun(runs, view.pinnedRunID);
  const selectedID = selected?.id;
  const runView = view.runs[selectedID ?? ""] ?? NEW_RUN_VIEW;
  // Another run, or another view of it, puts other content into the panel: it is scrolled to its place again.
  useLayoutEffect(() => {
    const now = readPanelView(directory, sessionID);
    // Another run begins at its top.
    const scrollTop = now.runID === selectedID ? now.scrollTop : 0;
    rememberPanelView(directory, sessionID, { ...now, runID: selectedID, scrollTop });
    if (scrollRef.current) scrollRef.current.scrollTop = scrollTop;
  }, [directory, sessionID, selectedID, view.lastRequestID, view.technical, runView.isOpen]);
  const rememberScroll = useCallback(
    (scrollTop: number) =>
      rememberPanelView(directory, sessionID, { ...readPanelView(directory, sessionID), scrollTop }),
    [directory, sessionID],
  );
  const readDraft = (runID: string) => readPanelView(directory, sessionID).runs[runID]?.draft;
  const rememberDraft = (runID: string, draft: RunView["draft"]) =>
    rememberPanelView(directory, sessionID, changeRunView(readPanelView(directory, sessionID), runID, { draft }));
  return { view, selected, runView, change, scrollRef, rememberScroll, readDraft, rememberDraft };
}
