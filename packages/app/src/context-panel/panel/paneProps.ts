import type { WorkspaceMode } from "../../state/activeSession";
import type { PanelController, PanelState } from "./panelController";
import type { PanelRequest, PreviewAttempt } from "./requests";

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
  readonly requests: readonly PanelRequest[];
}
