import { isPlainRecord } from "@ostrel/protocol/records";
import { type ComposerAttachment, mergeLocalAttachments } from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import { getFrameScheduler, runForFrames } from "../../util/frames";
import { sendPageEvent } from "../../util/pageEvents";
import type { ComposerCore, ComposerNotice } from "../composerCore";
import {
  getDraftAttachments,
  isAttachmentList,
  joinDrafts,
  readComposerDraft,
  setDraftAttachments,
  writeComposerDraft,
} from "../drafts/composerDraft";
import type { WorkspaceSendFailure } from "../knowledge/bridge";
import { writeGoalDraftFlag } from "../rules/preferences";
import { storeRefinementDraft } from "../spec/refinementDraft";
import type { Submission } from "./checks";

/** Gives a failed submission back to whichever composer shows its conversation, now or later. */

export interface RestoreReason {
  readonly error: ComposerNotice;
  readonly failure: WorkspaceSendFailure | undefined;
}

interface RestoredSubmission {
  readonly directory: string;
  readonly sessionID: string;
  readonly draft: string;
  readonly attachments: readonly ComposerAttachment[];
  readonly filePaths: readonly string[];
  readonly error: ComposerNotice;
  readonly workspaceFailure?: WorkspaceSendFailure | undefined;
  readonly refinement?: SpecAction | undefined;
  /** Written by the composer that takes it. */
  isTaken?: true;
}

const OFFER_FRAMES = 300;

export function restoreSubmission(
  core: ComposerCore,
  submission: Pick<Submission, "text" | "attachments" | "mentions" | "refinement" | "goalDraft">,
  target: string,
  { error, failure }: RestoreReason,
): void {
  const { directory, sessionID } = core;
  const { text, attachments, mentions, refinement, goalDraft } = submission;
  const draft = joinDrafts(text, readComposerDraft(directory, target));
  const files = mergeLocalAttachments(attachments, getDraftAttachments(directory, target));
  if (goalDraft) writeGoalDraftFlag(directory, target, true);
  if (target === sessionID && core.isShown()) {
    core.update({
      completion: undefined,
      starter: undefined,
      mentions: [...new Set([...mentions, ...core.getSnapshot().mentions])],
      workspaceFailure: failure,
    });
    core.setText(draft, { refinement });
    core.setAttachments(files);
    core.showError(error, { briefly: true });
    return;
  }
  writeComposerDraft(directory, target, draft);
  setDraftAttachments(directory, target, files);
  storeRefinementDraft(directory, target, draft, refinement);
  const detail: RestoredSubmission = {
    directory,
    sessionID: target,
    draft,
    attachments,
    filePaths: mentions,
    error,
    workspaceFailure: failure,
    refinement,
  };
  // The page may still be loading the new conversation's view: the draft waits in storage, but the error would be lost.
  const offer = () => {
    sendPageEvent("ostrel:composer-restore-submission", detail);
    if (detail.isTaken) stopOffering();
  };
  const stopOffering = runForFrames(OFFER_FRAMES, offer, getFrameScheduler(core.timers));
}

function isNotice(value: unknown): value is ComposerNotice {
  return typeof value === "string" || (isPlainRecord(value) && typeof value["key"] === "string");
}

function isRestoredSubmission(value: unknown): value is RestoredSubmission {
  if (!isPlainRecord(value)) return false;
  const { directory, sessionID, draft, attachments, filePaths, error } = value;
  return (
    [directory, sessionID, draft].every((text) => typeof text === "string") &&
    isAttachmentList(attachments) &&
    Array.isArray(filePaths) &&
    filePaths.every((path) => typeof path === "string") &&
    isNotice(error)
  );
}

/** A submission of another composer that belongs here came back. */
export function takeRestoredSubmission(core: ComposerCore, detail: unknown): void {
  if (!isRestoredSubmission(detail) || detail.directory !== core.directory || detail.sessionID !== core.sessionID) {
    return;
  }
  detail.isTaken = true;
  const { draft, attachments, filePaths, error, workspaceFailure, refinement } = detail;
  const current = core.getSnapshot();
  core.update({
    starter: undefined,
    mentions: [...new Set([...filePaths, ...current.mentions])],
    workspaceFailure,
  });
  core.setText(draft, { refinement });
  core.setAttachments(mergeLocalAttachments(attachments, current.attachments));
  core.showError(error, { briefly: true });
}
