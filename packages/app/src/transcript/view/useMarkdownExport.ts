import { sanitizeMarkdownFilename } from "@ostrel/protocol/text";
import { useCallback, useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import type { WorkspaceMode } from "../../state/activeSession";
import { compactionNoticeText, compactionPhaseLabel } from "../../thread/models/compaction";
import { exportConversationMarkdown } from "../../thread/models/exportMarkdown";
import { partsOf } from "../../thread/models/records";
import { useLatest } from "../../ui/layers";
import { saveMarkdownExport } from "../../util/bridge";
import type { ThreadModel } from "./useThreadModel";

type ExportNotice = Extract<MessageKey, `export.${string}`>;

export interface MarkdownExport {
  readonly exportMarkdown: (includeReasoning?: boolean) => Promise<void>;
  readonly canExport: () => boolean;
  /** What became of the last export. */
  readonly notice: ExportNotice | undefined;
}

/** Saves the whole conversation as a Markdown document. Only the main conversation offers it. */
export function useMarkdownExport(input: {
  readonly model: ThreadModel;
  readonly sessionID: string;
  readonly mode: WorkspaceMode;
  readonly workbench: boolean;
  readonly onAvailabilityChange: ((available: boolean) => void) | undefined;
}): MarkdownExport {
  const { model, sessionID, workbench, onAvailabilityChange } = input;
  const latest = useLatest(input);
  const runs = useRef(false);
  const [isRunning, setRunning] = useState(false);
  const [notice, setNotice] = useState<ExportNotice>();
  const hasSession = model.instance?.sessions.some(({ id }) => id === sessionID) === true;
  const isAvailable = workbench && model.hydrated && hasSession && !isRunning;
  const available = useLatest(isAvailable);

  useEffect(() => onAvailabilityChange?.(isAvailable), [onAvailabilityChange, isAvailable]);
  useEffect(() => () => onAvailabilityChange?.(false), [onAvailabilityChange]);

  const exportMarkdown = useCallback(
    async (includeReasoning = false) => {
      if (!available.current || runs.current) return;
      const { model: current, mode } = latest.current;
      const { incomplete, deferred = [] } = current.historyWindow;
      if (incomplete || deferred.length > 0) {
        setNotice("export.incomplete");
        return;
      }
      runs.current = true;
      setRunning(true);
      setNotice("export.saving");
      const title =
        current.instance?.sessions.find(({ id }) => id === latest.current.sessionID)?.title || "conversation";
      try {
        const { saved } = await saveMarkdownExport({
          defaultName: sanitizeMarkdownFilename(title),
          content: exportConversationMarkdown({
            title,
            messages: exportedMessages(current),
            revertMessageID: current.revertMessageID,
            retractedMessageID: current.retractedMessageID,
            includeReasoning: includeReasoning && mode === "code",
          }),
        });
        setNotice(saved ? "export.saved" : "export.cancelled");
      } catch {
        setNotice("export.failed");
      }
      runs.current = false;
      setRunning(false);
    },
    [available, latest],
  );
  return { exportMarkdown, canExport: useCallback(() => available.current, [available]), notice };
}

function exportedMessages({ conversationMessages, viewParts, notices, compaction }: ThreadModel) {
  return conversationMessages.map(({ id, role, time, summary, mode, agent }) => {
    const notice = notices.get(id);
    const phase = compaction.phases.get(id);
    const text = notice && (phase === "ready" ? compactionNoticeText(notice) : compactionPhaseLabel(phase));
    return {
      id,
      role,
      time,
      ...(role === "assistant" && summary !== undefined && { summary }),
      ...(mode !== undefined && { mode }),
      ...(agent !== undefined && { agent }),
      ...(text !== undefined && { compactionNotice: text }),
      parts: partsOf(viewParts, id),
    };
  });
}
