import { memo, type ReactNode, type Ref, useCallback, useEffect, useImperativeHandle, useMemo, useState } from "react";
import type { DisclosurePolicy } from "../../activity/model/items";
import {
  DisclosureBeforeToggleContext,
  WaitingToolReferencesContext,
  WorkflowChildViewContext,
} from "../../activity/rows/contexts";
import type { ComposerProps } from "../../composer/Composer";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { WorkspaceReferenceVerifierContext } from "../../markdown/references/contexts";
import { useWorkspaceReferenceVerifier } from "../../markdown/references/useWorkspaceReferenceVerifier";
import { MessageRowOwnersContext } from "../../prompts/question-dock/HistoricalQuestions";
import { EMPTY_LIST, useRuntime } from "../../runtime/provider/hooks";
import { currentWorkspaceDirectory } from "../../runtime/workspace/currentWorkspace";
import { forkableMessageIds } from "../../session/actions/fork";
import { useOutcomeReadReceipt } from "../../session/lifecycle/readReceipt";
import type { WorkspaceMode } from "../../state/activeSession";
import { onFocusBackgroundTask, peekFocusedBackgroundTask } from "../../state/paneRequests";
import { BackgroundTurnContext } from "../../thread/errors/backgroundTurns";
import { diffsForUserTurn } from "../../thread/models/changes";
import { findTaskMessageID } from "../../thread/models/tasks/launches";
import { useLatest } from "../../ui/layers";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { useHistoryLoading } from "../history/useHistoryLoading";
import { SessionOwnershipNotice } from "../ownership/SessionOwnershipNotice";
import { useSessionOwnership } from "../ownership/useSessionOwnership";
import { rowContentFingerprint } from "../rows/base/fingerprints";
import { type PolicyChoice, readingPositions } from "../rows/base/geometry";
import { AnswerForkDisabledContext, type RowSurroundings } from "../rows/base/surroundings";
import { resolveRestoreAnchor } from "../scroll/anchors";
import type { TranscriptScroller } from "../scroll/following";
import { useTranscriptScroll } from "../scroll/useTranscriptScroll";
import { ComposerStack } from "./ComposerStack";
import { RevertBanner } from "./RevertBanner";
import { activityDisclosureKey } from "./RowList";
import { TaskNotice, useTaskNotice } from "./TaskNotice";
import { ThreadToast } from "./ThreadToast";
import { useAgentHue } from "./useAgentHue";
import { useDiagnosis } from "./useDiagnosis";
import "./ThreadView.module.css";
import { Transcript } from "./Transcript";
import { type ReportFindMessages, useCompactionFindMessages } from "./useCompactionFindMessages";
import { useCopyAndFork } from "./useCopyAndFork";
import { useHistoryGaps } from "./useHistoryGaps";
import { useKeyed } from "./useKeyed";
import { useMarkdownExport } from "./useMarkdownExport";
import { usePendingMessages } from "./usePendingMessages";
import { useThreadModel } from "./useThreadModel";
import { useWorkspaceTargets } from "./useWorkspaceTargets";
import { WelcomeHero } from "./WelcomeHero";

/** The read tool's call that opened a file outside the workspace. */
export interface ReadReceipt {
  readonly sessionID?: string | undefined;
  readonly messageID: string;
  readonly callID: string;
  readonly partID: string;
}

export interface ThreadViewHandle {
  /** False when the message has no row or didn't become visible. */
  revealMessage(messageID: string): Promise<boolean>;
  exportMarkdown(includeReasoning?: boolean): Promise<void>;
  canExport(): boolean;
}

export interface ThreadViewProps
  extends Pick<ComposerProps, "onLocalCommand" | "onSetGoal" | "submissionPending" | "onSubmissionPendingChange"> {
  readonly sessionID: string;
  /** What the host sees of the session, as a text: a change makes the view look again. */
  readonly frameSnapshot?: string | undefined;
  readonly structureRevision?: number | string | undefined;
  readonly sessionDiffFingerprint?: string | undefined;
  readonly artifactRevision?: number | string | undefined;
  readonly mode?: WorkspaceMode;
  /** "compact-readonly" for a conversation inside a panel. */
  readonly variant?: "workbench" | "compact-readonly";
  /** The conversation of a workflow's step. */
  readonly workflowReadOnly?: boolean;
  /** Whose reading position this is, where several places show the same session. */
  readonly readingScope?: string | undefined;
  /** Changes when the panes around it are laid out anew. */
  readonly readingLayoutKey?: string | undefined;
  readonly fallbackUserPrompt?: string | undefined;
  readonly workspaceDirectory?: string | undefined;
  readonly onWorkspacePreview?:
    | ((
        rawTarget: string,
        trustedArtifactPaths?: readonly string[],
        contextPaths?: readonly string[],
        readReceipt?: ReadReceipt,
      ) => void)
    | undefined;
  readonly onWorkspaceDownload?: ((rawTarget: string, trustedArtifactPaths?: readonly string[]) => void) | undefined;
  readonly onExportAvailabilityChange?: ((available: boolean) => void) | undefined;
  readonly onCompactionFindMessages?: ReportFindMessages | undefined;
  readonly onForkAnswer?: ((messageID: string) => Promise<void>) | undefined;
  readonly forkInFlight?: boolean;
  readonly onWorkflowHistory?:
    | ((directory: string, sessionID: string, entries: readonly unknown[]) => void)
    | undefined;
  readonly children?: ReactNode;
  readonly ref?: Ref<ThreadViewHandle>;
}

