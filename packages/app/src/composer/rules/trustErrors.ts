import type { AutoModeState } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { chineseText, getLocale, translate, translateNotice } from "../../i18n/translate";
import type { ApiResponseError } from "../../util/engineHttp";

/** Errors of the permission level. Their texts are Chinese and are translated when they are shown. */

export class TrustModeLineageError extends Error {
  override readonly name = "TrustModeLineageError";

  constructor(sessionID: string) {
    super(chineseText("conversation.trust.lineage", { id: sessionID }));
  }
}

export class TrustModeUnsupportedError extends Error {
  override readonly name = "TrustModeUnsupportedError";

  constructor(cause: ApiResponseError) {
    super(chineseText("conversation.trust.unsupported", { status: `（HTTP ${cause.status}）` }), { cause });
  }
}

export class TrustModeResponseError extends Error {
  override readonly name = "TrustModeResponseError";

  constructor(cause: ApiResponseError) {
    const { status, detail } = cause;
    super(chineseText("conversation.trust.response", { status, detail: detail ? `: ${detail}` : "" }), { cause });
  }
}

/** `expected` is the state that was asked for. */
export function validateTrustReply(reply: unknown, expected?: boolean): AutoModeState {
  const { active, optIn, trust, trustOptIn } = isPlainRecord(reply) ? reply : {};
  if (typeof active !== "boolean" || typeof optIn !== "boolean") {
    throw new Error(chineseText("conversation.notice.trustAuto"));
  }
  if (trust !== undefined && typeof trust !== "boolean") throw new Error(chineseText("conversation.notice.trustState"));
  if (trustOptIn !== undefined && typeof trustOptIn !== "boolean") {
    throw new Error(chineseText("conversation.notice.trustOptIn"));
  }
  if (expected !== undefined && trust === undefined) throw new Error(chineseText("conversation.notice.trustMissing"));
  if (expected !== undefined && trust !== expected) {
    throw new Error(
      chineseText(expected ? "conversation.notice.trustExpectedOn" : "conversation.notice.trustExpectedOff"),
    );
  }
  return { active, optIn, ...(trust !== undefined && { trust }), ...(trustOptIn !== undefined && { trustOptIn }) };
}

export function translateTrustError(text: string): string {
  if (getLocale() !== "en") return text;
  const version = /^当前 Orvane Engine (\S+) 未提供 Trust Mode（请更新/.exec(text)?.[1];
  if (version) return translate("conversation.trust.version", { version });
  const unsupported = /^当前 Orvane Engine 未提供 Trust Mode(?:（HTTP (\d+)）)?，/.exec(text);
  if (unsupported) {
    return translate("conversation.trust.unsupported", { status: unsupported[1] ? ` (HTTP ${unsupported[1]})` : "" });
  }
  const id = /^无法解析会话 (.+) 的 Trust Mode 根会话$/.exec(text)?.[1];
  if (id) return translate("conversation.trust.lineage", { id });
  const [, status, detail = ""] = /^Trust Mode 请求失败（HTTP (\d+)(.*)）$/s.exec(text) ?? [];
  return status ? translate("conversation.trust.response", { status, detail }) : translateNotice(text);
}
