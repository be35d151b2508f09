import type { KnowledgeAccountSummary } from "@ostrel/protocol/knowledge";
import { getLocale, translate } from "../../i18n/translate";

export function formatLocalTime(time: number): string {
  return new Date(time).toLocaleString(getLocale(), { dateStyle: "medium", timeStyle: "short" });
}

/** How the account stands, in a few words. */
export function knowledgeAccountStatusText(summary: KnowledgeAccountSummary | undefined): string {
  if (!summary) return translate("ws.knowledge.accountLoading");
  switch (summary.configuration) {
    case "storage_locked":
      return translate("ws.knowledge.locked");
    case "authorization_required":
      return translate("ws.knowledge.authorization");
    case "storage_unavailable":
      return translate("ws.knowledge.storageUnavailable");
    case "credential_invalid":
      return translate("ws.knowledge.reconnect");
    case "none":
      return translate("ws.knowledge.noToken");
    case "saved":
      break;
  }
  const { profile, lastCheck } = summary;
  if (!profile) return translate("ws.knowledge.uncheckedToken");
  if (!lastCheck) return translate("ws.knowledge.uncheckedAccount");
  return lastCheck.outcome === "passed"
    ? translate("ws.knowledge.passedAt", { date: formatLocalTime(lastCheck.checkedAt) })
    : translate("ws.knowledge.checkFailed");
}
