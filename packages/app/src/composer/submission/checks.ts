import type { EngineCommand, PromptPart } from "@ostrel/protocol/engine";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { onWorkObstacle, workObstacle } from "../../runtime/workspace/workObstacle";
import type { KnowledgeSelection } from "../../state/knowledgeSelection";
import { hasQueuedWork, sendQueue } from "../../state/sendQueue";
import { type ComposerAttachment, mentionedPaths, mentionFileParts } from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import { onPageEvent } from "../../util/pageEvents";
import type { PermissionLevel } from "../../util/settingsCore";
import type { ComposerCore, FileIntake } from "../composerCore";
import {
  type ComposerFacts,
  type DraftKind,
  isPlainPrompt,
  readDraftKind,
  type SendObstacle,
  sendObstacle,
} from "../composerModel";
import type { ComposerProps, ConversationStart } from "../composerProps";
import type { ComposerIntents } from "../controls/intents";
import type { PermissionControl } from "../controls/permissionControl";
import { isHistoricalDraftBusy } from "../drafts/draftLock";
import { knowledgeSelectionKey, knowledgeSelectionStore } from "../knowledge/selections";
import { readComposerRunTarget } from "../queue/continuations";
import { resolveAvailableModel } from "../rules/models";
import { stricterLevel } from "../rules/permissionLevels";
import type { ComposerPrefs } from "../rules/preferences";
import { SubmissionError } from "./refusal";

/** How long a prompt waits for something that ends by itself. */
const PASSING_LIMIT_MS = 30_000;

export interface SubmissionParts {
  readonly core: ComposerCore;
  readonly permission: PermissionControl;
  readonly intents: ComposerIntents;
}

/** All that the user sends, as it was when they pressed the button. */
export interface Submission {
  readonly text: string;
  readonly kind: DraftKind;
  readonly attachments: readonly ComposerAttachment[];
  /** Files that were still being read. */
  readonly intake: readonly Promise<FileIntake>[];
  readonly mentions: readonly string[];
  readonly mentionParts: readonly PromptPart[];
  readonly refinement: SpecAction | undefined;
  readonly selection: KnowledgeSelection | undefined;
  readonly prefs: ComposerPrefs;
  /** The user has just chosen another mode, which holds for this prompt. */
  readonly modeChoice: Promise<unknown> | undefined;
  /** The user has just switched Ultra mode. */
  readonly isUltraChosen: boolean;
  readonly goalDraft: boolean;
  readonly goalToggles: number;
  /** For a conversation that is still to be created. */
  readonly start: ConversationStart | undefined;
  /** Read when the level is applied: a stricter choice made since the press counts, a freer one doesn't. */
  readonly newLevel: (() => PermissionLevel) | undefined;
  readonly startsUltra: boolean;
}

function engineCommandsOf(core: ComposerCore): readonly EngineCommand[] {
  return core.instance()?.commands ?? [];
}

export function isStreamConnected({ runtime }: ComposerCore): boolean {
  return runtime.sseState.get().state === "connected";
}

export function goesToCloud({ directory, sessionID }: ComposerCore, kind: DraftKind): boolean {
  return isPlainPrompt(kind) && readComposerRunTarget(directory, sessionID) === "cloud";
}

/** The facts that decide whether a draft can be sent: the draft in the field, or `sent`, which has already left it. */
export function readComposerFacts(
  { core, permission }: SubmissionParts,
  { props = core.inputs().props, sent }: { readonly props?: ComposerProps; readonly sent?: Submission } = {},
): ComposerFacts {
  const { directory, sessionID, runtime } = core;
  const state = core.getSnapshot();
  const ultra = runtime.ultra.getSnapshot(directory, sessionID);
  // Ultra mode is read only for a composer on show.
  const isUltraLoading = core.isShown() && (ultra.status === "idle" || ultra.status === "loading");
  const { text, prefs, goalDraft } = sent ?? state;
  const { isSendBlocked, isBlocked, syncFailed } = permission.view(props);
  const providers = core.instance()?.providers;
  return {
    text,
    attachmentCount: sent
      ? sent.attachments.length + sent.intake.length
      : state.attachments.length + state.pendingIntake,
    kind:
      sent?.kind ??
      readDraftKind(text.trim(), { goalDraft, mode: props.mode ?? "code", commands: engineCommandsOf(core) }),
    hasSession: sessionID !== "",
    hasKnowledgeSelection: knowledgeSelectionStore.get(directory, knowledgeSelectionKey(sessionID)) !== undefined,
    goalDraft,
    canSetGoal: props.onSetGoal !== undefined,
    isGoalActive: core.isGoalActive(),
    intent: prefs.executionIntent,
    busy: props.busy === true,
    hasQueuedWork: hasQueuedWork(sendQueue.entriesOf(directory, sessionID)),
    isSessionBusy: core.isSessionBusy(sessionID, props),
    isQueuePaused: sendQueue.isSessionPaused(directory, sessionID),
    readOnly: props.readOnly === true,
    isSubmitting: core.isSubmitting(),
    isEditingHistory: isHistoricalDraftBusy(directory, sessionID),
    isPlanPending: core.isPlanPending(),
    workObstacle: workObstacle(runtime, directory),
    isConnected: isStreamConnected(core),
    hasModel: !providers || resolveAvailableModel(prefs.model, providers) !== undefined,
    permission: syncFailed ? "failed" : isSendBlocked || isBlocked ? "pending" : "ready",
    isUltraPending: sessionID !== "" && (ultra.pending || isUltraLoading),
    isCloud: readComposerRunTarget(directory, sessionID) === "cloud",
  };
}

