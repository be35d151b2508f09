import { deepFreeze } from "@ostrel/protocol/records";
import {
  normalizeWorkflowCommand,
  staleWorkflowTargetError,
  toWorkflowErrorDetail,
  WorkflowClientError,
  type WorkflowClientErrorDetail,
  type WorkflowCommand,
  type WorkflowRun,
} from "@ostrel/protocol/workflow";
import type { WorkflowCommandCapture, WorkflowCommandState } from "../../runtime/core/workflowStates";
import { invalidWorkflowResponse, type WorkflowHttpClient, workflowAbortError } from "./http";
import { isIncompatibleRun, type RunEntries, type RunEntry } from "./runEntries";

const COMMAND_ID_MAX_CHARS = 120;

export interface WorkflowCommandsParts {
  readonly http: Pick<WorkflowHttpClient, "command">;
  readonly runs: RunEntries;
  readonly refreshRun: (entry: RunEntry) => Promise<void>;
  readonly createCommandID: () => string;
}

export interface WorkflowCommands {
  capture(directory: string, sessionID: string, runID: string, command: WorkflowCommand): WorkflowCommandCapture;
  execute(capture: WorkflowCommandCapture): Promise<WorkflowRun>;
}

function busy(message: string): WorkflowClientError {
  return new WorkflowClientError({ kind: "busy", message });
}

/**
 * A command is bound to the run as the user saw it, and has an id with which the engine carries it out once at most. So
 * one whose answer was lost can be sent again, but only as it was, and nothing else before it.
 */
export function createWorkflowCommands(parts: WorkflowCommandsParts): WorkflowCommands {
  const { http, runs, refreshRun, createCommandID } = parts;
  const targets = new WeakMap<WorkflowCommandCapture, { readonly entry: RunEntry; readonly epoch: number }>();

  async function send(entry: RunEntry, capture: WorkflowCommandCapture): Promise<WorkflowRun> {
    const { signal } = entry.controller;
    const settle = (status: WorkflowCommandState["status"], error?: WorkflowClientErrorDetail) =>
      runs.publish(entry, { command: { status, target: capture, ...(error && { error }) } });
    try {
      const run = await http.command(entry.directory, capture.command, signal);
      signal.throwIfAborted();
      runs.applySnapshot(entry, run);
      settle("succeeded");
      return run;
    } catch (error) {
      // The code that aborted the command has already set its outcome.
      if (signal.aborted) throw error;
      const detail = toWorkflowErrorDetail(error);
      if (detail.kind === "incompatible") runs.recordError(entry, error);
      const outcome = outcomeOf(detail);
      settle(outcome, detail);
      if (outcome !== "error") {
        entry.load?.controller.abort(workflowAbortError());
        entry.load = undefined;
        await refreshRun(entry);
      }
      throw error;
    }
  }

  return {
    capture(directory, sessionID, runID, command) {
      const entry = runs.find(directory, sessionID, runID);
      if (!entry?.state.snapshot || entry.state.revision < 1 || isIncompatibleRun(entry)) {
        throw staleWorkflowTargetError();
      }
      const commandID = createCommandID();
      if (commandID === "" || commandID.length > COMMAND_ID_MAX_CHARS) {
        throw invalidWorkflowResponse("Invalid Workflow command ID.");
      }
      const expectedRevision = entry.state.revision;
      const wire = { ...normalizeWorkflowCommand(command), runID, commandID, expectedRevision };
      const capture: WorkflowCommandCapture = deepFreeze({ directory, sessionID, runID, command: wire });
      targets.set(capture, { entry, epoch: entry.epoch });
      return capture;
    },
    async execute(capture) {
      const { entry, epoch } = targets.get(capture) ?? {};
      if (!entry || !runs.isCurrent(entry)) throw staleWorkflowTargetError();
      const { command, snapshot } = entry.state;
      const isTarget = command.target === capture;
      const isUnconfirmed = command.status === "unknown";
      if (entry.epoch !== epoch && !(isUnconfirmed && isTarget)) throw staleWorkflowTargetError();
      if (entry.command) {
        if (entry.command.capture === capture) return entry.command.promise;
        throw busy("Another command is pending for this Workflow.");
      }
      if (isUnconfirmed && !isTarget) {
        throw busy("Confirm or replay the previous Workflow command before sending another command.");
      }
      // The run has moved on: what the user wanted must be decided anew.
      if (command.status === "conflict" && isTarget) throw staleWorkflowTargetError();
      if (command.status === "succeeded" && isTarget && snapshot) return snapshot;

      runs.publish(entry, { command: { status: "pending", target: capture } });
      const promise = send(entry, capture).finally(() => {
        if (entry.command?.capture === capture) entry.command = undefined;
        runs.evict();
      });
      entry.command = { capture, promise };
      return promise;
    },
  };
}

function outcomeOf({ kind, status = 0 }: WorkflowClientErrorDetail): "conflict" | "unknown" | "error" {
  if (kind === "http" && status === 409) return "conflict";
  const isLost = kind === "network" || kind === "invalid-response" || (kind === "http" && status >= 500);
  return isLost ? "unknown" : "error";
}
