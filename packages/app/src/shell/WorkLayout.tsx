import { Suspense, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useRuntimeSelector } from "../runtime/provider/hooks";
import { useSessionWorkflowActivity } from "../session/attempts/sessionWorkflowActivity";
import { NotificationCenter } from "../session/notices/NotificationCenter";
import type { FindMessage } from "../thread/find/findText";
import type { ThreadViewHandle, ThreadViewProps } from "../transcript/view/ThreadView";
import { useStoreValue } from "../ui/hooks";
import type { LayoutProps } from "./layoutProps";
import { ConversationFind } from "./lazyViews";
import { findShownSession, isSessionAwaited } from "./navigation/shellContext";
import { ConversationDialogs } from "./overlays/ConversationDialogs";
import { ShellAlerts } from "./overlays/ShellAlerts";
import { AccountRail } from "./rails/AccountRail";
import { ProjectRailActions } from "./rails/ProjectRailActions";
import { ShellNotices } from "./ShellNotices";
import { WorkSidebar } from "./WorkSidebar";
import { WorkTopBar } from "./WorkTopBar";
import { CompanionWatcher } from "./workbench/CompanionWatcher";
import { ConversationOutputs } from "./workbench/ConversationOutputs";
import { ConversationPane } from "./workbench/ConversationPane";
import { WorkbenchAside } from "./workbench/WorkbenchAside";

const NO_ROWS: readonly FindMessage[] = [];
/** Room for a readable conversation and its summary, side by side. */
const SUMMARY_BESIDE_PX = 792;

