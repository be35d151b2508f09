import type { MessageKey } from "../../i18n/catalogue";
import { getLocale, translate, translateDynamic } from "../../i18n/translate";
import type { ReadSource } from "../../thread/models/references";

/** One call as one line: how it went, what was done, and with what. */

export interface WorkspacePreviewRequest {
  readonly rawTarget: string;
  readonly sourceMessageID?: string | undefined;
  readonly readSource?: ReadSource | undefined;
}

export interface RoutineRowPresentation {
  /** For screen readers only: a row without another sign is done, and a call that waits has a card that says so. */
  readonly lead?: string | undefined;
  readonly prefix: string;
  readonly target?: string | undefined;
  /** The target is a file that can be opened. */
  readonly previewTarget?: WorkspacePreviewRequest | undefined;
  readonly suffix?: string | undefined;
}

export function routinePresentationText(presentation: RoutineRowPresentation): string {
  const { lead = "", prefix, target, suffix = "" } = presentation;
  return lead + [prefix, target].filter(Boolean).join(" ") + suffix;
}

/** Without the words that are for screen readers only. */
export function shownRowText(presentation: RoutineRowPresentation): string {
  return routinePresentationText({ ...presentation, lead: undefined });
}

/** "a.ts and others (2 files)"; nothing without a file. */
export function nameFiles(files: readonly string[]): string | undefined {
  const [name = "", ...others] = files;
  return others.length === 0 ? name || undefined : translate("conversation.tool.namedFiles", { name, n: files.length });
}

const ACTION_STATUS_KEYS: Partial<Record<string, MessageKey>> = {
  running: "conversation.actionRunning",
  pending: "conversation.actionPending",
  "waiting-approval": "conversation.actionPending",
  completed: "conversation.actionCompleted",
  error: "conversation.actionFailed",
  interrupted: "conversation.actionInterrupted",
  killed: "conversation.actionInterrupted",
};

/** The words of a status that stand before and after an action. */
function wordsAround(status: string, action: string): readonly [before: string, after: string] {
  const key = ACTION_STATUS_KEYS[status];
  if (!key) return ["", ""];
  const [before = "", after = ""] = translateDynamic(key, { action: "\0" }).split("\0");
  if (getLocale() === "en") return [before, after];
  // Between Chinese and Latin words stands a blank.
  return [
    before && /^[\da-z]/i.test(action) ? `${before} ` : before,
    after && /[\da-z]$/i.test(action) ? ` ${after}` : after,
  ];
}

export function actionStatusText(status: string, action: string): string {
  const [before, after] = wordsAround(status, action);
  return before + action + after;
}

export function actionWords(status: string, action: string): { readonly lead?: string; readonly prefix: string } {
  const [before, after] = wordsAround(status, action);
  const isToldElsewhere = status === "completed" || status === "waiting-approval";
  return isToldElsewhere ? { lead: before, prefix: action + after } : { prefix: before + action + after };
}
