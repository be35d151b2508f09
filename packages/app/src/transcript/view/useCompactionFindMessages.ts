import { useLayoutEffect } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { FindMessage } from "../../thread/find/findText";
import { compactionNoticeText, compactionPhaseLabel } from "../../thread/models/compaction";
import { useSameWhileEqual } from "../../ui/useKeyed";
import type { ThreadModel } from "./useThreadModel";

export type ReportFindMessages = (report: {
  readonly directory: string;
  readonly sessionID: string;
  readonly messages: readonly FindMessage[];
}) => void;

/** Tells the host what the rows of compactions say, so that conversation find knows it too. */
export function useCompactionFindMessages(
  model: ThreadModel,
  directory: string,
  sessionID: string,
  report: ReportFindMessages | undefined,
): void {
  useLocale();
  const messages = useSameWhileEqual(report ? findMessages(model) : []);
  useLayoutEffect(() => {
    report?.({ directory, sessionID, messages });
  }, [report, directory, sessionID, messages]);
  useLayoutEffect(() => () => report?.({ directory, sessionID, messages: [] }), [report, directory, sessionID]);
}

function findMessages({ compactionRows, compaction, notices, errors }: ThreadModel): FindMessage[] {
  return compactionRows.flatMap(({ message }): FindMessage[] => {
    const { id, role, parentID = "" } = message;
    const phase = compaction.phases.get(id) ?? "pending";
    if (role === "user") return [{ id, role, text: compactionPhaseLabel(phase) }];
    if (phase === "working") {
      return errors.failedTurnIDs.has(parentID) ? [] : [{ id, role, text: translate("compaction.working") }];
    }
    const notice = notices.get(id) ?? { auto: false, noticeKey: "compaction.manualNotice" as const };
    return [{ id, role, text: phase === "ready" ? compactionNoticeText(notice) : compactionPhaseLabel(phase) }];
  });
}
