import { asPlainRecord } from "@ostrel/protocol/records";
import type { WorkflowCommand, WorkflowRun } from "@ostrel/protocol/workflow";
import { useCallback, useRef, useState } from "react";
import { useLatest } from "../../ui/hooks";
import { type WorkflowCommandError, workflowCommandErrorMessage } from "../model/failures";
import { workflowAttemptLimitMessage } from "../model/rules";
import { workspaceActivityStatusText } from "../pieces/continuation";
import type { SessionWorkflows } from "./useSessionWorkflows";

export interface WorkflowCommands {
  /** The run whose command is on its way. */
  readonly pendingRunID: string | undefined;
  readonly error: WorkflowCommandError | undefined;
  /** Without a command, the one whose outcome isn't known is repeated. */
  readonly run: (run: WorkflowRun, command?: WorkflowCommand) => Promise<CommandOutcome>;
}

/** "unknown": the answer was lost. The run says so itself, and offers to check. */
type CommandOutcome = "done" | "refused" | "unknown";

/** Sends the panel's commands, one at a time, and keeps why one hasn't worked. */
export function useWorkflowCommands(workflows: SessionWorkflows): WorkflowCommands {
  const latest = useLatest(workflows);
  const isBusy = useRef(false);
  const [pendingRunID, setPendingRunID] = useState<string>();
  const [error, setError] = useState<WorkflowCommandError>();

  const run = useCallback(
    async (shown: WorkflowRun, command?: WorkflowCommand): Promise<CommandOutcome> => {
      const { runs, connection, activityStatus, ...actions } = latest.current;
      if (isBusy.current || connection !== "synced") return "refused";
      if (command?.type === "continue" && workspaceActivityStatusText(activityStatus)) return "refused";
      const target = runs.find(({ id }) => id === shown.id) ?? shown;
      const { id: runID, plan } = target;
      const fail = (message: string) => setError({ runID, type: command?.type ?? "retry-unknown", message });

      // The run may have changed after the button was drawn.
      if (command?.type === "retry" || command?.type === "resume") {
        const nodeID = command.type === "retry" ? command.nodeID : undefined;
        const limit = workflowAttemptLimitMessage(target, command.type, nodeID);
        if (limit !== null) {
          fail(limit);
          return "refused";
        }
      }
      isBusy.current = true;
      setPendingRunID(runID);
      setError(undefined);
      try {
        await (command ? actions.command(runID, command) : actions.retryCommand(runID));
        return "done";
      } catch (cause) {
        if (asPlainRecord(cause)?.["commandUnknown"] === true) return "unknown";
        const action = command?.type === "resume" ? "resume" : "retry";
        const context = command && ({ maxAttempts: plan.maxAttempts, action } as const);
        fail(workflowCommandErrorMessage(cause, "workflow.commandFailed", context));
        return "refused";
      } finally {
        isBusy.current = false;
        setPendingRunID(undefined);
      }
    },
    [latest],
  );
  return { pendingRunID, error, run };
}
