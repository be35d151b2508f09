import type { MessageInfo } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import type { TimelineItem } from "../../session/actions/capabilityClient";
import { joinTextParts } from "../../thread/models/displayItems";
import { questionAnswerSummaryText } from "../../thread/models/questionAnswers";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { visibleMessagesAtRevert } from "../../thread/models/revertPoint";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import { collectTaskReminderMessages } from "../../thread/models/tasks/reminders";

const PREVIEW_LENGTH = 200;
/** Results that the engine hands to the agent. Some engines list them among the user's messages. */
const DELIVERY = /^(?:<!-- )?orvane-(?:background-task-reminder|workflow-report):/;

/** What the user has said, as one line of the timeline. */
export interface TimelineEntry {
  readonly messageID: string;
  readonly created: number;
  /** All of it, to search in. */
  readonly text: string;
  readonly preview: string;
}

/** What the page holds of a conversation. */
export interface LoadedHistory {
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  /** Later messages were taken back. */
  readonly revertMessageID: string | undefined;
  readonly retractedMessageID: string | undefined;
}

const previewOf = (text: string) => [...text.replace(/\s+/g, " ").trim()].slice(0, PREVIEW_LENGTH).join("");

function textOfMessage({ id }: MessageInfo, partsByMessage: PartsByMessage): string {
  const parts = partsOf(partsByMessage, id);
  const text = questionAnswerSummaryText(parts) ?? joinTextParts(parts);
  if (text.trim() !== "") return text;
  const files = parts.filter((part) => part.type === "file");
  const names = files.flatMap(({ filename }) => filename || []);
  if (names.length > 0) return names.join(", ");
  return files.length > 0 ? translate("shell.attachments", { n: files.length }) : "";
}

/** The newest first. */
export function buildLocalTimelineEntries(history: LoadedHistory): TimelineEntry[] {
  const { messages, parts, revertMessageID, retractedMessageID } = history;
  const visible = visibleMessagesAtRevert(messages, revertMessageID, retractedMessageID);
  const launched = visible.flatMap((message) =>
    partsOf(parts, message.id).flatMap((part) => backgroundTaskLaunchFromToolPart(part)?.taskId ?? []),
  );
  const { hiddenMessageIDs } = collectTaskReminderMessages(visible, parts, new Set(launched));
  return visible
    .filter(({ id, role }) => role === "user" && !hiddenMessageIDs.has(id))
    .map((message) => {
      const text = textOfMessage(message, parts);
      return { messageID: message.id, created: message.time.created, text, preview: previewOf(text) };
    })
    .reverse();
}

/** What the engine lists, in the words of the page where it knows the message. */
export function mergeTimelineEntries(
  items: readonly TimelineItem[],
  local: readonly TimelineEntry[],
  { messages, revertMessageID, retractedMessageID }: LoadedHistory,
): TimelineEntry[] {
  const revert = messages.find(({ id }) => id === revertMessageID);
  const known = new Map(local.map((entry) => [entry.messageID, entry]));
  return items
    .filter(({ id, time, preview }) => {
      if (DELIVERY.test(preview)) return false;
      if (id === revertMessageID) return id !== retractedMessageID;
      return !revert || time.created <= revert.time.created;
    })
    .map(({ id, time, preview, attachments }) => {
      const entry = known.get(id);
      if (entry?.preview) return entry;
      const summary =
        preview.trim() ||
        (attachments > 0 ? translate("shell.attachments", { n: attachments }) : translate("shell.emptyMessage"));
      return { messageID: id, created: time.created, text: preview, preview: summary };
    });
}
