import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { createContext, type ReactNode, useContext, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import type { WorkflowConnection } from "../../workflow/model/connection";
import { getAllowedWorkflowActions } from "../../workflow/model/rules";
import { WorkflowCancelDialog } from "../../workflow/pieces/WorkflowCancelDialog";
import type { SessionWorkflows } from "../../workflow/session-workflows/useSessionWorkflows";
import { useWorkflowCommands } from "../../workflow/session-workflows/useWorkflowCommands";
import type { WorkflowCardLifecycle } from "./lifecycle";

/** What the cards of a conversation can do with their runs. */
export interface WorkflowCardControls {
  readonly connection: WorkflowConnection;
  /**
   * False if the page may not know the run's current state, if another command is under way, or if the run has ended.
   */
  canCancel(run: WorkflowRun): boolean;
  isCancelling(run: WorkflowRun): boolean;
  /** Asks first. */
  requestCancel(run: WorkflowRun): void;
}

const WorkflowCardControlsContext = createContext<WorkflowCardControls>({
  connection: "idle",
  canCancel: () => false,
  isCancelling: ({ status }) => status === "cancelling",
  requestCancel: () => {},
});

export function useWorkflowCardControls(): WorkflowCardControls {
  return useContext(WorkflowCardControlsContext);
}

export interface WorkflowCardControlsProviderProps {
  readonly readOnly: boolean;
  readonly workflows: SessionWorkflows;
  readonly lifecycle: WorkflowCardLifecycle;
  readonly children: ReactNode;
}

/** Stops one run at a time, and only after the user has confirmed it. Mount it anew for another session. */
export function WorkflowCardControlsProvider(props: WorkflowCardControlsProviderProps) {
  const { readOnly, workflows, lifecycle, children } = props;
  const { runs, connection, commandStates } = workflows;
  const { pendingRunID, error, run: send } = useWorkflowCommands(workflows);
  const [asked, setAsked] = useState<WorkflowRun>();

  const controls = useMemo<WorkflowCardControls>(() => {
    const stale = new Set([...lifecycle.dock, ...lifecycle.history].flatMap(({ run, stale }) => (stale ? run.id : [])));
    const isOpen = (id: string) => ["pending", "unknown"].includes(commandStates.get(id)?.status ?? "");
    return {
      connection,
      canCancel(run) {
        const isBlocked = readOnly || stale.has(run.id) || pendingRunID !== undefined || isOpen(run.id);
        return getAllowedWorkflowActions(run, connection, isBlocked).cancel;
      },
      isCancelling: ({ id, status }) => id === pendingRunID || status === "cancelling",
      requestCancel: setAsked,
    };
  }, [readOnly, connection, commandStates, pendingRunID, lifecycle]);

  const current = runs.find(({ id }) => id === asked?.id);
  const command = commandStates.get(asked?.id ?? "");
  const isUnknown = command?.status === "unknown";
  const unknown =
    command?.target?.command.type === "cancel" ? "wb.workflow.stopUnknown" : "wb.workflow.previousUnknown";
  const message = error?.runID === asked?.id ? error?.message : undefined;
  return (
    <WorkflowCardControlsContext value={controls}>
      {children}
      {asked && (
        <WorkflowCancelDialog
          title={current ? current.title : translate("wb.workflow.unavailable")}
          busy={pendingRunID === asked.id || command?.status === "pending"}
          confirmDisabled={!current || !controls.canCancel(current)}
          error={message ?? (isUnknown ? translate(unknown) : undefined)}
          onCancel={() => setAsked(undefined)}
          onConfirm={async () => {
            if (current && (await send(current, { type: "cancel" })) === "done") setAsked(undefined);
          }}
        />
      )}
    </WorkflowCardControlsContext>
  );
}
