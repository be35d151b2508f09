import { makeMessageDescriptor } from "../../i18n/translate";
import { directorySessionKey } from "../../util/ids";
import type { PermissionLevel } from "../../util/settingsCore";
import type { ComposerCore } from "../composerCore";
import { captureComposerSnapshot, composerSnapshotMatches } from "../drafts/composerDraft";
import { holdNewSession, isSessionOwnershipBlocked } from "../queue/sessionDriver";
import { applyPermissionLevel } from "../rules/permissionLevels";
import {
  announceComposerPrefs,
  composerPrefsKey,
  parseComposerPrefs,
  readComposerPrefs,
  writeComposerPrefs,
} from "../rules/preferences";
import { TrustModeUnsupportedError } from "../rules/trustErrors";
import { applyUltraForSession, ultraErrorText } from "../rules/ultra";
import { markSpecEntry } from "../spec/specEntry";
import type { Submission, SubmissionParts } from "./checks";
import { type OutboxQueue, outbox } from "./outbox";
import { refuse, runOrRefuse, SubmissionError } from "./refusal";

/**
 * Creates the conversation of a first prompt, with the choices that the user had made for it. It is shown where the
 * prompt was sent, with what was typed there meanwhile, unless the user has begun something else there.
 */
export async function openConversation(
  { core }: SubmissionParts,
  submission: Submission,
  queue: OutboxQueue,
): Promise<void> {
  const { runtime, directory, timers } = core;
  const { prefs, startsUltra, start } = submission;
  if (!start) throw new Error("session required");
  const target = await start.create();
  queue.sessionID = target;
  writeComposerPrefs(target, prefs);
  if (prefs.executionIntent === "spec") markSpecEntry(directory, target);
  announceComposerPrefs(target);
  await new Promise<void>((resolve) => core.whenComposed(resolve));
  outbox.open(directorySessionKey(directory, target), queue);
  const isSameDraft =
    core.isShown() || composerSnapshotMatches(captureComposerSnapshot(directory, ""), core.getSnapshot());
  if (start.isStillThere() && isSameDraft) {
    core.moveDraft(target);
    start.show(target);
  }

  let level: PermissionLevel | undefined;
  const release = await runOrRefuse(() => holdNewSession(runtime, directory, target, timers), "");
  try {
    if (startsUltra) {
      await applyUltraForSession(runtime, directory, target, true).catch((error: unknown) =>
        refuse(ultraErrorText(error, "change")),
      );
    }
    level = submission.newLevel?.();
    if (!level) return;
    const isCurrent = () => !isSessionOwnershipBlocked(runtime, directory, target);
    await applyPermissionLevel(runtime, directory, target, level, { createdRoot: true, isCurrent });
  } catch (error) {
    if (error instanceof SubmissionError) throw error;
    console.warn("[permission] failed to apply hero permission level", error);
    if (level !== "trust") refuse(makeMessageDescriptor("composer.permission.failed"));
    const isUnsupported = error instanceof TrustModeUnsupportedError;
    refuse(makeMessageDescriptor(isUnsupported ? "composer.permission.unsupported" : "composer.trust.failed"));
  } finally {
    release();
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
