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
  /** Of a Markdown file, as in "a.md#usage". */
  readonly section?: string | undefined;
}

export interface WorkspacePreview {
  readonly request: WorkspacePreviewRequest;
  readonly attempt: PreviewAttempt;
  readonly sessionID: string;
}

export type WorkbenchPane = "files" | "diff" | "tasks" | "todos" | "workflow" | "terminal" | "browser";

/** Where something is to be opened. The id tells a request from an earlier one of the same content. */
interface RequestPlace {
  readonly id: number;
  readonly directory: string;
  /** Nothing for a new conversation. */
  readonly sessionID?: string | undefined;
}

export interface PaneRequest extends RequestPlace {
  readonly kind: "pane";
  readonly pane: WorkbenchPane;
  readonly review?: OpenChangesRequest | undefined;
}

interface DetailRequest extends RequestPlace {
  readonly kind: "detail";
  readonly target: OpenDetailRequest;
}

interface WorkflowRequest extends RequestPlace {
  readonly kind: "workflow";
  readonly sessionID: string;
  readonly runID: string;
  readonly nodeID?: string | undefined;
  readonly section: "steps" | "results" | "history";
  readonly child?: WorkflowChildTarget | undefined;
}

interface SpecRequest extends RequestPlace {
  readonly kind: "spec";
  readonly sessionID: string;
  readonly changePath?: string | undefined;
}

interface BrowserUseRequest extends RequestPlace {
  readonly kind: "browserUse";
  readonly browserID: string;
}

/** Something to open in the panel. */
export type PanelRequest = PaneRequest | DetailRequest | WorkflowRequest | SpecRequest | BrowserUseRequest;

export function latestRequest<Kind extends PanelRequest["kind"]>(requests: readonly PanelRequest[], kind: Kind) {
  return requests.findLast((request): request is Extract<PanelRequest, { kind: Kind }> => request.kind === kind);
}

export interface SubagentTabsRequest {
  readonly id: number;
  readonly targets: readonly SubagentTarget[];
}

export interface RightPanelOccupancy extends RightPanelOwner {
  readonly tab: string | null;
  readonly occupied: boolean;
}

export type WorkbenchLayoutMode = "utility" | "browser" | "preview";