/** Waits while something is in the way that ends by itself; the user may be elsewhere by then. */
export function whenSendable(parts: SubmissionParts, submission: Submission): Promise<void> {
  const { core, permission } = parts;
  const { runtime, directory, timers } = core;
  let isReading = false;
  /** Reads the models of a project that the window has left: no view there does it any more. */
  const readLeftProject = () => {
    if (isReading || isWindowAt(directory) || workObstacle(runtime, directory) !== "checking") return;
    isReading = true;
    getModelInventoryCoordinator(runtime)
      .refreshProviders(directory, { auth: true })
      .catch(() => {}) // the limit ends the wait
      .finally(() => {
        isReading = false;
      });
  };
  return new Promise((resolve, reject) => {
    const settle = (obstacle?: SendObstacle) => {
      for (const stop of stops) stop();
      if (obstacle) reject(new SubmissionError(obstacle.notice));
      else resolve();
    };
    const check = () => {
      const obstacle = sendObstacle(readComposerFacts(parts, { sent: submission }));
      if (obstacle?.kind === "passing") readLeftProject();
      else settle(obstacle);
      return obstacle;
    };
    const stops: (() => void)[] = [];
    if (check()?.kind !== "passing") return;
    stops.push(
      runtime.store.subscribe(check),
      runtime.sseState.subscribe(check),
      runtime.ultra.subscribe(check),
      onWorkObstacle(runtime, directory, check),
      core.subscribe(check),
      permission.subscribe(check),
      onPageEvent("ostrel:historical-draft", check),
      timers.after(PASSING_LIMIT_MS, () => settle(check())),
    );
  });
}

/** Takes everything out of the field that goes along. */
export function takeSubmission({ core, permission }: SubmissionParts): Submission {
  const { directory, sessionID } = core;
  const { props, ultra } = core.inputs();
  const { text, attachments, refinement, prefs, goalDraft } = core.getSnapshot();
  const trimmed = text.trim();
  const kept = mentionedPaths(trimmed, [...core.chosenFiles]);
  const isNew = sessionID === "";
  if (goalDraft) core.setGoalDraft(false);
  const levelOf = prefs.executionIntent === "plan" ? permission.levelUnderPlan : permission.runLevel;
  const levelAtPress = levelOf();
  const submission: Submission = {
    text: trimmed,
    kind: readDraftKind(trimmed, { goalDraft, mode: props.mode ?? "code", commands: engineCommandsOf(core) }),
    attachments,
    intake: core.takeIntake(),
    mentions: kept,
    mentionParts: mentionFileParts(trimmed, directory, kept),
    refinement: refinement?.owner === core.owner && text.startsWith(refinement.prompt) ? refinement.detail : undefined,
    selection: knowledgeSelectionStore.get(directory, knowledgeSelectionKey(sessionID)),
    prefs,
    modeChoice: permission.whenChosen(),
    isUltraChosen: ultra.pending,
    goalDraft,
    goalToggles: core.goalToggles(),
    start: isNew ? props.startConversation?.() : undefined,
    newLevel: isNew ? () => stricterLevel(levelAtPress, levelOf()) : undefined,
    startsUltra: isNew && ultra.enabled,
  };
  core.setText("", { attachments: [] });
  core.showError(undefined);
  core.update({ completion: undefined, workspaceFailure: undefined });
  permission.clearError();
  return submission;
}
