import { makeMessageDescriptor } from "../../i18n/translate";
import { currentWorkspaceDirectory } from "../../runtime/workspace/currentWorkspace";
import type { ComposerCore } from "../composerCore";
import { isSessionOwnershipBlocked, waitForSessionOwnership } from "../queue/ownership";
import { applyPermissionLevel } from "../rules/permissionLevels";
import {
  announceComposerPrefs,
  composerPrefsKey,
  parseComposerPrefs,
  readComposerPrefs,
  writeComposerPrefs,
  writeGoalDraftFlag,
} from "../rules/preferences";
import { TrustModeUnsupportedError } from "../rules/trustErrors";
import { applyUltraForSession } from "../rules/ultra";
import { markSpecEntry } from "../spec/specEntry";
import type { Submission, SubmissionParts } from "./checks";
import { explained, refuse } from "./refusal";

/** Gives a conversation that was created for this send what the user had chosen for it. */
export async function prepareNewSession(
  { core }: SubmissionParts,
  submission: Submission,
  target: string,
): Promise<void> {
  const { runtime, directory } = core;
  const { prefs, newLevel, startsUltra, goalDraft } = submission;
  const isWindowHere = () => currentWorkspaceDirectory === directory;
  await explained(() => waitForSessionOwnership(runtime, directory, target, isWindowHere, core.timers), "");
  if (startsUltra) {
    const isOn = await applyUltraForSession(runtime, directory, target, true).catch(() => false);
    if (!isOn) refuse(makeMessageDescriptor("workflow.ultraFailed"));
  }
  writeComposerPrefs(target, prefs);
  if (prefs.executionIntent === "spec") markSpecEntry(directory, target);
  if (goalDraft) writeGoalDraftFlag(directory, target, true);
  announceComposerPrefs(target);
  if (!newLevel) return;
  try {
    const isCurrent = () => !isSessionOwnershipBlocked(runtime, directory, target);
    await applyPermissionLevel(runtime, directory, target, newLevel, { createdRoot: true, isCurrent });
  } catch (error) {
    console.warn("[permission] failed to apply hero permission level", error);
    if (newLevel !== "trust") refuse(makeMessageDescriptor("composer.permission.failed"));
    const isUnsupported = error instanceof TrustModeUnsupportedError;
    refuse(makeMessageDescriptor(isUnsupported ? "composer.permission.unsupported" : "composer.trust.failed"));
  }
}

/** The next new conversation begins without the level and the spec intent that were meant for this one. */
export function resetNewConversationPrefs(core: ComposerCore, { prefs, goalToggles, kind }: Submission): void {
  if (core.goalToggles() !== goalToggles) return;
  const stored = parseComposerPrefs(composerPrefsKey(""));
  const hasSameLevel = prefs.workflowPermission && stored.workflowPermission === prefs.workflowPermission;
  const wasSpec = prefs.executionIntent === "spec" || kind.engineCommand?.name === "spec";
  const leavesSpec = wasSpec && stored.executionIntent === "spec";
  if (!hasSameLevel && !leavesSpec) return;
  const { workflowPermission, ...rest } = readComposerPrefs("");
  writeComposerPrefs("", {
    ...rest,
    ...(!hasSameLevel && workflowPermission && { workflowPermission }),
    ...(leavesSpec && { executionIntent: "build", agent: "" }),
  });
  if (core.isShown()) core.update({ prefs: readComposerPrefs("") });
  announceComposerPrefs("");
}
