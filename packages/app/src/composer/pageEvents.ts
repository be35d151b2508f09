import { isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../i18n/translate";
import {
  type ComposerAttachment,
  limitLocalAttachments,
  MAX_COMPOSER_ATTACHMENTS,
  MAX_INLINE_ATTACHMENT_BYTES,
  MAX_INLINE_IMAGE_BYTES,
  mergeLocalAttachments,
} from "../thread/models/attachments";
import { onPageEvent, type PageEventName } from "../util/pageEvents";
import { onStorageChange } from "../util/storage";
import type { ComposerCore } from "./composerCore";
import {
  appendParagraph,
  appendParagraphOnce,
  type ComposerSnapshot,
  joinDrafts,
  onComposerFill,
} from "./drafts/composerDraft";
import { isReturnedDraft } from "./drafts/returnedDraft";
import { addWorkspaceFile } from "./files/intake";
import { readComposerFileAttachmentRequest } from "./files/workspaceFiles";
import { composerPrefsKey, isSameComposerPrefs, readComposerPrefs } from "./rules/preferences";
import { watchSpecMode } from "./spec/watchSpecMode";
import { answerSpecPrepare, answerSpecSubmit } from "./specEvents";
import type { SubmissionParts } from "./submission/checks";

/** Other views reach a composer through these events; it answers by writing into their details. */

type Detail = Record<string, unknown>;

const MAX_ANNOTATION_CHARS = 12_000;
const MAX_REFERENCE_PROMPT_CHARS = 16_000;

/** A text put into the draft by another view: the user goes on from its end. */
function takeText(core: ComposerCore, text: string, keepsStarter = false): void {
  core.update({ completion: undefined, ...(!keepsStarter && { starter: undefined }) });
  core.setText(text);
  core.focusField();
}

function answerSnapshot(core: ComposerCore, detail: Detail): void {
  const { text, attachments, revision, pendingIntake } = core.getSnapshot();
  const pending = pendingIntake > 0 || core.isSubmitting();
  const snapshot: ComposerSnapshot = { text, attachments: [...attachments], pending, revision };
  detail["snapshot"] = snapshot;
}

/** A picture of the marked element, if it is valid and the draft has room for it. */
function readAnnotationPicture(core: ComposerCore, value: unknown): ComposerAttachment | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { id, name, url, mime, size } = value;
  const { attachments } = core.getSnapshot();
  const inlineBytes = attachments.reduce((total, each) => total + (each.path ? 0 : (each.size ?? 0)), 0);
  const isValid =
    typeof id === "string" &&
    typeof name === "string" &&
    typeof url === "string" &&
    url.length <= (MAX_INLINE_IMAGE_BYTES * 4) / 3 + 100 &&
    /^data:image\/jpeg;base64,[A-Za-z0-9+/]+=*$/.test(url) &&
    mime === "image/jpeg" &&
    typeof size === "number" &&
    size >= 0 &&
    size <= MAX_INLINE_IMAGE_BYTES &&
    attachments.length < MAX_COMPOSER_ATTACHMENTS &&
    inlineBytes + size <= MAX_INLINE_ATTACHMENT_BYTES;
  return isValid ? { id, name, url, previewUrl: url, mime, size } : undefined;
}

function takeAnnotation(core: ComposerCore, detail: Detail): void {
  const { text, attachment } = detail;
  const { pendingIntake, attachments, text: draft } = core.getSnapshot();
  const isFree = !core.inputs().props.readOnly && pendingIntake === 0;
  if (!isFree || core.sessionID === "" || typeof text !== "string" || text.length > MAX_ANNOTATION_CHARS) return;
  const picture = readAnnotationPicture(core, attachment);
  if (attachment !== undefined && !picture) return;
  if (picture) core.setAttachments([...attachments, picture]);
  takeText(core, appendParagraph(draft, text));
  detail["accepted"] = true;
}

function takeKnowledgeReference(core: ComposerCore, detail: Detail): void {
  const { prompt } = detail;
  const isFree = core.inputs().props.mode !== "doc" && /^ses_[A-Za-z0-9]+$/.test(core.sessionID);
  if (!isFree || !isNonBlankText(prompt) || prompt.length > MAX_REFERENCE_PROMPT_CHARS) return;
  takeText(core, appendParagraphOnce(core.getSnapshot().text, prompt));
  core.showLocalNotice(chineseText("conversation.notice.reference"));
  detail["accepted"] = true;
}