/** One session as a conversation. Each place that shows it keeps its own reading position. */
export const ThreadView = memo(function ThreadView(props: ThreadViewProps) {
  const directory = props.workspaceDirectory ?? currentWorkspaceDirectory;
  const scope = props.readingScope ?? props.variant ?? "workbench";
  const positionKey = JSON.stringify([directory, props.sessionID, scope]);
  return <ThreadViewContent key={positionKey} {...props} directory={directory} positionKey={positionKey} />;
});

interface ThreadViewContentProps extends ThreadViewProps {
  readonly directory: string;
  readonly positionKey: string;
}

function ThreadViewContent(props: ThreadViewContentProps) {
  const { directory, positionKey, sessionID, mode = "code", variant = "workbench", workflowReadOnly = false } = props;
  const { readingScope = variant, readingLayoutKey, forkInFlight = false, ref } = props;
  const workbench = variant === "workbench" && !workflowReadOnly;
  useLocale();
  bumpPerformanceAuditCount("threadRendersBySession", sessionID);
  const runtime = useRuntime();
  const model = useThreadModel({
    directory,
    sessionID,
    workbench,
    workflowReadOnly,
    fallbackUserPrompt: props.fallbackUserPrompt,
    frameSnapshot: props.frameSnapshot,
  });
  const { instance, hydrated, timeline, metadata, running, background } = model;
  const ownership = useSessionOwnership(runtime, directory, sessionID, workbench);
  const readOnly = !workbench || ownership.readOnly;
  const pending = usePendingMessages(model, directory, sessionID, workbench);
  const history = useHistoryLoading({ directory, sessionID, workbench, hydrated, window: model.historyWindow });
  const gaps = useHistoryGaps(model);
  const taskNotice = useTaskNotice(directory, sessionID, workbench ? instance : undefined);
  useCompactionFindMessages(model, directory, sessionID, workbench ? props.onCompactionFindMessages : undefined);

  // Scrolling

  const [restore] = useState(() => {
    const position = readingPositions.get(positionKey);
    return position?.kind === "anchor" && position.userInitiated ? position : undefined;
  });
  const [policies, setPolicies] = useState<ReadonlyMap<string, DisclosurePolicy>>(
    () => new Map(restore?.turnPolicy ? [[restore.turnPolicy.key, restore.turnPolicy.policy]] : []),
  );
  const setDisclosurePolicy = useCallback((key: string, policy: DisclosurePolicy) => {
    setPolicies((current) => (current.get(key) === policy ? current : new Map(current).set(key, policy)));
  }, []);
  const leave = (scroller: TranscriptScroller) => {
    const left = scroller.readingPosition();
    if (!left) return;
    const row = timeline.rows[metadata.rowIndexByID.get(left.rowID ?? "") ?? -1];
    const choice = (key: string | undefined): PolicyChoice | undefined => {
      const policy = key === undefined ? undefined : policies.get(key);
      return key !== undefined && policy ? { key, policy } : undefined;
    };
    const isAnswer = row?.kind === "message" && row.message.role === "assistant";
    const turnKey = row?.kind === "activity-turn" ? activityDisclosureKey(sessionID, row) : undefined;
    readingPositions.set(
      positionKey,
      left.position.kind === "bottom"
        ? left.position
        : {
            ...left.position,
            turnPolicy: choice(isAnswer ? `${sessionID}:${row.message.parentID}` : turnKey),
          },
    );
  };
  const scroll = useTranscriptScroll({
    sessionID,
    sequenceKey: metadata.sequenceFingerprint,
    boundaryKey: [metadata.sequenceFingerprint, model.revertMessageID, pending.fingerprint].join(":"),
    layoutKey: readingLayoutKey,
    rows: useMemo(
      () => ({
        rowIDs: metadata.rowIDs,
        rowIndexByID: metadata.rowIndexByID,
        rowIDByMessageID: timeline.presentationRowIDByMessageID,
      }),
      [metadata, timeline],
    ),
    hydrated,
    running,
    lastRowContent: () => {
      const row = timeline.rows.at(-1);
      const { liveTodos, viewParts } = model;
      const liveTodoByMessageID = new Map(liveTodos ? [[liveTodos.messageID, liveTodos]] : []);
      return row ? rowContentFingerprint({ row, partsByMessageID: viewParts, liveTodoByMessageID }) : "";
    },
    canLoadOlder:
      model.historyWindow.hasOlder && !model.historyWindow.loading && model.historyWindow.error === undefined,
    restoreTarget: () => {
      const idsOf = (messages: readonly { readonly id: string }[]) => new Set(messages.map(({ id }) => id));
      return restore
        ? resolveRestoreAnchor(
            restore,
            { ...metadata, rowIDByMessageID: timeline.presentationRowIDByMessageID },
            {
              visible: idsOf(model.visibleMessages),
              view: idsOf(model.viewMessages),
              timeline: idsOf(model.timelineMessages),
            },
          )
        : { state: "missing", reason: "source-absent" };
    },
    restore,
    anchorsByBlock: readingScope.startsWith("workflow:"),
    loadOlder: history.loadOlder,
    onLeave: leave,
  });
  const { scroller } = scroll;

  const latest = useLatest({ model, setDisclosurePolicy });
  const revealMessage = useCallback(
    (messageID: string): Promise<boolean> => {
      const { timeline: now, metadata: rows } = latest.current.model;
      const rowID = now.presentationRowIDByMessageID.get(messageID) ?? "";
      const row = now.rows[rows.rowIndexByID.get(rowID) ?? -1];
      // Its words may be folded away.
      if (row?.kind === "activity-turn") setDisclosurePolicy(activityDisclosureKey(sessionID, row), "user-open");
      else if (row?.message.parentID !== undefined) {
        setDisclosurePolicy(`${sessionID}:${row.message.parentID}`, "user-open");
      }
      return scroller.revealMessage(messageID);
    },
    [latest, scroller, sessionID, setDisclosurePolicy],
  );
  useEffect(() => {
    const reveal = (taskID: string | undefined) => {
      const { conversationMessages, viewParts } = latest.current.model;
      const messageID = taskID && findTaskMessageID(taskID, conversationMessages, viewParts);
      if (messageID) void revealMessage(messageID);
    };
    reveal(peekFocusedBackgroundTask());
    return onFocusBackgroundTask(reveal);
  }, [latest, revealMessage]);

  // What rows can do

  const copying = useCopyAndFork({
    model,
    isPartial: gaps.isPartial,
    onForkAnswer: workbench ? props.onForkAnswer : undefined,
    forkInFlight,
  });
  const targets = useWorkspaceTargets({ ...props, model });
  const { exportMarkdown, canExport, notice } = useMarkdownExport({
    model,
    sessionID,
    mode,
    workbench,
    onAvailabilityChange: props.onExportAvailabilityChange,
  });
  useImperativeHandle(ref, () => ({ revealMessage, exportMarkdown, canExport }), [
    revealMessage,
    exportMarkdown,
    canExport,
  ]);
  const agentHue = useAgentHue(sessionID);
  const [rowNotice, showNotice] = useState("");
  const canFork = workbench && props.onForkAnswer !== undefined;
  const { copyUserMessage, copyAnswer, forkAnswer } = copying;
  const { previewWorkspaceTarget, downloadWorkspaceTarget, openWorkspaceContextMenu } = targets;
  const { waitingToolReferences, workspaceArtifacts } = model;
  const surroundings = useMemo(
    (): RowSurroundings => ({
      directory,
      sessionID,
      mode,
      readOnly,
      waitingToolReferences,
      workspaceArtifacts,
      actions: {
        previewWorkspaceTarget,
        downloadWorkspaceTarget,
        openWorkspaceContextMenu,
        copyUserMessage,
        copyAnswer,
        forkAnswer: canFork ? forkAnswer : undefined,
        showNotice,
        setDisclosurePolicy,
      },
    }),
    [
      directory,
      sessionID,
      mode,
      readOnly,
      waitingToolReferences,
      workspaceArtifacts,
      previewWorkspaceTarget,
      downloadWorkspaceTarget,
      openWorkspaceContextMenu,
      copyUserMessage,
      copyAnswer,
      forkAnswer,
      canFork,
      setDisclosurePolicy,
    ],
  );
  const isForkBlocked = forkInFlight || copying.isForking;
  // Of a turn that runs nothing can be copied.
  const forkable = useKeyed([directory, sessionID, running, model.structureKey], () =>
    running ? forkableMessageIds(runtime, directory, sessionID) : undefined,
  );
  const isForkDisabled = useCallback(
    (messageID: string) => isForkBlocked || forkable?.has(messageID) === false,
    [isForkBlocked, forkable],
  );
  const verifier = useWorkspaceReferenceVerifier(
    directory,
    workspaceArtifacts,
    `${props.artifactRevision ?? ""}\0${model.structureKey}`,
    { owner: `${sessionID}\0${model.retractedMessageID ?? ""}`, context: targets.mentionContext },
  );
  useOutcomeReadReceipt(scroll.containerRef, directory, sessionID, workbench && hydrated && !running);
  useDiagnosis(runtime, directory, sessionID, model.outcome);

  const isNew =
    workbench &&
    hydrated &&
    model.visibleMessages.length === 0 &&
    model.queuedItems.length === 0 &&
    pending.trailing.length === 0 &&
    !gaps.hasDeferred;
  const { activeTurnID, revertMessageID } = model;
  const turnDiffs = useKeyed([model.structureKey, activeTurnID, revertMessageID], () =>
    !workbench || activeTurnID === undefined || revertMessageID !== undefined
      ? undefined
      : diffsForUserTurn(sessionID, model.viewMessages, activeTurnID, { partsByMessageID: model.viewParts, directory }),
  );
  const stack = workbench && (
    <ComposerStack
      sessionID={sessionID}
      directory={directory}
      mode={mode}
      readOnly={readOnly}
      isNew={isNew}
      queuedItems={pending.tray}
      busy={model.status !== "idle" || running}
      running={running}
      activeTurnID={activeTurnID}
      diffs={turnDiffs ?? EMPTY_LIST}
      planTodos={model.planTodos}
      compaction={model.compaction.current}
      recoveryNotice={model.errors.recoveryNotice}
      onLocalCommand={props.onLocalCommand}
      onSetGoal={props.onSetGoal}
      submissionPending={props.submissionPending ?? false}
      onSubmissionPendingChange={props.onSubmissionPendingChange}
    />
  );

  return (
    <BackgroundTurnContext value={background.errorBackground}>
      <WorkflowChildViewContext value={workflowReadOnly}>
        <MessageRowOwnersContext value={timeline.presentationRowIDByMessageID}>
          <DisclosureBeforeToggleContext value={scroller.beforeDisclosureToggle}>
            <WaitingToolReferencesContext value={waitingToolReferences}>
              <AnswerForkDisabledContext value={isForkDisabled}>
                <WorkspaceReferenceVerifierContext value={verifier}>
                  <section
                    className={agentHue === undefined ? "thread" : "thread hue"}
                    data-testid="thread-view"
                    data-thread-variant={variant}
                    style={{ "--agent-hue": agentHue }}
                  >
                    {notice && (
                      <p className="thread-export-notice thread-export-notice-floating" role="status">
                        {translate(notice)}
                      </p>
                    )}
                    {rowNotice !== "" && <ThreadToast key={rowNotice} text={rowNotice} onEnd={() => showNotice("")} />}
                    {props.children}
                    {ownership.readOnly && ownership.controller && (
                      <SessionOwnershipNotice
                        controller={ownership.controller}
                        runtime={runtime}
                        directory={directory}
                        sessionID={sessionID}
                      />
                    )}
                    {taskNotice.notice && (
                      <TaskNotice notice={taskNotice.notice} mode={mode} onDismiss={taskNotice.dismiss} />
                    )}
                    {isNew ? (
                      <div className="thread-hero">
                        <WelcomeHero mode={mode} disabled={running || props.submissionPending === true} />
                        {stack}
                      </div>
                    ) : (
                      <>
                        <Transcript
                          model={model}
                          surroundings={surroundings}
                          workbench={workbench}
                          workflowReadOnly={workflowReadOnly}
                          scroll={scroll}
                          history={history}
                          gaps={gaps}
                          pending={pending}
                          policies={policies}
                          marks={copying.marks}
                        />
                        {workbench && model.revertMessageID !== undefined && (
                          <RevertBanner directory={directory} sessionID={sessionID} onNotice={showNotice} />
                        )}
                        {stack}
                      </>
                    )}
                  </section>
                </WorkspaceReferenceVerifierContext>
              </AnswerForkDisabledContext>
            </WaitingToolReferencesContext>
          </DisclosureBeforeToggleContext>
        </MessageRowOwnersContext>
      </WorkflowChildViewContext>
    </BackgroundTurnContext>
  );
}