/** The work on one project: tabs, conversations, the one on show, and the workbench. */
export function WorkLayout(props: LayoutProps) {
  const { shell, layout, notifications, onNewSession, onWorkspaceMenu } = props;
  const { context, navigation, workbench, previews, overlays, commands, forkSession } = shell;
  const { directory, runtime } = context;
  const { centre, entries } = notifications;
  const { view, mode, creatingSession, selectedSessionID, ownerEpoch, cloudPage } = useStoreValue(context.state);
  const sessionID = useRuntimeSelector(
    // `selectedSessionID` changes without the store.
    () => findShownSession(context)?.id,
    [context, selectedSessionID],
  );
  const isAwaited = useRuntimeSelector(
    // `ownerEpoch` rises, without the store, when the user goes elsewhere.
    () => isSessionAwaited(context),
    [context, ownerEpoch],
  );
  const workflows = useSessionWorkflowActivity(directory, sessionID ?? null);
  const thread = useRef<ThreadViewHandle>(null);
  const [canExport, setCanExport] = useState(false);
  const isFinding = useStoreValue(overlays).find === sessionID && sessionID !== undefined;
  const [compactionRows, setCompactionRows] = useState<readonly FindMessage[]>(NO_ROWS);
  const takeFindRows = useCallback<NonNullable<ThreadViewProps["onCompactionFindMessages"]>>(
    (report) => setCompactionRows(report.messages),
    [],
  );
  // The overlays close when another conversation is shown.
  useEffect(
    () => () =>
      overlays.patch({
        find: undefined,
        peer: undefined,
        timeline: undefined,
        compact: undefined,
        forkError: undefined,
      }),
    [overlays, sessionID],
  );
  // The notification centre closes when this layout is left.
  useEffect(() => () => overlays.patch({ notifications: undefined }), [overlays]);
  useEffect(() => {
    // After a failure only what is loaded can be found. The conversation itself offers to load the rest again.
    if (isFinding && sessionID) runtime.actions.loadAllSessionMessages(directory, sessionID).catch(() => {});
  }, [runtime, directory, isFinding, sessionID]);
  const outputFits = layout.available >= SUMMARY_BESIDE_PX;
  useLayoutEffect(() => workbench.patch({ outputFits }), [workbench, outputFits]);
  const { quickForkInFlight, recentCatalogOpen } = useStoreValue(context.page.frame);
  const toggleRecent = useCallback(() => {
    const { leftOpen, recentCatalogOpen: isRecent } = context.page.frame.getSnapshot();
    context.page.patchFrame({ leftOpen: true, recentCatalogOpen: !(leftOpen && isRecent) });
  }, [context]);
  const forkAnswer = useCallback(
    async (messageID: string) => {
      if (sessionID) await forkSession(directory, sessionID, { messageID, unexplained: "quickFork.error" });
    },
    [forkSession, directory, sessionID],
  );

  return (
    <>
      <WorkTopBar
        shell={shell}
        sessionID={sessionID}
        canExport={canExport}
        workflows={workflows}
        thread={thread}
        onWorkspaceMenu={onWorkspaceMenu}
      />
      <AccountRail
        shell={shell}
        sessionID={sessionID}
        showModeSwitcher
        onOpenPalette={props.onOpenPalette}
        onOpenRecent={toggleRecent}
        recentActive={recentCatalogOpen}
        recentExpanded={recentCatalogOpen && layout.isLeftOpen}
        notificationCenter={
          <NotificationCenter
            variant="icon"
            notifications={centre.notifications}
            unreadCount={centre.unreadCount}
            enabled={centre.enabled}
            onSelect={(notification) => void entries.selectNotification(notification)}
            onMarkAllRead={centre.markAllRead}
            onMarkRead={centre.markRead}
            onOpenChange={(isOpen) => overlays.patch({ notifications: isOpen })}
          />
        }
      >
        <ProjectRailActions
          directory={directory}
          onCreateSession={onNewSession}
          creatingSession={creatingSession}
          showCreateSession={!layout.isLeftOpen}
        />
      </AccountRail>
      <WorkSidebar
        shell={shell}
        layout={layout}
        notifications={notifications}
        sessionID={sessionID}
        onNewSession={onNewSession}
      />
      <main className="sheet">
        <ShellNotices shell={shell} notifications={notifications} shownSessionID={sessionID} hasWorkspace />
        <ShellAlerts shell={shell} />
        {isFinding && (
          <Suspense fallback={null}>
            <ConversationFind
              key={sessionID}
              directory={directory}
              sessionID={sessionID}
              compactionRows={compactionRows}
              reveal={async (messageID) => (await thread.current?.revealMessage(messageID)) ?? false}
              onClose={() => overlays.patch({ find: undefined })}
            />
          </Suspense>
        )}
        <ConversationPane
          directory={directory}
          sessionID={sessionID}
          isAwaited={isAwaited}
          mode={mode}
          creatingSession={creatingSession}
          startNumber={ownerEpoch}
          startConversation={navigation.startConversation}
          // Not `selectSession`: the conversation that failed would come back at once.
          onDismiss={() => void navigation.openNewSession()}
          threadRef={thread}
          cloudPage={cloudPage && { ...cloudPage, onBack: () => navigation.setView("work") }}
          brief={
            view === "brief"
              ? { onNewSession, onSelectSession: (id) => void navigation.navigateToSession(directory, id) }
              : undefined
          }
          onWorkflowHistory={workflows.receiveWorkflowHistory}
          onLocalCommand={commands.runLocalCommand}
          onSetGoal={commands.setGoal}
          onForkAnswer={forkAnswer}
          forkInFlight={quickForkInFlight}
          onWorkspacePreview={previews.preview}
          onWorkspaceDownload={previews.download}
          onExportAvailabilityChange={setCanExport}
          onCompactionFindMessages={isFinding ? takeFindRows : undefined}
        />
        <ConversationOutputs
          workbench={workbench}
          directory={directory}
          sessionID={cloudPage ? undefined : sessionID}
          mode={mode}
        />
      </main>
      {sessionID && <ConversationDialogs shell={shell} sessionID={sessionID} thread={thread} />}
      {sessionID && <CompanionWatcher key={sessionID} context={context} workbench={workbench} sessionID={sessionID} />}
      <WorkbenchAside
        workflowRunningCount={workflows.workflowEntry.count}
        context={context}
        workbench={workbench}
        previews={previews}
        sessionID={sessionID}
        mode={mode}
        available={layout.available}
        onResizing={layout.setRightResizing}
      />
    </>
  );
}
