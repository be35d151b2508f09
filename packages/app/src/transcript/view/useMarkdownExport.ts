import type { MessageInfo } from "@ostrel/protocol/engine";
import { sanitizeMarkdownFilename } from "@ostrel/protocol/text";
import { useCallback, useEffect } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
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
import { useLatest, useStoreValue } from "../../ui/hooks";
import { saveMarkdownExport } from "../../util/bridge";
import { directorySessionKey } from "../../util/ids";
import { createStore, perOwner } from "../../util/store";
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
  readonly isMain: boolean;
  readonly onAvailabilityChange: ((available: boolean) => void) | undefined;
}

type ExportNotices = ReadonlyMap<string, ExportNotice>;

/**
 * The result of each conversation's last export. An export goes on when the user leaves the conversation: its result is
 * shown when he comes back.
 */
const exportNotices = perOwner((_runtime: EngineRuntime) => createStore<ExportNotices>(new Map()));

/** Saves the whole conversation as a Markdown document. Only the main conversation offers it. */
export function useMarkdownExport(input: MarkdownExportInput): MarkdownExport {
  const { model, directory, sessionID, isMain, onAvailabilityChange } = input;
  const runtime = useRuntime();
  const latest = useLatest(input);
  const notices = exportNotices(runtime);
  const key = directorySessionKey(directory, sessionID);
  const notice = useStoreValue(notices).get(key);
  const hasSession = model.instance?.sessions.some(({ id }) => id === sessionID) === true;
  const isAvailable = isMain && model.hydrated && hasSession && notice !== "export.saving";
  const available = useLatest(isAvailable);

  useEffect(() => onAvailabilityChange?.(isAvailable), [onAvailabilityChange, isAvailable]);
  useEffect(() => () => onAvailabilityChange?.(false), [onAvailabilityChange]);
  useEffect(
    () => () => {
      const told = notices.getSnapshot();
      if (told.get(key) !== "export.saving") notices.set(new Map([...told].filter(([each]) => each !== key)));
    },
    [notices, key],
  );

  const exportMarkdown = useCallback(
    async (includeReasoning = false) => {
      const tell = (next: ExportNotice) => notices.update((all) => new Map(all).set(key, next));
      if (!available.current || notices.getSnapshot().get(key) === "export.saving") return;
      tell("export.saving");
      if (getHistoryWindowState(directory, sessionID).hasOlder) {
        // The state of the history, which is read next, tells what couldn't be loaded.
        await runtime.actions.loadAllSessionMessages(directory, sessionID).catch(() => {});
      }
      const { hasOlder, incomplete, deferred = [] } = getHistoryWindowState(directory, sessionID);
      const isWhole = !hasOlder && !incomplete && deferred.length === 0;
      const instance = runtime.store.get().instances[directory];
      tell(isWhole ? await save(latest.current, instance, includeReasoning) : "export.incomplete");
    },
    [available, latest, notices, key, directory, sessionID, runtime],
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
