import type { AutoModeState } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { getLocale, translate, translateNotice } from "../../i18n/translate";

/** Errors of the permission level. Their texts are Chinese and are translated when they are shown. */

export class TrustModeLineageError extends Error {
  override readonly name = "TrustModeLineageError";

  constructor(sessionID: string) {
    super(`无法解析会话 ${sessionID} 的 Trust Mode 根会话`);
  }
}

export class TrustModeUnsupportedError extends Error {
  override readonly name = "TrustModeUnsupportedError";

  constructor({ status, version }: { readonly status?: number; readonly version?: string } = {}) {
    super(
      version
        ? `当前 Orvane Engine ${version} 未提供 Trust Mode（请更新到 feature/dev 最新提交或 3.3.10+）`
        : `当前 Orvane Engine 未提供 Trust Mode${status ? `（HTTP ${status}）` : ""}，请更新到 feature/dev 最新提交或 3.3.10+`,
    );
  }
}

export class TrustModeResponseError extends Error {
  override readonly name = "TrustModeResponseError";
  readonly status: number;

  constructor(status: number, detail?: string) {
    super(`Trust Mode 请求失败（HTTP ${status}${detail ? `: ${detail}` : ""}）`);
    this.status = status;
  }
}

/** `expected` is the state that was asked for. */
export function validateTrustReply(reply: unknown, expected?: boolean): AutoModeState {
  const { active, optIn, trust, trustOptIn } = isPlainRecord(reply) ? reply : {};
  if (typeof active !== "boolean" || typeof optIn !== "boolean") {
    throw new Error("Trust Mode 返回了无效的 auto mode 状态");
  }
  if (trust !== undefined && typeof trust !== "boolean") throw new Error("Trust Mode 返回了无效的 trust 状态");
  if (trustOptIn !== undefined && typeof trustOptIn !== "boolean") {
    throw new Error("Trust Mode 返回了无效的 trust opt-in 状态");
  }
  if (expected !== undefined && trust === undefined) throw new Error("Trust Mode 响应缺少 trust 状态，已拒绝应用");
  if (expected !== undefined && trust !== expected) {
    throw new Error(`Trust Mode 响应状态不一致（期望 ${expected ? "开启" : "关闭"}）`);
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
