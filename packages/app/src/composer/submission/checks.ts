import type { EngineCommand, PromptPart } from "@ostrel/protocol/engine";
import { chineseText, makeMessageDescriptor } from "../../i18n/translate";
import { isModelInventoryTrusted } from "../../runtime/account/modelTrust";
import type { KnowledgeSelection } from "../../state/knowledgeLink";
import {
  type ComposerAttachment,
  hasComposerContent,
  mentionedPaths,
  mentionFileParts,
} from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import type { PermissionLevel } from "../../util/autoTheme";
import type { ComposerCore, ComposerNotice } from "../composerCore";
import { type DraftKind, isPlainPrompt, readDraftKind } from "../composerModel";
import { type ComposerIntents, PAUSE_GOAL_FOR_SPEC } from "../controls/intents";
import type { PermissionControl } from "../controls/permissionControl";
import { isHistoricalDraftBusy } from "../drafts/draftLock";
import { knowledgeSelectionKey, knowledgeSelectionStore } from "../knowledge/selections";
import { readComposerRunTarget } from "../queue/continuations";
import { parseModelRef, resolveAvailableModel } from "../rules/models";
import type { ComposerPrefs } from "../rules/preferences";
import { NO_MODEL } from "./refusal";

const MAX_GOAL_CHARS = 20_000;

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
  readonly mentions: readonly string[];
  readonly mentionParts: readonly PromptPart[];
  readonly refinement: SpecAction | undefined;
  readonly selection: KnowledgeSelection | undefined;
  readonly prefs: ComposerPrefs;
  readonly goalDraft: boolean;
  readonly goalToggles: number;
  /** For a conversation that is still to be created. */
  readonly newLevel: PermissionLevel | undefined;
  readonly startsUltra: boolean;
}

interface Refusal {
  readonly error: ComposerNotice;
  readonly briefly?: boolean;
}

/** "nothing" ends the submission without a word: the disabled button says why. */
export type CheckResult = "nothing" | Refusal | Submission;

export function engineCommandsOf(core: ComposerCore): readonly EngineCommand[] {
  return core.instance()?.commands ?? [];
}

/** Whether some model could take the prompt; true while the models aren't known. */
export function hasUsableModel(core: ComposerCore): boolean {
  const providers = core.instance()?.providers;
  return !providers || resolveAvailableModel(core.getSnapshot().prefs.model, providers) !== undefined;
}

export function isStreamConnected({ runtime }: ComposerCore): boolean {
  return runtime.sseState.get().state === "connected";
}

export function goesToCloud({ directory, sessionID }: ComposerCore, kind: DraftKind): boolean {
  return isPlainPrompt(kind) && readComposerRunTarget(directory, sessionID) === "cloud";
}

function commandRefusal(core: ComposerCore, submission: Submission): Refusal | undefined {
  const { kind, attachments, selection } = submission;
  if (selection && kind.engineCommand) return { error: chineseText("conversation.notice.knowledgeCommand") };
  if (attachments.length > 0 && (kind.local || kind.engineCommand)) {
    return { error: makeMessageDescriptor("composer.attachmentCommandConflict"), briefly: true };
  }
  const entersSpec =
    kind.engineCommand?.name === "spec" || (!kind.local && submission.prefs.executionIntent === "spec");
  return entersSpec && core.isGoalActive() ? { error: PAUSE_GOAL_FOR_SPEC } : undefined;
}

function goalRefusal(core: ComposerCore, { text, goalDraft }: Submission): Refusal | undefined {
  if (!goalDraft) return undefined;
  if (text === "" || text.length > MAX_GOAL_CHARS) {
    return { error: makeMessageDescriptor("composer.workflow.goalLength") };
  }
  if (core.isSessionBusy(core.sessionID)) return { error: makeMessageDescriptor("composer.workflow.goalBusy") };
  return core.inputs().props.onSetGoal ? undefined : { error: makeMessageDescriptor("goal.actionFailed") };
}

function newConversationLevel({ permission }: SubmissionParts, prefs: ComposerPrefs): PermissionLevel {
  return prefs.executionIntent === "plan" ? permission.levelUnderPlan() : permission.runLevel();
}

/** Everything that can refuse a submission before it begins, in this order. */
export function checkSubmission(parts: SubmissionParts): CheckResult {
  const { core, permission } = parts;
  const { directory, sessionID } = core;
  const { props, ultra } = core.inputs();
  const { text, attachments, mentions, refinement, prefs, goalDraft, pendingIntake } = core.getSnapshot();
  const trimmed = text.trim();
  if (props.readOnly) return "nothing";
  if (isHistoricalDraftBusy(directory, sessionID)) return { error: chineseText("conversation.notice.editing") };
  const kind = readDraftKind(trimmed, { goalDraft, mode: props.mode ?? "code", commands: engineCommandsOf(core) });
  const isEmpty = !hasComposerContent(text, attachments.length);
  if (core.isSubmitting() || pendingIntake > 0 || core.isPlanPending() || isEmpty || kind.isAccountCommand) {
    return "nothing";
  }
  if (!kind.local && !core.canDispatch()) return "nothing";
  const kept = mentionedPaths(trimmed, mentions);
  const submission: Submission = {
    text: trimmed,
    kind,
    attachments,
    mentions: kept,
    mentionParts: mentionFileParts(trimmed, directory, kept),
    refinement: refinement?.owner === core.owner && text.startsWith(refinement.prompt) ? refinement.detail : undefined,
    selection: knowledgeSelectionStore.get(directory, knowledgeSelectionKey(sessionID)),
    prefs,
    goalDraft,
    goalToggles: core.goalToggles(),
    newLevel: sessionID === "" ? newConversationLevel(parts, prefs) : undefined,
    startsUltra: sessionID === "" && ultra.enabled,
  };
  if (goesToCloud(core, kind)) return sessionID === "" || isStreamConnected(core) ? submission : "nothing";
  const refusal = commandRefusal(core, submission) ?? goalRefusal(core, submission);
  if (refusal) return refusal;
  if (kind.isBareSpecSwitch || kind.local) return submission;
  if (!kind.engineCommand && !isModelInventoryTrusted(directory)) return { error: NO_MODEL, briefly: true };
  const { isBlocked, isSendBlocked } = permission.view();
  if (isBlocked || isSendBlocked || ultra.pending || ultra.loading) return "nothing";
  if (sessionID !== "" && !isStreamConnected(core)) return "nothing";
  return kind.engineCommand || hasUsableModel(core) ? submission : { error: NO_MODEL, briefly: true };
}

export function parentModelOf({ model, variant }: ComposerPrefs) {
  return { model: parseModelRef(model), variant };
}
