import type { WorkflowCommand, WorkflowRun } from "@ostrel/protocol/workflow";
import { Crosshair, RefreshCw, TriangleAlert, WifiOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { Empty } from "../../ui/Progress";
import { workflowConnectionMessage } from "../model/connection";
import { routeWorkflowCommandError } from "../model/failures";
import { getAllowedWorkflowActions } from "../model/rules";
import { workspaceActivityStatusText } from "../pieces/continuation";
import { WorkflowCancelDialog } from "../pieces/WorkflowCancelDialog";
import { WorkflowRunPicker } from "../pieces/WorkflowRunPicker";
import { WorkflowEditDialog } from "../run-views/WorkflowEditDialog";
import { WorkflowRunRecord } from "../run-views/WorkflowRunRecord";
import { type SessionWorkflows, useSessionWorkflows } from "../session-workflows/useSessionWorkflows";
import { useWorkflowCommands } from "../session-workflows/useWorkflowCommands";
import { type PanelView, usePanelView } from "./usePanelView";
import { useSteadyConnection } from "./useSteadyConnection";
import { changeRunView, type OpenRunRequest, pickCurrentWorkflowRun, type WorkflowPanelView } from "./viewState";
import "./WorkflowPanel.css";

export interface WorkflowPanelProps {
  readonly active: boolean;
  readonly sessionID: string | undefined;
  readonly request?: OpenRunRequest | undefined;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
}

/** The workflow runs of the session in the window. */
export function WorkflowPanel({ active, sessionID, ...rest }: WorkflowPanelProps) {
  const { directory } = useRuntimeBoot();
  if (!active || !sessionID) return null;
  // Another session begins anew, with what was remembered of it.
  const key = JSON.stringify([directory, sessionID]);
  return <WorkflowPanelBody key={key} {...rest} directory={directory} sessionID={sessionID} />;
}

interface WorkflowPanelBodyProps extends Omit<WorkflowPanelProps, "active"> {
  readonly directory: string;
  readonly sessionID: string;
}

interface OpenDialog {
  readonly kind: "cancel" | "edit";
  /** As it was when the dialog opened. */
  readonly run: WorkflowRun;
}

const RESYNCABLE: ReadonlySet<string> = new Set(["disconnected", "reconnecting", "sync-failed"]);
const isPlanEdit = (type: string | undefined) => type === "requirements.append" || type === "plan.revise";

function WorkflowPanelBody({ directory, sessionID, request, onOpenChild }: WorkflowPanelBodyProps) {
  useLocale();
  const workflows = useSessionWorkflows(directory, sessionID);
  const { runs, activityStatus, commandStates } = workflows;
  const connection = useSteadyConnection(workflows.connection);
  const panelView = usePanelView(directory, sessionID, runs, request);
  const { view, selected, runView, change, scrollRef, rememberScroll, rememberDraft } = panelView;
  const commands = useWorkflowCommands(workflows);
  const [dialog, setDialog] = useState<OpenDialog>();
  useRefreshOnceWhenLost(workflows);

  const isPending = (runID: string) =>
    commands.pendingRunID !== undefined || commandStates.get(runID)?.status === "pending";
  const isEditError =
    dialog?.kind === "edit" && dialog.run.id === commands.error?.runID && isPlanEdit(commands.error.type);
  const errors = isEditError
    ? { dialog: commands.error?.message }
    : routeWorkflowCommandError(commands.error, dialog?.kind === "cancel" ? dialog.run.id : undefined);
  // The command may have been sent to a run that the panel no longer shows.
  const failedRun = runs.find(({ id }) => id === commands.error?.runID && id !== selected?.id);
  // During a short gap the panel still shows the old connection: the error of the new one isn't shown either.
  const error = connection === workflows.connection ? workflows.error : undefined;
  const message = workflowConnectionMessage(connection, error) ?? undefined;
  const continuationDisabledReason = workspaceActivityStatusText(activityStatus);
  const isActivityLost = activityStatus === "unsupported" || activityStatus === "error";
  // An empty panel says itself that the engine has no workflows.
  const isSaidBelow = !selected && (connection === "unsupported" || connection === "incompatible");
  const navigation = <Navigation workflows={workflows} selected={selected} change={change} />;
  const retryUnknown = async (run: WorkflowRun) => {
    const isEdit = isPlanEdit(commandStates.get(run.id)?.target?.command.type);
    if ((await commands.run(run)) === "done" && isEdit) rememberDraft(run.id, undefined);
  };

  return (
    <section className="workflow-panel" aria-label={translate("workflow.title")} data-testid="workflow-panel">
      {!selected && (
        <header className="workflow-panel-header">
          <h2>{translate("wb.workflow.title")}</h2>
          {navigation}
        </header>
      )}
      {message && !isSaidBelow && (
        <ConnectionNotice message={message} canResync={RESYNCABLE.has(connection)} workflows={workflows} />
      )}
      {isActivityLost && !isSaidBelow && (
        <div className="workflow-panel-notice">
          <p>{continuationDisabledReason}</p>
        </div>
      )}
      {errors.panel && (
        <div className="workflow-panel-notice" role="alert" data-testid="workflow-command-error">
          <TriangleAlert className="i i-s" aria-hidden="true" />
          <p>{failedRun ? joinLabel(failedRun.title, errors.panel) : errors.panel}</p>
        </div>
      )}
      {selected ? (
        <WorkflowRunRecord
          key={selected.id}
          run={selected}
          connection={connection}
          pending={isPending(selected.id)}
          commandState={commandStates.get(selected.id)}
          continuationDisabledReason={continuationDisabledReason}
          technical={view.technical}
          headerActions={navigation}
          scrollRef={scrollRef}
          readArtifact={workflows.readArtifact}
          {...runView}
          onScroll={rememberScroll}
          onTechnicalChange={(technical) => change((now) => ({ ...now, technical, scrollTop: 0 }))}
          onOpenChange={(isOpen) => change((now) => changeRunView(now, selected.id, { isOpen }))}
          onToggle={(id, open) =>
            change((now) => changeRunView(now, selected.id, { expanded: { ...runView.expanded, [id]: open } }))
          }
          onRelationsToggle={(id, open) =>
            change((now) =>
              changeRunView(now, selected.id, { relationsExpanded: { ...runView.relationsExpanded, [id]: open } }),
            )
          }
          onOpenChild={onOpenChild}
          onCommand={(command) => void commands.run(selected, command)}
          onRetryUnknown={() => void retryUnknown(selected)}
          onCancel={() => setDialog({ kind: "cancel", run: selected })}
          onEdit={() => setDialog({ kind: "edit", run: selected })}
        />
      ) : (
        <Empty title={emptyText(workflows)} />
      )}
      {dialog && (
        <CommandDialog
          dialog={dialog}
          panelView={panelView}
          current={runs.find(({ id }) => id === dialog.run.id)}
          workflows={workflows}
          busy={isPending(dialog.run.id)}
          error={errors.dialog ?? message}
          onClose={() => setDialog(undefined)}
          run={commands.run}
        />
      )}
    </section>
  );
}

function emptyText({ loading, connection, supported, error }: SessionWorkflows): string {
  if (loading) return translate("workflow.loading");
  if (connection === "incompatible") return translate("workflow.incompatible");
  if (supported === false) return translate("workflow.unsupported");
  return error ?? translate("workflow.empty");
}

function useRefreshOnceWhenLost({ connection, refresh }: SessionWorkflows): void {
  const isFirst = useRef(true);
  useEffect(() => {
    const isLost = connection === "disconnected" || connection === "reconnecting";
    // If it fails, the state of the connection says so.
    if (isFirst.current && isLost) refresh().catch(() => {});
    isFirst.current = false;
  }, [connection, refresh]);
}

interface NavigationProps {
  readonly workflows: SessionWorkflows;
  readonly selected: WorkflowRun | undefined;
  readonly change: (change: (view: WorkflowPanelView) => WorkflowPanelView) => void;
}

/** Chooses another run, and reads the list again. */
function Navigation({ workflows, selected, change }: NavigationProps) {
  const { runs, loading, refresh } = workflows;
  const returnText = translate("wb.workflow.returnCurrent");
  const refreshText = translate("workflow.refresh");
  return (
    <div className="workflow-navigation">
      {selected && selected !== pickCurrentWorkflowRun(runs) && (
        <Button
          tone="quiet"
          icon
          size="s"
          aria-label={returnText}
          tip={returnText}
          data-testid="workflow-return-current"
          onClick={() => change((now) => ({ ...now, pinnedRunID: undefined }))}
        >
          <Crosshair className="i i-s" />
        </Button>
      )}
      <WorkflowRunPicker
        runs={runs}
        selectedID={selected?.id}
        onSelect={(runID) =>
          change((now) => ({ ...changeRunView(now, runID, { isOpen: true }), pinnedRunID: runID, scrollTop: 0 }))
        }
      />
      <Button
        tone="quiet"
        icon
        size="s"
        aria-label={refreshText}
        tip={refreshText}
        disabled={loading}
        // If it fails, the state of the connection says so.
        onClick={() => refresh().catch(() => {})}
      >
        <RefreshCw className="i i-s" />
      </Button>
    </div>
  );
}

interface ConnectionNoticeProps {
  readonly message: string;
  readonly canResync: boolean;
  readonly workflows: SessionWorkflows;
}

function ConnectionNotice({ message, canResync, workflows: { loading, refresh } }: ConnectionNoticeProps) {
  const Icon = canResync ? WifiOff : TriangleAlert;
  return (
    <div className="workflow-panel-notice" role="status" data-testid="workflow-connection">
      <Icon className="i i-s" aria-hidden="true" />
      <p>{message}</p>
      {canResync && (
        <Button size="s" disabled={loading} onClick={() => refresh().catch(() => {})}>
          {translate("wb.workflow.resync")}
        </Button>
      )}
    </div>
  );
}

interface CommandDialogProps {
  readonly dialog: OpenDialog;
  readonly panelView: Pick<PanelView, "readDraft" | "rememberDraft">;
  /** The run as it is now; nothing when it is gone. */
  readonly current: WorkflowRun | undefined;
  readonly workflows: SessionWorkflows;
  readonly busy: boolean;
  readonly error: string | undefined;
  readonly onClose: () => void;
  readonly run: ReturnType<typeof useWorkflowCommands>["run"];
}

/** Stays open for a refusal only: an unknown outcome is checked in the run behind it. */
function CommandDialog({ dialog, panelView, current, workflows, busy, error, onClose, run }: CommandDialogProps) {
  const send = async (target: WorkflowRun, command: WorkflowCommand) => {
    const outcome = await run(target, command);
    if (outcome === "done" && isPlanEdit(command.type)) panelView.rememberDraft(target.id, undefined);
    if (outcome !== "refused") onClose();
  };
  if (dialog.kind === "edit") {
    const shown = current ?? dialog.run;
    return (
      <WorkflowEditDialog
        run={shown}
        busy={busy}
        error={error}
        draft={panelView.readDraft(shown.id)}
        onWrite={(draft) => panelView.rememberDraft(shown.id, draft)}
        onCancel={() => {
          panelView.rememberDraft(shown.id, undefined);
          onClose();
        }}
        onSlip={onClose}
        onSubmit={(command) => void send(shown, command)}
      />
    );
  }
  const isAllowed = current && getAllowedWorkflowActions(current, workflows.connection, busy).cancel;
  return (
    <WorkflowCancelDialog
      title={dialog.run.title}
      busy={busy}
      confirmDisabled={!isAllowed}
      error={error}
      onCancel={onClose}
      onConfirm={() => current && void send(current, { type: "cancel" })}
    />
  );
}
