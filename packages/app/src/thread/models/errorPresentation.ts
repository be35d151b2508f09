import type { ModelErrorReason, PublicErrorMetadata, RecoveryAction } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import { chineseText, translate, translatePhrase } from "../../i18n/translate";
import { MODEL_RECOVERY_ACTIONS, normalizeModelErrorMetadata } from "../../util/engineErrors";
import { classifyDocumentError, type DocumentErrorKind } from "./documentErrors";
import { redactedHead } from "./redaction";

/** What to say of an error: in a line, in full, and what to do about it. Never with a secret. */
export interface ErrorPresentation {
  readonly summary: string;
  readonly detail?: string;
  readonly guidance?: string;
  /** In document mode. */
  readonly kind?: DocumentErrorKind;
  readonly truncated?: boolean;
}

/** Stored in place of a missing error text, whatever the language of the page. */
export const MISSING_ERROR_DETAIL = chineseText("shell.errorMissingDetail");
const SUMMARY_MAX_CHARS = 300;
/** Far more than anybody reads, and little enough to redact at once. */
const ERROR_MAX_CHARS = 65_536;

export function buildErrorPresentation(message: string, mode: "code" | "doc" = "code"): ErrorPresentation {
  if (message === MISSING_ERROR_DETAIL) return { summary: translate("shell.errorMissingDetail") };
  if (mode === "doc") {
    const { action, detail, ...classified } = classifyDocumentError(message);
    return { ...classified, guidance: action, detail: detail || translate("doc.thread.errorMissingDetail") };
  }
  const detail = redactErrorText(message);
  const line = summarizeErrorText(detail);
  const summary = line.length > SUMMARY_MAX_CHARS ? `${line.slice(0, SUMMARY_MAX_CHARS - 3)}...` : line;
  return { summary, ...(detail !== "" && detail !== summary && { detail }) };
}

export function redactErrorText(message: string): string {
  return redactedHead(message, ERROR_MAX_CHARS);
}

/** An error's text without secrets. In place of a missing one, a text in the language of the page. */
export function shownErrorText(message: string): string {
  return message === MISSING_ERROR_DETAIL ? translate("shell.errorMissingDetail") : redactErrorText(message);
}

/** The text on one line. */
export function joinErrorLines(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

const MODEL_UNAVAILABLE =
  /ProviderModelNotFound|model_service_error|\bmodel\s+(?:is\s+)?not\s+found\b|\bno\s+such\s+model\b/i;

function summarizeErrorText(text: string): string {
  if (MODEL_UNAVAILABLE.test(text)) return translate("conversation.modelUnavailable");
  if (/provider stream stalled/i.test(text)) return translate("conversation.modelInterrupted");
  return joinErrorLines(text) || translate("conversation.replyIncomplete");
}

// Guidance

/** What the turn's own background tasks do, as far as it is known. */
export type BackgroundState = "running" | "unknown" | undefined;

const INPUT_GUIDANCE: Readonly<Partial<Record<ModelErrorReason, MessageKey>>> = {
  unsupported_image_format: "conversation.guidance.image",
  invalid_image_data: "conversation.guidance.image",
  image_limits_exceeded: "conversation.guidance.imageLimits",
  context_window_exceeded: "conversation.guidance.context",
  request_body_too_large: "conversation.guidance.context",
  attachment_unavailable: "conversation.guidance.attachment",
  attachment_url_expired: "conversation.guidance.attachment",
};

/** What the user can do, or what the engine is doing. Nothing when the engine has named no action. */
export function publicErrorGuidance(metadata: unknown, backgroundState?: BackgroundState): string | undefined {
  const key = guidanceKey(normalizeModelErrorMetadata(metadata) ?? {}, backgroundState);
  return key && translate(key);
}

function guidanceKey(error: PublicErrorMetadata, backgroundState: BackgroundState): MessageKey | undefined {
  const { action, reason, recoveryAction } = error;
  if (error.recovery === "continuing") {
    const recovering = MODEL_RECOVERY_ACTIONS.find((known) => known === (recoveryAction ?? action));
    return recovering ? `conversation.recoveryDescription.${recovering}` : "conversation.guidance.continuing";
  }
  switch (action) {
    case "retry":
      return "conversation.guidance.retry";
    case "stop":
      if (backgroundState === "running") return "conversation.guidance.backgroundRunning";
      return backgroundState === "unknown" ? "conversation.guidance.backgroundUnknown" : "conversation.guidance.stop";
    case "check_result":
      return "conversation.guidance.checkResult";
    case "wait_existing_request":
      return "conversation.guidance.waitRequest";
    case "resume_from_output":
      return "conversation.guidance.resumeOutput";
    case "restore_state":
      return "conversation.guidance.restoreState";
    case "fix_input":
      return (reason && INPUT_GUIDANCE[reason]) ?? "conversation.guidance.input";
    default:
      return undefined;
  }
}

// Recovery

export type ShownRecoveryAction = RecoveryAction | "unknown";

export function normalizeRecoveryAction(action: unknown): ShownRecoveryAction | undefined {
  if (action === undefined || action === null) return undefined;
  return MODEL_RECOVERY_ACTIONS.find((known) => known === action) ?? "unknown";
}

export function recoveryStatusText(action: ShownRecoveryAction): string {
  if (action === "unknown") return translate("conversation.recoveryWaiting");
  return translate("conversation.recovering", { action: translate(`conversation.recovery.${action}`) });
}

export function recoveryActionDescription(action: ShownRecoveryAction): string {
  return translate(`conversation.recoveryDescription.${action}`);
}

/** How the turn of an error goes on. */
export type TurnDisposition = "retrying" | "continuing" | "confirming";

const DISPOSITION_PHRASES: Readonly<Record<TurnDisposition, string>> = {
  retrying: "上次尝试中断，正在重试",
  continuing: "此前尝试中断，当前仍在继续处理",
  confirming: "本次尝试中断，会话状态待确认",
};

export function turnDiagnosticStateText(disposition: TurnDisposition): string {
  return translatePhrase(DISPOSITION_PHRASES[disposition]);
}

// Trace ids

export function validTraceId(value: unknown): string | undefined {
  return typeof value === "string" && /^(?!0{32})[0-9a-f]{32}$/.test(value) ? value : undefined;
}

export async function copyTraceId(
  traceID: unknown,
  clipboard: Pick<Clipboard, "writeText"> | undefined,
): Promise<boolean> {
  const valid = validTraceId(traceID);
  if (!valid || !clipboard) return false;
  try {
    await clipboard.writeText(valid);
    return true;
  } catch {
    return false;
  }
}
