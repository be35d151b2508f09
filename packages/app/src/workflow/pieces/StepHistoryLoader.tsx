import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import type { ReactNode } from "react";
import { AttemptHistoryLoader, type AttemptLoader } from "../../session/attempts/AttemptHistory";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";

export interface StepHistoryLoaderProps {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly children: (loader: AttemptLoader) => ReactNode;
}

const IDLE_LOADER: AttemptLoader = { load: () => {} };

/** Only the failure of a step is worth reading its conversation; all others do without the loader's subscriptions. */
export function StepHistoryLoader({ run, node, children }: StepHistoryLoaderProps) {
  if (!isFailedOrInterrupted(node)) return children(IDLE_LOADER);
  return (
    <AttemptHistoryLoader run={run} node={node}>
      {children}
    </AttemptHistoryLoader>
  );
}
