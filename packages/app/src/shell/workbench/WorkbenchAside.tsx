import { type FocusEvent, Suspense, useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { leadToComposer } from "../../navigation/leadToComposer";
import type { WorkspaceMode } from "../../state/activeSession";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { useStoreValue } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { Splitter } from "../../ui/Splitter";
import { hasWords, isByMouse, leaveFor, useCover } from "../../ui/writers";
import { ContextPanel } from "../lazyViews";
import type { ShellContext } from "../navigation/shellContext";
import type { FilePreviews } from "./filePreviews";
import { workbenchBounds } from "./panelLayout";
import { type Workbench, workbenchWidth } from "./workbench";
import "./workbench.css";

export interface WorkbenchAsideProps {
  readonly context: ShellContext;
  readonly workbench: Workbench;
  readonly previews: FilePreviews;
  readonly sessionID: string | undefined;
  readonly mode: WorkspaceMode;
  readonly workflowRunningCount: number;
  /** Room beside the columns on the left. */
  readonly available: number;
  readonly onResizing: (resizing: boolean) => void;
}

/** Focuses the chosen tab as soon as the panel is there, unless the user has focused something else meanwhile. */
function TabFocus({ from, onDone }: { readonly from: Element | null; readonly onDone: () => void }) {
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const panel = place.current?.parentElement;
    const frame = requestAnimationFrame(() => {
      const tab = panel?.querySelector<HTMLElement>('[role="tab"][tabindex="0"]');
      if (document.activeElement === from) tab?.focus({ preventScroll: true });
      onDone();
    });
    return () => cancelAnimationFrame(frame);
  }, [from, onDone]);
  return <span ref={place} hidden />;
}

/** The summary takes the column's place. A new conversation has none yet. */
const TOGGLES = "[data-testid='tb-toggle-output'],[data-testid='tb-toggle-right']";

/**
 * When the column closes while it has the focus, the focus goes back to where it was before. After a click it leaves a
 * begun prompt again: Enter would send it.
 */
function useReturnedFocus(isOpen: boolean, sessionID: string | undefined) {
  /** Nothing while the focus is elsewhere. */
  const cameFrom = useRef<EventTarget | null>(undefined);
  useLayoutEffect(() => {
    // A conversation that the user chooses takes the focus itself, also if its column is closed.
    return () => {
      cameFrom.current = undefined;
    };
  }, [sessionID]);
  useLayoutEffect(() => {
    const from = cameFrom.current;
    if (isOpen || from === undefined) return;
    cameFrom.current = undefined;
    if (from instanceof HTMLElement) from.focus();
    if (document.activeElement !== from) leadToComposer(true);
    if (isByMouse() && hasWords(document.activeElement)) leaveFor(document.querySelector(TOGGLES));
  }, [isOpen]);
  const isOutside = ({ currentTarget, relatedTarget }: FocusEvent) =>
    relatedTarget instanceof Node && !currentTarget.contains(relatedTarget);
  return {
    onFocus(event: FocusEvent) {
      if (isOutside(event) || cameFrom.current === undefined) cameFrom.current = event.relatedTarget;
    },
    onBlur(event: FocusEvent) {
      if (isOutside(event)) cameFrom.current = undefined;
    },
  };
}

/** The right-hand column. Once it was needed it stays, with no width while it is closed. */
export function WorkbenchAside(props: WorkbenchAsideProps) {
  const { context, workbench, previews, sessionID, mode, available, onResizing } = props;
  const state = useStoreValue(workbench.state);
  const { rightOpen: isOpen, previewExpanded, layoutMode } = state;
  const bounds = workbenchBounds(available, layoutMode);
  const width = workbenchWidth(state, available, bounds);
  const epoch = context.state.getSnapshot().ownerEpoch;
  const [callbacks] = useState(() => ({
    onOccupancyChange: (occupancy: typeof state.occupancy) => workbench.patch({ occupancy }),
    onSubagentActiveChange: (subagentActive: boolean) => workbench.patch({ subagentActive }),
    onPreviewExpandedChange: (expanded: boolean) => workbench.patch({ previewExpanded: expanded }),
    onSubagentRequestResolved: () => workbench.openRight(),
  }));
  const returnedFocus = useReturnedFocus(isOpen, sessionID);
  const [forgetOpener] = useState(() => () => workbench.patch({ openedFrom: undefined }));

  // An expanded preview covers the conversation. Escape brings the conversation back.
  useEffect(() => {
    if (!previewExpanded) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || isComposingKey(event)) return;
      workbench.patch({ previewExpanded: false });
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [previewExpanded, workbench]);

  const cover = useRef<HTMLElement>(null);
  useCover(previewExpanded, cover);

  if (!state.isMounted && !isOpen) return null;
  return (
    <aside
      ref={cover}
      tabIndex={previewExpanded ? -1 : undefined}
      className="sheet context-aside"
      data-testid="context-aside"
      data-layout-mode={layoutMode}
      data-expanded={previewExpanded || undefined}
      data-open={isOpen}
      inert={!isOpen}
      style={{ width: isOpen ? width : 0 }}
      {...returnedFocus}
    >
      {isOpen && !previewExpanded && (
        <Splitter
          label={translate("layout.resizeRight")}
          data-testid="right-panel-splitter"
          column="right"
          value={width}
          min={bounds.min}
          max={bounds.max}
          onChange={(next, isDone) => {
            onResizing(!isDone);
            workbench.setWidth(next, bounds);
          }}
        />
      )}
      <div className="context-content" style={{ width }}>
        <FeatureErrorBoundary
          name={translate("shell.workbench")}
          resetKey={`${context.directory}\0${sessionID}`}
          onDismiss={workbench.closeRight}
        >
          <Suspense fallback={null}>
            <ContextPanel
              active={isOpen}
              sessionID={sessionID}
              mode={mode}
              workflowRunningCount={props.workflowRunningCount}
              ownerEpoch={epoch}
              requests={state.requests}
              subagentRequest={state.subagentRequest}
              workspacePreview={state.preview}
              workspacePreviewAttempt={state.previewAttempt}
              previewExpanded={previewExpanded}
              onBeginPreviewRequest={previews.beginPreviewRequest}
              onUserInteraction={workbench.reportUserInteraction}
              onLayoutModeChange={workbench.setLayoutMode}
              onRequestClose={workbench.closeRight}
              onSubagentRequestHandled={workbench.subagentHandled}
              {...callbacks}
            />
            {isOpen && state.openedFrom !== undefined && <TabFocus from={state.openedFrom} onDone={forgetOpener} />}
          </Suspense>
        </FeatureErrorBoundary>
      </div>
    </aside>
  );
}
