import type { MessageInfo } from "@ostrel/protocol/engine";
import type { ReactNode } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRecords, useRuntimeSelector, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { findSession } from "../../session/lists/metadataIndex";
import { isAtWork } from "../../session/lists/overviewEvents";
import { groupPartsForDisplay, separateInBandReasoning, type ThreadPartItem } from "../../thread/models/displayItems";
import { partsOf } from "../../thread/models/records";
import { getRevertMessageID, visibleMessagesAtRevert } from "../../thread/models/revertPoint";
import { collectTaskReminderMessages } from "../../thread/models/tasks/reminders";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityPayload } from "../rows/ActivityRows";

/** Draws a part of another conversation. */
export type RenderPart = (
  view: ThreadPartItem,
  scope: { readonly directory: string; readonly sessionID: string; readonly turnID: string | undefined },
) => ReactNode;

/** One reply that the parent gave by itself when the task was done. */
interface ReminderTurn {
  readonly message: MessageInfo;
  readonly views: readonly ThreadPartItem[];
}

export interface ReminderTurns {
  readonly turns: readonly ReminderTurn[];
  readonly active: boolean;
}

const NO_TURNS: ReminderTurns = Object.freeze({ turns: [], active: false });

export function useSubagentReminderTurns(
  directory: string,
  parentSessionID: string | undefined,
  taskID: string | undefined,
): ReminderTurns {
  const retractedID = useRetractedMessageID(directory, parentSessionID ?? "");
  const isBusy = useRuntimeSelector(({ instances }) => isAtWork(instances[directory]?.statuses[parentSessionID ?? ""]));
  return useRecords(
    useSessionStructureRevision(directory, parentSessionID),
    ({ instances }): ReminderTurns => {
      const instance = instances[directory];
      if (!instance || !parentSessionID || !taskID) return NO_TURNS;
      const messages = instance.messages[parentSessionID] ?? [];
      const revertID = getRevertMessageID(findSession(instance, parentSessionID));
      const visible = visibleMessagesAtRevert(messages, revertID, retractedID);
      const reminder = collectTaskReminderMessages(visible, instance.parts, new Set([taskID])).byTaskID.get(taskID);
      if (!reminder) return NO_TURNS;
      const latestUser = visible.findLast(({ role }) => role === "user");
      const answers = new Set(reminder.assistantMessageIDs);
      return {
        active: isBusy && latestUser?.id === reminder.reminderMessageID,
        turns: visible
          .filter(({ id }) => answers.has(id))
          .map((message) => ({ message, views: groupPartsForDisplay(partsOf(instance.parts, message.id), directory) })),
      };
    },
    [directory, parentSessionID, taskID, retractedID, isBusy],
  );
}

export interface SubagentAutoProcessingProps extends ReminderTurns {
  readonly directory: string;
  readonly parentSessionID: string;
  readonly renderPart: RenderPart;
}

/** What the main agent made of a background task's result. */
export function SubagentAutoProcessing(props: SubagentAutoProcessingProps) {
  const { active, directory, parentSessionID, renderPart } = props;
  useLocale();
  const turns = props.turns
    .map(({ message, views }) => ({ message, views: separateInBandReasoning(views) }))
    .filter(({ views }) => views.length > 0);
  if (turns.length === 0) {
    return active ? (
      <p className="muted" role="status" data-activity-status="running">
        {translate("subagent.autoProcessingRunning")}
      </p>
    ) : null;
  }
  return (
    <ActivityDisclosure
      status={active ? "running" : "completed"}
      title={translate(active ? "subagent.autoProcessingRunning" : "subagent.autoProcessing")}
      subtitle={translate(active ? "subagent.autoProcessingRunningHint" : "subagent.autoProcessingHint")}
      autoOpenPolicy="critical-only"
      showChevron
      detailTestId="subagent-auto-processing"
    >
      <ActivityPayload>
        {turns.map(({ message, views }) => (
          <div key={message.id} data-source-message-id={message.id}>
            {views.map((view) => renderPart(view, { directory, sessionID: parentSessionID, turnID: message.parentID }))}
          </div>
        ))}
      </ActivityPayload>
    </ActivityDisclosure>
  );
}
