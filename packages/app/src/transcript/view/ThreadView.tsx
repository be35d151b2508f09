import { memo, type ReactNode, type Ref, Suspense, useImperativeHandle, useState, useSyncExternalStore } from "react";
import { useSessionHasCloudTask } from "../../cloud/model/heldTasks";
import { cloudSlots } from "../../cloud/slots";
import { CLOUD_TASKS_ENABLED } from "../../cloud/switch";
import type { ComposerProps } from "../../composer/Composer";
import { outbox } from "../../composer/submission/outbox";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { BackgroundWorkInput } from "../../prompts/background/useThreadBackgroundWork";
import { WorkflowDock } from "../../prompts/workflow-cards/WorkflowDock";
import { EMPTY_LIST, useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { useSessionQueuePaused } from "../../state/sendQueue";
import { diffsForUserTurn } from "../../thread/models/changes";
import { useStoreValue } from "../../ui/hooks";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { directorySessionKey } from "../../util/ids";
import { replacedMessageID } from "../edit/resendPrompt";
import { useHistoryLoading } from "../history/useHistoryLoading";
import { SessionOwnershipNotice } from "../ownership/SessionOwnershipNotice";
import { useSessionOwnership } from "../ownership/useSessionOwnership";
import { BackgroundStrip } from "./BackgroundStrip";
import { ComposerErrors } from "./ComposerErrors";
import { ComposerStack } from "./ComposerStack";
import { RevertBanner } from "./RevertBanner";
import { useStatusLine } from "./statusLine";
import { TaskNotice, useTaskNotice } from "./TaskNotice";
import { ThreadContexts } from "./ThreadContexts";
import { ThreadToast } from "./ThreadToast";
import "./ThreadView.css";
import { useKeyed } from "../../ui/useKeyed";
import { Transcript } from "./Transcript";
import { useAgentHue } from "./useAgentHue";
import { type ReportFindMessages, useCompactionFindMessages } from "./useCompactionFindMessages";
import { useDiagnosis } from "./useDiagnosis";
import { useHistoryGaps } from "./useHistoryGaps";
import { useMarkdownExport } from "./useMarkdownExport";
import { usePendingMessages } from "./usePendingMessages";
import { useReading } from "./useReading";
import { useRowKnowledge } from "./useRowKnowledge";
import { useRowSurroundings } from "./useRowSurroundings";
import { useThreadModel } from "./useThreadModel";
import { useWorkflowActivity } from "./useWorkflowActivity";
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

export interface ThreadViewProps extends Pick<ComposerProps, "onLocalCommand" | "onSetGoal"> {
  readonly sessionID: string;
  readonly mode?: WorkspaceMode;
  /** "compact-readonly" for a conversation inside a panel. */
  readonly variant?: "workbench" | "compact-readonly";
  /** The conversation of a workflow's step. */
  readonly workflowReadOnly?: boolean;
  /** Whose reading position this is, where several places show the same session. */
  readonly readingScope?: string | undefined;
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
  /** Called with the runs whose cards stand in the conversation: the window's list takes their state from here. */
  readonly onWorkflowHistory?: BackgroundWorkInput["onWorkflowHistory"];
  readonly children?: ReactNode;
  readonly ref?: Ref<ThreadViewHandle>;
}

/** One session as a conversation. Each place that shows it keeps its own reading position. */
export const ThreadView = memo(function ThreadView(props: ThreadViewProps) {
  const boot = useRuntimeBoot();
  const directory = props.workspaceDirectory ?? boot.directory;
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
  const { ref } = props;
  const isMain = variant === "workbench" && !workflowReadOnly;
  useLocale();
  bumpPerformanceAuditCount("threadRendersBySession", sessionID);
  const runtime = useRuntime();
  const model = useThreadModel({
    directory,
    sessionID,
    isMain,
    workflowReadOnly,
    fallbackUserPrompt: props.fallbackUserPrompt,
    onWorkflowHistory: props.onWorkflowHistory,
  });
  const { hydrated, running, activeTurnID, revertMessageID } = model;
  const ownership = useSessionOwnership(runtime, directory, sessionID, isMain);
  const readOnly = !isMain || ownership.readOnly;
  const pending = usePendingMessages(model, directory, sessionID, isMain);
  const history = useHistoryLoading({ directory, sessionID, isMain, hydrated, window: model.historyWindow });
  const gaps = useHistoryGaps(model);
  const taskNotice = useTaskNotice(directory, sessionID, isMain ? model.instance : undefined);
  const [rowNotice, showNotice] = useState("");
  const agentHue = useAgentHue(sessionID);
  const { scroll, policies, setDisclosurePolicy, revealMessage } = useReading({
    model,
    directory,
    sessionID,
    positionKey,
    pendingFingerprint: pending.fingerprint,
    loadOlder: history.loadOlder,
  });
  const { surroundings, marks, isForkDisabled, verifier } = useRowSurroundings({
    model,
    directory,
    sessionID,
    mode,
    readOnly,
    isPartial: gaps.isPartial,
    onForkAnswer: isMain ? props.onForkAnswer : undefined,
    forkInFlight: props.forkInFlight ?? false,
    onWorkspacePreview: props.onWorkspacePreview,
    onWorkspaceDownload: props.onWorkspaceDownload,
    showNotice,
    setDisclosurePolicy,
  });
  const { exportMarkdown, canExport, notice } = useMarkdownExport({
    model,
    directory,
    sessionID,
    mode,
    isMain,
    onAvailabilityChange: props.onExportAvailabilityChange,
  });
  useImperativeHandle(ref, () => ({ revealMessage, exportMarkdown, canExport }), [
    revealMessage,
    exportMarkdown,
    canExport,
  ]);
  useCompactionFindMessages(model, directory, sessionID, isMain ? props.onCompactionFindMessages : undefined);
  useDiagnosis(runtime, directory, sessionID, model.outcome);

  const hasCloudTask = useSessionHasCloudTask(directory, sessionID, CLOUD_TASKS_ENABLED);
  const outgoing = useSyncExternalStore(outbox.subscribe, () =>
    outbox.itemsFrom(directorySessionKey(directory, sessionID)),
  );
  // A prompt that has to wait is shown above the composer at once, not first in the conversation.
  const waits = (running && model.rows.length > 0) || model.queuedItems.length > 0;
  const isNew =
    isMain &&
    !hasCloudTask &&
    hydrated &&
    outgoing.length === 0 &&
    // A conversation that was taken back to its first message isn't new: the user may undo that.
    model.messagesThroughRevert.length === 0 &&
    !model.historyWindow.hasOlder &&
    model.queuedItems.length === 0 &&
    pending.trailing.length === 0 &&
    !gaps.hasDeferred;
  // Once the next prompt is queued, the revert can't be undone any more.
  const isQueuePaused = useSessionQueuePaused(directory, sessionID);
  const isReplaced =
    useStoreValue(replacedMessageID) === revertMessageID ||
    (!isQueuePaused && model.queuedItems.some(({ state }) => state !== "failed"));
  const turnDiffs = useKeyed([model.structureKey, activeTurnID, revertMessageID], () =>
    !isMain || activeTurnID === undefined || revertMessageID !== undefined
      ? undefined
      : diffsForUserTurn(sessionID, model.viewMessages, activeTurnID, { partsByMessageID: model.viewParts, directory }),
  );
  const statusLine = useStatusLine(model);
  const workflowActivity = useWorkflowActivity(model, directory, sessionID, isMain);
  const knowledge = useRowKnowledge(model, { directory, sessionID, isEditable: !readOnly });

  return (
    <ThreadContexts
      directory={directory}
      model={model}
      workflowReadOnly={workflowReadOnly}
      readOnly={readOnly}
      scroller={scroll.scroller}
      isForkDisabled={isForkDisabled}
      verifier={verifier}
    >
      <section
        className={agentHue === undefined ? "thread" : "thread hue"}
        data-testid="thread-view"
        data-thread-variant={variant}
        data-new={isNew || undefined}
        style={{ "--agent-hue": agentHue }}
      >
        {notice && (
          <p className="thread-export-notice thread-export-notice-floating" role="status">
            {translate(notice)}
          </p>
        )}
        {rowNotice !== "" && <ThreadToast key={rowNotice} text={rowNotice} onEnd={() => showNotice("")} />}
        <div className="thread-notices">
          {props.children}
          {isMain && cloudSlots && (
            <Suspense fallback={null}>
              <cloudSlots.LocalSource directory={directory} sessionID={sessionID} />
            </Suspense>
          )}
          {ownership.readOnly && ownership.controller && (
            <SessionOwnershipNotice
              controller={ownership.controller}
              runtime={runtime}
              directory={directory}
              sessionID={sessionID}
            />
          )}
          {taskNotice.notice && <TaskNotice notice={taskNotice.notice} mode={mode} onDismiss={taskNotice.dismiss} />}
        </div>
        {isNew ? (
          <WelcomeHero mode={mode} disabled={running} />
        ) : (
          <Transcript
            model={model}
            statusLine={statusLine}
            surroundings={surroundings}
            isMain={isMain}
            workflowReadOnly={workflowReadOnly}
            scroll={scroll}
            history={history}
            gaps={gaps}
            pending={pending}
            outgoing={waits ? EMPTY_LIST : outgoing}
            policies={policies}
            workflowActivity={workflowActivity}
            knowledge={knowledge}
            marks={marks}
          />
        )}
        {isMain && (
          <div className="composer-stack">
            {isNew && <ComposerErrors model={model} mode={mode} />}
            {revertMessageID !== undefined && !isReplaced && (
              <RevertBanner directory={directory} sessionID={sessionID} onNotice={showNotice} />
            )}
            <WorkflowDock entries={model.background.workflowCardLifecycle.dock} />
            <BackgroundStrip
              model={model}
              directory={directory}
              sessionID={sessionID}
              statusInFooter={statusLine.tellsBackground}
            />
            <ComposerStack
              sessionID={sessionID}
              directory={directory}
              mode={mode}
              readOnly={readOnly}
              isNew={isNew}
              queuedItems={pending.tray}
              outgoing={waits ? outgoing : EMPTY_LIST}
              busy={model.status !== "idle" || running}
              running={running}
              activeTurnID={activeTurnID}
              diffs={turnDiffs ?? EMPTY_LIST}
              planTodos={model.planTodos}
              compaction={model.compaction.current}
              recoveryNotice={model.errors.recoveryNotice}
              onLocalCommand={props.onLocalCommand}
              onSetGoal={props.onSetGoal}
            />
          </div>
        )}
      </section>
    </ThreadContexts>
  );
}
