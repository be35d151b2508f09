import { isPlainRecord } from "@ostrel/protocol/records";
import { makeMessageDescriptor } from "../../i18n/translate";
import { type ComposerAttachment, mergeLocalAttachments } from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import { directorySessionKey } from "../../util/ids";
import { sendPageEvent } from "../../util/pageEvents";
import type { ComposerNotice } from "../composerModel";
import type { WorkspaceSendFailure } from "../knowledge/bridge";
import { storeRefinementDraft } from "../spec/refinementDraft";
import {
  captureComposerSnapshot,
  fillComposerDraft,
  getDraftAttachments,
  isAttachmentList,
  joinDrafts,
  readComposerDraft,
  readStoredAttachments,
  setDraftAttachments,
  writeComposerDraft,
} from "./composerDraft";

/** What a composer has sent and gets back: it goes before whatever the draft holds by now. */
export interface ReturnedDraft {
  readonly directory: string;
  readonly sessionID: string;
  readonly draft: string;
  readonly attachments: readonly ComposerAttachment[];
  /** Of the files that the text mentions. */
  readonly filePaths: readonly string[];
  readonly refinement?: SpecAction | undefined;
  /** Why it came back. */
  readonly error?: ComposerNotice | undefined;
  readonly workspaceFailure?: WorkspaceSendFailure | undefined;
  /** Written by the composer that takes it. */
  isTaken?: true;
}

export type ReturnReason = Pick<ReturnedDraft, "error" | "workspaceFailure">;

/** Reasons that no composer has shown yet: the user has gone elsewhere. */
const untold = new Map<string, ReturnReason>();

export function returnDraft(returned: ReturnedDraft): void {
  const detail = { ...returned };
  sendPageEvent("ostrel:composer-restore-submission", detail);
  if (detail.isTaken) return;
  const { directory, sessionID, refinement, error, workspaceFailure } = returned;
  const text = joinDrafts(returned.draft, readComposerDraft(directory, sessionID));
  writeComposerDraft(directory, sessionID, text);
  storeRefinementDraft(directory, sessionID, text, refinement);
  if (returned.attachments.length > 0) {
    // The draft may have stored attachments that this page hasn't read yet, and that would be written over.
    void readStoredAttachments(directory, sessionID).then((attachments) => {
      if (attachments.length > 0) returnDraft({ directory, sessionID, draft: "", attachments, filePaths: [] });
    });
    const added = getDraftAttachments(directory, sessionID);
    setDraftAttachments(directory, sessionID, mergeLocalAttachments(returned.attachments, added));
  }
  if (error || workspaceFailure) untold.set(directorySessionKey(directory, sessionID), { error, workspaceFailure });
}

/** Moves the unsent draft of a deleted conversation to the start of a new one. */
export function rescueDraft(directory: string, sessionID: string): void {
  const { text, attachments } = captureComposerSnapshot(directory, sessionID);
  if (text === "" && attachments.length === 0) return;
  const error = makeMessageDescriptor("composer.conversationGone");
  returnDraft({ directory, sessionID: "", draft: text, attachments, filePaths: [], error });
  fillComposerDraft(directory, sessionID, "", []);
}

/** Gives the reason, once, to the composer that shows the conversation next. */
export function takeReturnReason(directory: string, sessionID: string): ReturnReason | undefined {
  const key = directorySessionKey(directory, sessionID);
  const reason = untold.get(key);
  untold.delete(key);
  return reason;
}

function isNotice(value: unknown): value is ComposerNotice {
  return typeof value === "string" || (isPlainRecord(value) && typeof value["key"] === "string");
}

export function isReturnedDraft(value: unknown): value is ReturnedDraft {
  if (!isPlainRecord(value)) return false;
  const { directory, sessionID, draft, attachments, filePaths, error } = value;
  return (
    [directory, sessionID, draft].every((text) => typeof text === "string") &&
    isAttachmentList(attachments) &&
    Array.isArray(filePaths) &&
    filePaths.every((path) => typeof path === "string") &&
    (error === undefined || isNotice(error))
  );
}
