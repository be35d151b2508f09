import type { EngineCommand } from "@ostrel/protocol/engine";
import type { MessageKey } from "../i18n/catalogue";
import type { MessageDescriptor } from "../i18n/translate";
import type { WorkObstacle } from "../runtime/workspace/workObstacle";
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

/** A text that is ready, or one of the catalogue: that follows a change of language. */
export type ComposerNotice = string | MessageDescriptor;

/** All that decides about a draft and how the composer shows it. */
export interface ComposerFacts {
  readonly text: string;
  /** Files that are still being read count too. */
  readonly attachmentCount: number;
  readonly kind: DraftKind;
  readonly hasSession: boolean;
  readonly hasKnowledgeSelection: boolean;
  readonly goalDraft: boolean;
  readonly canSetGoal: boolean;
  readonly isGoalActive: boolean;
  readonly intent: ExecutionIntent | undefined;
  /** The conversation works, as its view says. */
  readonly busy: boolean;
  readonly hasQueuedWork: boolean;
  readonly isSessionBusy: boolean;
  readonly isQueuePaused: boolean;
  readonly readOnly: boolean;
  /** Something that was sent from here isn't queued yet. */
  readonly isSubmitting: boolean;
  readonly isEditingHistory: boolean;
  readonly isPlanPending: boolean;
  readonly workObstacle: WorkObstacle | undefined;
  readonly isConnected: boolean;
  /** Also true while the models aren't known yet. */
  readonly hasModel: boolean;
  readonly permission: "ready" | "pending" | "failed";
  readonly isUltraPending: boolean;
  /** The run target is the cloud. */
  readonly isCloud?: boolean;
}

/** A command runs on this computer, even if prompts go to the cloud. */
export const isPlainPrompt = ({ local, engineCommand }: DraftKind) => !local && !engineCommand;

/** Whether the goal has to wait: one can't be set while the agent works. */
export function isGoalBusy({ goalDraft, busy, isSessionBusy }: ComposerFacts): boolean {
  return goalDraft && (busy || isSessionBusy);
}

/** Why a draft can't be queued now. */
export interface SendObstacle {
  /** "passing" ends by itself: the draft can be sent, and waits. With "action" the user has to do something first. */
  readonly kind: "empty" | "action" | "passing";
  readonly notice: ComposerNotice;
  /** The notice goes by itself. */
  readonly isBrief?: boolean;
}

const MAX_GOAL_CHARS = 20_000;

const action = (key: MessageKey, isBrief = false): SendObstacle => ({ kind: "action", notice: { key }, isBrief });
const passing = (key: MessageKey): SendObstacle => ({ kind: "passing", notice: { key } });

const WORK_OBSTACLES = {
  switching: passing("composer.modelsUnavailable"),
  checking: passing("composer.modelsUnavailable"),
  "sign-in-unknown": passing("request.failure.connection"),
  "signed-out": action("login.recovery.auth", true),
  "no-models": action("composer.modelsUnavailable", true),
  "models-timeout": action("composer.modelsUnavailable", true),
} as const satisfies Record<WorkObstacle, SendObstacle>;

const NOTHING: SendObstacle = { kind: "empty", notice: "" };
export const NO_MODEL: MessageDescriptor = { key: "compact.noModel" };

function draftObstacle(facts: ComposerFacts): SendObstacle | undefined {
  const { text, kind, goalDraft, attachmentCount, intent } = facts;
  if (goalDraft) {
    const length = text.trim().length;
    if (length === 0 || length > MAX_GOAL_CHARS) return action("composer.workflow.goalLength");
    if (isGoalBusy(facts)) return action("composer.workflow.goalBusy");
    if (!facts.canSetGoal) return action("goal.actionFailed");
  }
  if (facts.hasKnowledgeSelection && kind.engineCommand) return action("conversation.notice.knowledgeCommand");
  if (attachmentCount > 0 && (kind.local || kind.engineCommand)) {
    return action("composer.attachmentCommandConflict", true);
  }
  const entersSpec = kind.engineCommand?.name === "spec" || (!kind.local && intent === "spec");
  return entersSpec && facts.isGoalActive ? action("composer.workflow.pauseGoalForSpec") : undefined;
}

/** The first thing in the way of what stands in the field. Button, tooltip and Enter go by it. */
export function sendObstacle(facts: ComposerFacts): SendObstacle | undefined {
  const { kind, text, attachmentCount, hasSession } = facts;
  if (!hasComposerContent(text, attachmentCount)) return NOTHING;
  if (facts.readOnly) return action("composer.readOnly");
  if (kind.isAccountCommand) return action("composer.accountMenuOnly");
  if (facts.isPlanPending) return action("composer.planPending");
  const ofDraft = draftObstacle(facts);
  if (ofDraft || kind.isCommandLike) return ofDraft;
  if (facts.isEditingHistory) return passing("conversation.notice.editing");
  if (facts.workObstacle) return WORK_OBSTACLES[facts.workObstacle];
  if (hasSession && !facts.isConnected) return passing("request.failure.connection");
  if (facts.isCloud && isPlainPrompt(kind)) return undefined;
  if (!kind.engineCommand && !facts.hasModel) return { kind: "action", notice: NO_MODEL, isBrief: true };
  if (facts.permission === "failed") return action("composer.permission.readFailed");
  if (facts.permission === "pending") return passing("composer.permission.readFailed");
  return facts.isUltraPending ? passing("workflow.ultraFailed") : undefined;
}

export interface SendLabel {
  readonly key: MessageKey;
  readonly testId: string;
}

/** The send goes behind the work that is under way. */
function joinsQueue({ busy, hasQueuedWork, isSubmitting, kind, goalDraft }: ComposerFacts): boolean {
  return (busy || hasQueuedWork || isSubmitting) && !kind.isCommandLike && !goalDraft;
}

/** The button says that a prompt is being submitted, until there is something new to send. */
export function isBusySubmitting({ isSubmitting, text, attachmentCount }: ComposerFacts): boolean {
  return isSubmitting && !hasComposerContent(text, attachmentCount);
}

export function sendLabel(facts: ComposerFacts): SendLabel {
  if (isBusySubmitting(facts)) return { key: "composer.submitting", testId: "composer-submitting" };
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