/** Takes back a draft that was sent by this composer, or by an earlier one of the same conversation. */
function takeReturnedDraft(core: ComposerCore, returned: Detail): void {
  if (!isReturnedDraft(returned)) return;
  returned.isTaken = true;
  const { draft, attachments, filePaths, error, workspaceFailure, refinement } = returned;
  const current = core.getSnapshot();
  for (const path of filePaths) core.chosenFiles.add(path);
  core.update({ completion: undefined, starter: undefined, workspaceFailure });
  core.setText(joinDrafts(draft, current.text), { refinement });
  core.setAttachments(mergeLocalAttachments(attachments, current.attachments));
  if (error) core.showError(error, { briefly: true });
}

/** The next proposal takes the place of the last one, as long as the user hasn't changed that. */
function withStarter(text: string, prompt: string, previous: string | undefined): string {
  if (previous !== undefined && text === previous) return prompt;
  if (previous !== undefined && text.startsWith(`${previous}\n\n`)) return prompt + text.slice(previous.length);
  if (text.startsWith(prompt)) return text;
  return text === "" ? prompt : `${prompt}\n\n${text}`;
}

function takeStarter(core: ComposerCore, detail: Detail): void {
  const { prompt } = detail;
  const { mode, busy } = core.inputs().props;
  if (mode === "doc" || busy || !isNonBlankText(prompt)) return;
  const { text, starter } = core.getSnapshot();
  const next = withStarter(text, prompt, starter);
  if (next !== text) {
    takeText(core, next);
    core.update({ starter: prompt });
  } else {
    takeText(core, next, true);
  }
}

export function listenToComposerEvents(parts: SubmissionParts): () => void {
  const { core, intents } = parts;
  /** Events for this conversation, while its composer is on show. */
  const onOwn = (name: PageEventName, handle: (detail: Detail) => void) =>
    onPageEvent(name, (detail) => {
      if (!isPlainRecord(detail) || !core.isShown()) return;
      if (detail["directory"] === core.directory && detail["sessionID"] === core.sessionID) handle(detail);
    });
  const followPrefs = () => {
    const prefs = readComposerPrefs(core.sessionID);
    if (!isSameComposerPrefs(prefs, core.getSnapshot().prefs)) core.update({ prefs });
  };

  const stops = [
    onComposerFill(({ sessionID, directory, text, attachments }) => {
      if (!core.isShown() || sessionID !== core.sessionID || (directory ?? core.directory) !== core.directory) return;
      if (attachments) core.setAttachments(limitLocalAttachments(attachments));
      takeText(core, text);
    }),
    onOwn("ostrel:composer-snapshot", (detail) => answerSnapshot(core, detail)),
    onOwn("ostrel:composer-restore-submission", (detail) => takeReturnedDraft(core, detail)),
    onOwn("ostrel:composer-file-attachment", (detail) => {
      const request = readComposerFileAttachmentRequest(detail);
      if (request && request.result === undefined) request.result = addWorkspaceFile(core, request.file);
    }),
    onOwn("ostrel:browser-annotation-draft", (detail) => takeAnnotation(core, detail)),
    onOwn("ostrel:knowledge-reference-draft", (detail) => takeKnowledgeReference(core, detail)),
    onOwn("ostrel:composer-starter", (detail) => takeStarter(core, detail)),
    onOwn("ostrel:spec-prepare-action", (detail) => answerSpecPrepare(parts, detail)),
    onOwn("ostrel:spec-submit-action", (detail) => answerSpecSubmit(parts, detail)),
    onOwn("ostrel:goal-draft-changed", ({ enabled }) => core.update({ goalDraft: enabled === true })),
    onPageEvent("ostrel:prefs-changed", (detail) => {
      if (isPlainRecord(detail) && detail["sessionID"] === core.sessionID) followPrefs();
    }),
    // A conversation has one model and one mode, in whichever window they were chosen.
    onStorageChange((key) => {
      if (core.sessionID !== "" && key === composerPrefsKey(core.sessionID)) followPrefs();
    }),
    core.sessionID === "" ? () => {} : watchSpecMode(core, () => intents.switchTo("build", { focus: false })),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
