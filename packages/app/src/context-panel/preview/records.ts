import type { AttachmentSourceRef } from "../../state/paneRequests";
import type { WorkspacePreviewRequest } from "../panel/requests";

/** One request to show a file. */
export interface PreviewSelection {
  /** Negative numbers are picks inside the panel, 0 is the latest file of the session. */
  readonly request: WorkspacePreviewRequest;
  readonly directory: string;
  readonly workspaceGeneration: number;
  /** The attempt under which it was made: a newer one cancels it. */
  readonly invalidationRequestID: number;
  /** "assistant": named in a conversation, so it may be gone. */
  readonly source: "files" | "attachment" | "assistant";
  /** "external": outside the workspace, granted by the host. */
  readonly scope?: "workspace" | "external";
  readonly mime?: string;
  readonly sessionID?: string;
  readonly attachmentSource?: AttachmentSourceRef;
}

/** One file in the list beside a preview. */
export interface PreviewEntry {
  readonly absolutePath: string;
  readonly relativePath: string;
  readonly source: "edit" | "patch" | "diff" | "request";
}

export type MarkdownMode = "preview" | "source";

/** Whose reading position of a PDF is remembered. */
export interface ReadingOwner {
  readonly directory: string;
  readonly sessionID: string;
  readonly tabID: string;
}
