import type { EngineCommand } from "@ostrel/protocol/engine";
import type { MessageKey } from "../i18n/catalogue";
import type { WorkspaceMode } from "../state/activeSession";
import { hasComposerContent } from "../thread/models/attachments";
import {
  isLoginLogoutCommand,
  isLoginLogoutCommandName,
  type LocalSlashCommand,
  parseLocalSlashCommand,
  parseSlashCommand,
} from "./rules/localCommands";
import { type ExecutionIntent, intentForCommand } from "./rules/preferences";

/** What stands in the field: a prompt, or one of the kinds of commands. */
export interface DraftKind {
  readonly local: LocalSlashCommand | undefined;
  /** "/spec" or "/unspec" alone: it only switches the intent. */
  readonly isBareSpecSwitch: boolean;
  /** The engine runs it. */
  readonly engineCommand: { readonly name: string; readonly argument: string } | undefined;
  readonly isAccountCommand: boolean;
  /** Nothing goes to the agent. */
  readonly isCommandLike: boolean;
}

export function readDraftKind(
  text: string,
  options: {
    readonly goalDraft: boolean;
    readonly mode: WorkspaceMode;
    readonly commands: readonly EngineCommand[];
  },
): DraftKind {
  const { goalDraft, mode, commands } = options;
  const isAccountCommand = isLoginLogoutCommand(text);
  // A goal may begin with a slash.
  if (goalDraft) {
    return {
      local: undefined,
      isBareSpecSwitch: false,
      engineCommand: undefined,
      isAccountCommand,
      isCommandLike: false,
    };
  }
  const local = parseLocalSlashCommand(text);
  const slash = parseSlashCommand(text);
  const isSpecCommand = slash !== undefined && intentForCommand(slash.name) !== undefined;
  const isBareSpecSwitch = isSpecCommand && slash.argument === "";
  const isKnown =
    slash !== undefined &&
    mode !== "doc" &&
    !isLoginLogoutCommandName(slash.name) &&
    commands.some(({ name }) => name === slash.name);
  return {
    local,
    isBareSpecSwitch,
    engineCommand: !local && (isSpecCommand || isKnown) ? slash : undefined,
    isAccountCommand,
    isCommandLike: local !== undefined || isBareSpecSwitch,
  };
}

export interface ComposerFacts {
  readonly text: string;
  readonly attachmentCount: number;
  readonly kind: DraftKind;
  readonly hasSession: boolean;
  readonly goalDraft: boolean;
  readonly intent: ExecutionIntent | undefined;
  /** The conversation works, as its view says. */
  readonly busy: boolean;
  readonly hasQueuedWork: boolean;
  readonly isSessionBusy: boolean;
  readonly isQueuePaused: boolean;
  readonly readOnly: boolean;
  readonly isSubmitting: boolean;
  readonly isReadingFiles: boolean;
  readonly isPlanPending: boolean;
  readonly canDispatch: boolean;
  readonly isConnected: boolean;
  /** Also while the models aren't known yet. */
  readonly hasModel: boolean;
  readonly isPermissionBlocked: boolean;
  readonly isUltraPending: boolean;
  /** The run target is the cloud. */
  readonly isCloud?: boolean;
}

/** Commands run here, whatever the run target is. */
export const isPlainPrompt = ({ local, engineCommand }: DraftKind) => !local && !engineCommand;

/** Whether the goal has to wait: one can't be set while the agent works. */
export function isGoalBusy({ goalDraft, busy, isSessionBusy }: ComposerFacts): boolean {
  return goalDraft && (busy || isSessionBusy);
}

export function isSendDisabled(facts: ComposerFacts): boolean {
  const { kind, text, goalDraft } = facts;
  const needsAgent = !kind.isCommandLike;
  const runsHere = !(facts.isCloud && isPlainPrompt(kind));
  return (
    facts.isSubmitting ||
    isGoalBusy(facts) ||
    kind.isAccountCommand ||
    facts.readOnly ||
    facts.isPlanPending ||
    facts.isReadingFiles ||
    !hasComposerContent(text, facts.attachmentCount) ||
    (goalDraft && text.trim() === "") ||
    (needsAgent &&
      (!facts.canDispatch ||
        (runsHere && (facts.isPermissionBlocked || facts.isUltraPending)) ||
        (facts.hasSession && !facts.isConnected) ||
        (!kind.engineCommand && !facts.hasModel)))
  );
}

export interface SendLabel {
  readonly key: MessageKey;
  readonly testId: string;
}

/** The send goes behind the work that is under way. */
function joinsQueue({ busy, hasQueuedWork, kind, goalDraft }: ComposerFacts): boolean {
  return (busy || hasQueuedWork) && !kind.isCommandLike && !goalDraft;
}

export function sendLabel(facts: ComposerFacts): SendLabel {
  if (facts.isSubmitting) return { key: "composer.submitting", testId: "composer-submitting" };
  if (joinsQueue(facts)) return { key: "composer.queue", testId: "composer-queue" };
  return { key: "composer.send", testId: "composer-send" };
}

const HINTS = [
  "composer.placeholder",
  "composer.hint.workspace",
  "composer.hint.debug",
  "composer.hint.ideate",
  "composer.hint.slash",
] as const satisfies readonly MessageKey[];

let hintIndex: number | undefined;

/** Another hint for each conversation that is opened, never the same one twice in a row. */
export function nextHint(random: () => number = Math.random): MessageKey {
  hintIndex =
    hintIndex === undefined
      ? Math.floor(random() * HINTS.length)
      : (hintIndex + 1 + Math.floor(random() * (HINTS.length - 1))) % HINTS.length;
  return HINTS[hintIndex] ?? HINTS[0];
}

export function placeholderKey(facts: ComposerFacts, hint: MessageKey): MessageKey {
  if (facts.isPlanPending) return "planReview.inputPlaceholder";
  if (facts.isSubmitting && !facts.hasSession) return "composer.submitting";
  if (facts.goalDraft) return "composer.workflow.goalPlaceholder";
  if (facts.intent === "spec") return "composer.workflow.specPlaceholder";
  if (facts.isQueuePaused) return "composer.queuePausedPlaceholder";
  return joinsQueue(facts) ? "composer.queuePlaceholder" : hint;
}
