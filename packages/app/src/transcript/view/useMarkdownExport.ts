import type { MessageInfo } from "@ostrel/protocol/engine";
import { sanitizeMarkdownFilename } from "@ostrel/protocol/text";
import { useCallback, useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { getHistoryWindowState } from "../../runtime/history/historyWindows";
import { useRuntime } from "../../runtime/provider/hooks";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { WorkspaceMode } from "../../state/activeSession";
import {
  compactionNotices,
  compactionNoticeText,
  compactionPhaseLabel,
  compactionTurnPhases,
} from "../../thread/models/compaction";
import { type ExportMessage, exportConversationMarkdown } from "../../thread/models/exportMarkdown";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { useLatest } from "../../ui/layers";
import { saveMarkdownExport } from "../../util/bridge";
import { dropFailedCompactionSummaries } from "../timeline/messages";
import type { ThreadModel } from "./useThreadModel";

type ExportNotice = Extract<MessageKey, `export.${string}`>;

export interface MarkdownExport {
  readonly exportMarkdown: (includeReasoning?: boolean) => Promise<void>;
  readonly canExport: () => boolean;
  /** What became of the last export. */
  readonly notice: ExportNotice | undefined;
}

interface MarkdownExportInput {
  readonly model: ThreadModel;
  readonly directory: string;
  readonly sessionID: string;
  readonly mode: WorkspaceMode;
  readonly workbench: boolean;
  readonly onAvailabilityChange: ((available: boolean) => void) | undefined;
}

/** Saves the whole conversation as a Markdown document. Only the main conversation offers it. */
export function useMarkdownExport(input: MarkdownExportInput): MarkdownExport {
  const { model, sessionID, workbench, onAvailabilityChange } = input;
  const { actions, store } = useRuntime();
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
      runs.current = true;
      setRunning(true);
      setNotice("export.saving");
      const { directory, sessionID: exported } = latest.current;
      if (getHistoryWindowState(directory, exported).hasOlder) {
        // The state of the history tells what is still missing.
        await actions.loadAllSessionMessages(directory, exported).catch(() => {});
      }
      const { hasOlder, incomplete, deferred = [] } = getHistoryWindowState(directory, exported);
      const isWhole = !hasOlder && !incomplete && deferred.length === 0;
      setNotice(
        isWhole ? await save(latest.current, store.get().instances[directory], includeReasoning) : "export.incomplete",
      );
      runs.current = false;
      setRunning(false);
    },
    [available, latest, actions, store],
  );
  return { exportMarkdown, canExport: useCallback(() => available.current, [available]), notice };
}

async function save(
  { model, sessionID, mode }: MarkdownExportInput,
  instance: EngineInstance | undefined,
  includeReasoning: boolean,
): Promise<ExportNotice> {
  const title = instance?.sessions.find(({ id }) => id === sessionID)?.title || "conversation";
  try {
    const { saved } = await saveMarkdownExport({
      defaultName: sanitizeMarkdownFilename(title),
      content: exportConversationMarkdown({
        title,
        messages: exportedMessages(instance?.messages[sessionID] ?? [], instance?.parts ?? {}, model),
        revertMessageID: model.revertMessageID,
        retractedMessageID: model.retractedMessageID,
        includeReasoning: includeReasoning && mode === "code",
      }),
    });
    return saved ? "export.saved" : "export.cancelled";
  } catch {
    return "export.failed";
  }
}

/** What the store holds now: the view may not have rendered since older messages came in. */
function exportedMessages(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  { status, stopping, outcome }: ThreadModel,
): ExportMessage[] {
  const notices = compactionNotices(messages, parts);
  const { phases } = compactionTurnPhases({
    messages,
    parts,
    status,
    stopped: stopping,
    failed: outcome.outcome === "failed",
  });
  return dropFailedCompactionSummaries(messages).map(({ id, role, time, summary, mode, agent }) => {
    const notice = notices.get(id);
    const phase = phases.get(id);
    const text = notice && (phase === "ready" ? compactionNoticeText(notice) : compactionPhaseLabel(phase));
    return {
      id,
      role,
      time,
      ...(role === "assistant" && summary !== undefined && { summary }),
      ...(mode !== undefined && { mode }),
      ...(agent !== undefined && { agent }),
      ...(text !== undefined && { compactionNotice: text }),
      parts: partsOf(parts, id),
    };
  });
}
