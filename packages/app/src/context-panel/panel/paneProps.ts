import type { WorkspaceMode } from "../../state/activeSession";
import type { PanelController, PanelState } from "./panelController";
import type { PaneRequest, PreviewAttempt, SpecRequest, WorkflowRequest } from "./requests";

export interface PaneLayersProps {
  readonly panel: PanelController;
  readonly state: PanelState;
  /** The panel can be seen. */
  readonly active: boolean;
  readonly mode: WorkspaceMode;
  readonly previewAttempt: PreviewAttempt | undefined;
  readonly previewExpanded: boolean;
  readonly onBeginPreviewRequest: () => PreviewAttempt;
  readonly onPreviewExpandedChange: (expanded: boolean) => void;
  /** A new request builds a pane anew that has failed. */
  readonly paneRequest: PaneRequest | undefined;
  readonly workflowRequest: WorkflowRequest | undefined;
  readonly specRequest: SpecRequest | undefined;
}
