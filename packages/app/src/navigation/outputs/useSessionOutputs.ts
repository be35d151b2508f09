import { useMemo } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { useLocale } from "../../i18n/useLocale";
import {
  useBackgroundTaskLookup,
  useRecords,
  useSessionOutputsRevision,
  useStableRuntimeSelector,
} from "../../runtime/provider/hooks";
import type { EngineState } from "../../runtime/store/engineStore";
import { isBackgroundTaskWithdrawn, usePresentedBackgroundTasks } from "../../session/lifecycle/withdrawnTasks";
import { childSessionsOf, findSession } from "../../session/lists/metadataIndex";
import { isAtWork } from "../../session/lists/overviewEvents";
import { collectSubagentReferences, projectSessionOutputs } from "../../thread/models/outputs/outputs";
import { getRevertMessageID, visibleMessagesAtRevert } from "../../thread/models/revertPoint";

/** What changes beside the messages. */
function selectLive(state: EngineState, directory: string, sessionID: string) {
  const instance = state.instances[directory];
  const children = childSessionsOf(instance, sessionID).map(({ id }) => id);
  return {
    isReady: instance?.hydrated[sessionID] === true,
    hasFailed: instance?.hydrationErrors[sessionID] !== undefined,
    active: [sessionID, ...children].filter((id) => isAtWork(instance?.statuses[id])),
    shells: (instance?.shells ?? []).filter((shell) => shell.sessionID === sessionID),
    revert: getRevertMessageID(findSession(instance, sessionID)),
  };
}

/** All that the session has produced, computed anew only when something of it may have changed. */
export function useSessionOutputs(directory: string, sessionID: string) {
  const locale = useLocale();
  const outputsRevision = useSessionOutputsRevision(directory, sessionID);
  const retracted = useRetractedMessageID(directory, sessionID);
  const live = useStableRuntimeSelector((state) => selectLive(state, directory, sessionID), [directory, sessionID]);
  const revision = JSON.stringify([outputsRevision, live, retracted, locale]);
  const content = useRecords(
    revision,
    ({ instances }) => {
      const instance = instances[directory];
      const messages = visibleMessagesAtRevert(instance?.messages[sessionID] ?? [], live?.revert, retracted);
      const parts = instance?.parts ?? {};
      return { messages, parts, sessionDiff: instance?.sessionDiff[sessionID] ?? [], revertMessageID: live?.revert };
    },
    [directory, sessionID, live?.revert, retracted],
  );
  const taskIDs = useMemo(
    () => collectSubagentReferences({ sessionID, ...content }).backgroundTaskIDs,
    [sessionID, content],
  );
  const { fingerprint, lookup } = useBackgroundTaskLookup(directory, taskIDs);
  const markers = usePresentedBackgroundTasks(directory, sessionID);
  const active = new Set(live?.active);
  const { summary } = projectSessionOutputs({
    ...content,
    sessionID,
    directory,
    shells: live?.shells ?? [],
    activeSessionIDs: active,
    activeTurnParentID: active.has(sessionID)
      ? content.messages.findLast(({ role }) => role === "user")?.id
      : undefined,
    backgroundTask: (taskID, place) => {
      const task = place === directory ? lookup(taskID) : undefined;
      return task && !isBackgroundTaskWithdrawn(task, markers) ? task : undefined;
    },
    backgroundTaskVersion: JSON.stringify([fingerprint, markers]),
    revision,
  });
  return { summary, isReady: live?.isReady === true, hasFailed: live?.hasFailed === true, markers };
}
