import type { ComponentType, RefObject } from "react";
import type { EngineRuntime } from "../runtime/core/engineRuntime";
import type { WorkspaceMode } from "../state/activeSession";
import type { ComposerRunTarget } from "./queue/continuations";
import type { LocalSlashCommand } from "./rules/localCommands";

export interface KnowledgePickerProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly returnFocusRef: RefObject<HTMLElement | null>;
}

/** A prompt that was sent while the target was the cloud; each id is taken once. */
export interface CloudRequest {
  readonly id: number;
  readonly text: string;
}

export interface CloudControlProps {
  /** Empty for a new conversation. */
  readonly sessionID: string;
  readonly busy: boolean;
  /** Why the cloud can't be used now. */
  readonly blocked?: string | undefined;
  readonly target: ComposerRunTarget;
  readonly onTargetChange: (target: ComposerRunTarget) => void;
  readonly request?: CloudRequest | undefined;
  readonly onRequestHandled: (id: number) => void;
  /** `directory`: the chosen repository, empty for none; absent when there was nothing to choose. */
  readonly onReady: (text: string, directory?: string) => void;
}

export interface CloudIntent {
  readonly rt: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
  readonly text: string;
  /** "provider/model" */
  readonly modelPref?: string | undefined;
  readonly variantPref?: string | undefined;
  readonly executionAgent?: string | undefined;
  /** As `onReady` gave it. */
  readonly chosenRepo?: string | undefined;
  /** Gives the draft back with the reason. */
  readonly restoreSubmission: (message: string) => void;
  readonly rememberPrompt: (text: string) => void;
}

/** The way to send a prompt as a cloud task: the control clears it, then it is submitted. */
export interface ComposerCloud {
  readonly Control: ComponentType<CloudControlProps>;
  readonly submit: (intent: CloudIntent) => Promise<void>;
}

/** Where a first prompt was sent: the new conversation is shown there, even if the user has gone elsewhere since. */
export interface ConversationStart {
  create(): Promise<string>;
  /** The user has opened nothing else there since, but may have gone to another project. */
  isStillThere(): boolean;
  /** Now, or when the user comes back to the project. */
  show(sessionID: string): void;
}

export interface ComposerProps {
  /** Empty before the conversation exists. */
  readonly sessionID: string;
  readonly busy?: boolean;
  /** Another client owns the conversation. */
  readonly readOnly?: boolean;
  readonly mode?: WorkspaceMode;
  readonly variant?: "dock" | "hero";
  /** Called when a first prompt is sent: its conversation is still to be created. */
  readonly startConversation?: (() => ConversationStart) | undefined;
  /** A returned text is shown as a notice. */
  readonly onLocalCommand?: ((command: LocalSlashCommand) => Promise<string | undefined>) | undefined;
  readonly onSetGoal?: ((sessionID: string, objective: string) => Promise<void>) | undefined;
  /** Takes errors instead of the place above the input. */
  readonly noticeTarget?: HTMLElement | null;
  readonly cloud?: ComposerCloud | undefined;
  /** Links the workspace to a knowledge project. */
  readonly knowledgePicker?: ComponentType<KnowledgePickerProps> | undefined;
}
