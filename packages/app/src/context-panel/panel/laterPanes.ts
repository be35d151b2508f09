import { type ComponentType, lazy } from "react";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import type { SpecRequest, WorkflowRequest } from "./requests";

export interface WorkflowPaneProps {
  readonly sessionID: string | undefined;
  readonly active: boolean;
  readonly request?: WorkflowRequest | undefined;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
}

export interface SpecPaneProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly active: boolean;
  readonly request?: SpecRequest | undefined;
}

/** Panes of other parts of the application. A tool without its pane has neither a tab nor an entry in the menu. */
export const laterPanes: {
  readonly workflow?: ComponentType<WorkflowPaneProps>;
  readonly spec?: ComponentType<SpecPaneProps>;
} = {
  workflow: lazy(async () => ({ default: (await import("../../workflow/panel/WorkflowPanel")).WorkflowPanel })),
};

/** Whether there is anything to show in this tab. */
export function hasPane(tabID: string): boolean {
  return (tabID !== "workflow" && tabID !== "spec") || laterPanes[tabID] !== undefined;
}
