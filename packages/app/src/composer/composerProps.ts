import type { ComponentType, RefObject } from "react";
import type { WorkspaceMode } from "../state/activeSession";
import type { LocalSlashCommand } from "./rules/localCommands";

export interface KnowledgePickerProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly returnFocusRef: RefObject<HTMLElement | null>;
}

export interface ComposerProps {
  /** Empty before the conversation exists. */
  readonly sessionID: string;
  readonly busy?: boolean;
  /** Another client owns the conversation. */
  readonly readOnly?: boolean;
  readonly mode?: WorkspaceMode;
  readonly variant?: "dock" | "hero";
  /** Creates the conversation on the first send. */
  readonly ensureSession?: (() => Promise<string>) | undefined;
  /** Another composer of the page is submitting. */
  readonly submissionPending?: boolean;
  readonly onSubmissionPendingChange?: ((pending: boolean) => void) | undefined;
  /** A returned text is shown as a notice. */
  readonly onLocalCommand?: ((command: LocalSlashCommand) => Promise<string | undefined>) | undefined;
  readonly onSetGoal?: ((sessionID: string, objective: string) => Promise<void>) | undefined;
  /** Takes errors instead of the place above the input. */
  readonly noticeTarget?: HTMLElement | null;
  /** Links the workspace to a knowledge project. */
  readonly knowledgePicker?: ComponentType<KnowledgePickerProps> | undefined;
}
