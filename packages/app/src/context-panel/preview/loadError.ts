import type { MessageKey } from "../../i18n/catalogue";
import { requestFailureText } from "../../i18n/requestFailures";
import { type MessageDescriptor, makeMessageDescriptor, translate } from "../../i18n/translate";
import { EngineError, isGone } from "../../util/engineHttp";

/** Why a file can't be shown, as a text that follows the language of the page. */
export class PreviewLoadError extends Error {
  override readonly name = "PreviewLoadError";
  readonly displayMessage: MessageDescriptor;

  constructor(key: MessageKey) {
    super(key);
    this.displayMessage = makeMessageDescriptor(key);
  }
}

const MISSING = /file not found|missing-file|not-a-file|enoent/i;
const REFUSED = /not-granted|refused/i;

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message.trim() : "";
}

/** The file is gone, or this window may not read it. */
export function isMissingOrRefusedError(error: unknown): boolean {
  if (error instanceof PreviewLoadError) return error.message === "preview.fileMissing";
  const message = messageOf(error);
  return MISSING.test(message) || REFUSED.test(message);
}

/** Tells nothing about the file: the engine can't be reached, for example. */
export function isPassingError(error: unknown): boolean {
  if (error instanceof PreviewLoadError) return error.message === "wb.attachment.unavailable";
  return error instanceof EngineError && !isGone(error);
}

export function previewErrorMessage(error: unknown): string | MessageDescriptor {
  if (error instanceof PreviewLoadError) return error.displayMessage;
  const message = messageOf(error);
  if (MISSING.test(message)) return makeMessageDescriptor("preview.fileMissing");
  // The grant for a file from elsewhere ends when another file takes its place, or with a look at another project.
  if (/not-granted/.test(message)) return makeMessageDescriptor("wb.attachment.stale");
  if (error instanceof EngineError) return requestFailureText(error, translate("preview.loadFailed"));
  return message || makeMessageDescriptor("preview.loadFailed");
}

/** The host names its reasons inside the message of the error. The first that fits counts. */
const HOST_REASONS: readonly (readonly [RegExp, MessageKey])[] = [
  [/unavailable/, "wb.attachment.unavailable"],
  [/missing/, "wb.attachment.missing"],
  [/permission-denied|EACCES|EPERM/, "wb.attachment.permission"],
  [/too-large/, "preview.tooLarge"],
  [/stale/, "wb.attachment.stale"],
];

/** A failed read through the host, in words for the user. */
export function hostReadError(error: unknown): unknown {
  const message = messageOf(error);
  const known = HOST_REASONS.find(([pattern]) => pattern.test(message));
  if (known) return new PreviewLoadError(known[1]);
  return isMissingOrRefusedError(error) ? error : new PreviewLoadError("preview.loadFailed");
}
