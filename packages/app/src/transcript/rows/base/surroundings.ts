import type { MessagePart } from "@ostrel/protocol/engine";
import { createContext } from "react";
import type { WorkspacePreviewRequest } from "../../../activity/model/actionWords";
import type { DisclosurePolicy } from "../../../activity/model/status";
import type { WorkspaceMode } from "../../../state/activeSession";
import { bumpPerformanceAuditCount } from "../../../util/audit";

/** What all rows of a conversation have in common. It stays the same object while nothing in it changes. */
export interface RowSurroundings {
  readonly directory: string;
  readonly sessionID: string;
  readonly mode: WorkspaceMode;
  readonly readOnly: boolean;
  /** Tool calls that wait for the user. */
  readonly waitingToolReferences: ReadonlySet<string>;
  readonly workspaceArtifacts: readonly string[];
  readonly actions: RowActions;
}

/** What a row can ask for. */
export interface RowActions extends FileActions, MessageActions {
  /** Says something that concerns the conversation as a whole. */
  readonly showNotice: (text: string) => void;
  readonly setDisclosurePolicy: (key: string, policy: DisclosurePolicy) => void;
}

/** What can be done with the files that a row names. Done by `useWorkspaceTargets`. */
export interface FileActions {
  readonly previewWorkspaceTarget: (request: WorkspacePreviewRequest) => void;
  readonly downloadWorkspaceTarget: (target: string) => void;
  readonly openWorkspaceContextMenu: (path: string) => void;
}

/** What the buttons below a message do. Done by `useCopyAndFork`. */
export interface MessageActions {
  readonly copyUserMessage: (messageID: string, text: string) => void;
  readonly copyAnswer: (messageID: string, parts: readonly MessagePart[]) => void;
  /** Missing where the host can't fork. */
  readonly forkAnswer?: ((messageID: string) => void) | undefined;
}

/** Whether a conversation can't be forked at this answer now. */
export const AnswerForkDisabledContext = createContext<(messageID: string) => boolean>(() => false);

export function countRowRender(sessionID: string, rowID: string): void {
  bumpPerformanceAuditCount("rowRendersBySession", sessionID, rowID);
}
