import type {
  OpenChangesRequest,
  OpenDetailRequest,
  RightPanelOwner,
  SubagentTarget,
  WorkflowChildTarget,
} from "../../state/paneRequests";

/** A request of the panel's review. Its id tells it from an earlier one of the same content. */
export type ReviewRequest = OpenChangesRequest & { readonly id: number };

/** One try to show a file. What comes back for an older one, or for another workspace, is dropped. */
export interface PreviewAttempt {
  readonly requestID: number;
  readonly directory: string;
  readonly workspaceGeneration: number;
}

/** A file of the workspace that was named in a conversation, found and safe to show. */
export interface WorkspacePreviewRequest {
  readonly requestID: number;
  readonly absolutePath: string;
  readonly relativePath: string;
  readonly line?: number | undefined;
  readonly column?: number | undefined;
}

export interface WorkspacePreview {
  readonly request: WorkspacePreviewRequest;
  readonly attempt: PreviewAttempt;
  readonly sessionID: string;
}

export type WorkbenchPane = "files" | "diff" | "tasks" | "todos" | "workflow" | "terminal" | "browser";

/** The number grows with each request of a kind, so that the panel applies each one once. */
interface NumberedRequest {
  readonly id: number;
}

export interface PaneRequest extends NumberedRequest {
  readonly pane: WorkbenchPane;
  readonly directory?: string | undefined;
  readonly sessionID?: string | undefined;
  readonly review?: OpenChangesRequest | undefined;
}

export interface DetailRequest extends NumberedRequest {
  readonly target: OpenDetailRequest;
  readonly directory?: string | undefined;
  readonly sessionID?: string | undefined;
}

export interface WorkflowRequest extends NumberedRequest {
  readonly directory: string;
  readonly sessionID: string;
  readonly runID: string;
  readonly nodeID?: string | undefined;
  readonly section: "steps" | "results" | "history";
  readonly child?: WorkflowChildTarget | undefined;
}

export interface SpecRequest extends NumberedRequest {
  readonly directory: string;
  readonly sessionID: string;
  readonly changePath?: string | undefined;
}

export interface SubagentTabsRequest extends NumberedRequest {
  readonly targets: readonly SubagentTarget[];
}

export interface BrowserUseRequest extends NumberedRequest {
  readonly browserID: string;
  readonly sessionID: string;
}

export interface RightPanelOccupancy extends RightPanelOwner {
  readonly tab: string | null;
  readonly occupied: boolean;
}

export type WorkbenchLayoutMode = "utility" | "browser" | "preview";
