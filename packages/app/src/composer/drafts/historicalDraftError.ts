import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { mayHaveHappened } from "../../util/engineHttp";

const REASON_KEYS = {
  attachment: "revert.attachmentError",
  limit: "revert.limitError",
  storage: "revert.saveError",
  pending: "revert.pendingInput",
  busy: "revert.busy",
} as const satisfies Record<string, MessageKey>;

export type HistoricalDraftErrorReason = keyof typeof REASON_KEYS;

export class HistoricalDraftError extends Error {
  override readonly name = "HistoricalDraftError";
  readonly reason: HistoricalDraftErrorReason;

  constructor(reason: HistoricalDraftErrorReason) {
    super(`Historical draft: ${reason}`);
    this.reason = reason;
  }
}

export function historicalDraftErrorMessage(error: unknown): string {
  return translate(error instanceof HistoricalDraftError ? REASON_KEYS[error.reason] : "revert.failed");
}

const UNCONFIRMED = "未能确认撤回结果，已保留原输入。请先检查会话，不要重复发送。";
const RETRACT_TEXTS = {
  conflict: "模型已开始处理，未撤回本次发送。需要停止时，请使用停止按钮。",
  not_found: "这条消息已不在可撤回状态，正在刷新会话。",
  remove_failed: UNCONFIRMED,
  unknown: UNCONFIRMED,
} as const;
export type PromptRetractReason = keyof typeof RETRACT_TEXTS;

/** The engine has clearly said no, or wasn't asked: the message still stands, so its copy isn't needed. */
export function isSurelyRefused(error: unknown): boolean {
  if (!(error instanceof PromptRetractError)) return !mayHaveHappened(error);
  return error.reason === "conflict" || error.reason === "not_found";
}

/** The engine didn't give a message back. Only with "conflict" it is certain that it still has it. */
export class PromptRetractError extends Error {
  override readonly name = "PromptRetractError";
  readonly reason: PromptRetractReason;

  constructor(reason: PromptRetractReason) {
    super(RETRACT_TEXTS[reason]);
    this.reason = reason;
  }
}
