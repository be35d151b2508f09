import { type RefObject, useCallback, useMemo, useState } from "react";
import type { SessionWorkflowActivity } from "../session/attempts/sessionWorkflowActivity";
import { useWorkspaceSummaries } from "../session/lifecycle/hooks";
import { listedTitle } from "../session/titles/autoTitle";
import type { ThreadViewHandle } from "../transcript/view/ThreadView";
import { useStoreValue } from "../ui/hooks";
import type { LayoutProps } from "./layoutProps";
import { findListedSession } from "./navigation/shellContext";
import { useSessionState } from "./topbar/useSessionState";
import { WorkspaceTopBar } from "./topbar/WorkspaceTopBar";
import { isOutputOpen } from "./workbench/workbench";

export interface WorkTopBarProps extends Pick<LayoutProps, "shell" | "onWorkspaceMenu"> {
  readonly sessionID: string | undefined;
  readonly canExport: boolean;
  readonly workflows: SessionWorkflowActivity;
  readonly thread: RefObject<ThreadViewHandle | null>;
}

/**
 * The top bar of the project on show. It reads the states of all open projects itself, so that nothing else renders
 * when they change.
 */
export function WorkTopBar({ shell, sessionID, canExport, workflows, thread, onWorkspaceMenu }: WorkTopBarProps) {
  const { context, navigation, tabs, sessions, workbench, overlays, forkSession } = shell;
  const { directory } = context;
  const { mode, openProjects } = useStoreValue(context.state);
  const panels = useStoreValue(workbench.state);
  const [includeReasoning, setIncludeReasoning] = useState(false);
  const summaries = useWorkspaceSummaries(openProjects);
  const tabStates = useMemo(
    () => Object.fromEntries(summaries.directories.map((project) => [project.directory, project.tabState])),
    [summaries],
  );
  const rename = useCallback(
    (returnFocus: HTMLElement | null) => {
      const session = findListedSession(context, sessionID ?? null);
      if (session) overlays.patch({ rename: { directory, session, returnFocus } });
    },
    [context, overlays, directory, sessionID],
  );
  return (
    <WorkspaceTopBar
      directory={directory}
      openProjects={openProjects}
      tabStates={tabStates}
      onSelectProject={tabs.selectProject}
      onCloseProject={tabs.closeProject}
      onReorderProjects={tabs.reorderProjects}
      onWorkspaceContextMenu={onWorkspaceMenu}
      mode={mode}
      sessionID={sessionID}
      canExport={canExport}
      includeReasoning={includeReasoning}
      onIncludeReasoningChange={setIncludeReasoning}
      onExportMarkdown={() => void thread.current?.exportMarkdown(includeReasoning)}
      onNewWindow={context.bridge && (() => navigation.openSessionWindow(directory, sessionID))}
      onContact={(returnFocus) => sessionID && overlays.patch({ peer: { sessionID, returnFocus } })}
      onRename={rename}
      onTimeline={() => overlays.patch({ timeline: sessionID })}
      // `forkSession` has already shown what went wrong.
      onFork={() => void forkSession(directory, sessionID ?? "").catch(() => {})}
      onDelete={async () => {
        if (!sessionID) return;
        const session = findListedSession(context, sessionID);
        const title = session ? listedTitle(session) : sessionID;
        overlays.patch({ deleteError: undefined });
        await sessions.deleteSession(directory, sessionID).catch(() => overlays.patch({ deleteError: title }));
      }}
      rightOpen={panels.rightOpen}
      outputOpen={isOutputOpen(panels)}
      onToggleOutput={workbench.toggleOutput}
      activePane={panels.occupancy?.tab ?? null}
      lifecycle={useSessionState(directory, sessionID, workflows.activeTaskLifecycle)}
      workflowRunningCount={workflows.workflowEntry.count}
      onPane={workbench.openPane}
      onToggleRight={workbench.toggleRight}
    />
  );
}
