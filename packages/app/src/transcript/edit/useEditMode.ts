import { useHistoricalDraftBusy } from "../../composer/drafts/draftLock";
import { useRuntimeSelector, useSseState } from "../../runtime/provider/hooks";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { useWorkObstacle, workObstacle } from "../../runtime/workspace/workObstacle";
import { sendQueue, useSendQueueSnapshot } from "../../state/sendQueue";
import { isQuestionWaiting } from "../../thread/models/questions";
import { type LastMessageEditMode, lastMessageEditMode } from "./resend";
import { isPromptLocked, type PromptPlace, revertPointOf } from "./takeBack";

/** Whether a prompt may go to the session at once. */
export function canSendTo({ runtime, directory, sessionID }: PromptPlace): boolean {
  return (
    sendQueue.entriesOf(directory, sessionID).length === 0 &&
    isWindowAt(directory) &&
    runtime.sseState.get().state === "connected" &&
    workObstacle(runtime, directory) === undefined
  );
}

export function readEditMode(place: PromptPlace): LastMessageEditMode | undefined {
  const { runtime, directory, sessionID, messageID } = place;
  const instance = runtime.store.get().instances[directory];
  if (!instance || isPromptLocked(place)) return undefined;
  const isWaiting =
    (instance.permissions[sessionID] ?? []).length > 0 || (instance.questions[sessionID] ?? []).some(isQuestionWaiting);
  return lastMessageEditMode({
    messageID,
    sessionID,
    messages: instance.messages[sessionID] ?? [],
    parts: instance.parts,
    status: instance.statuses[sessionID]?.type ?? "idle",
    ready: instance.hydrated[sessionID] === true && !instance.hydrationErrors[sessionID],
    blocked:
      isWaiting ||
      !canSendTo(place) ||
      instance.deleting[sessionID] === true ||
      instance.goals[sessionID]?.status === "active" ||
      ![undefined, messageID].includes(revertPointOf(place)),
  });
}

export function useCanEdit(place: PromptPlace): boolean {
  const { runtime, directory, sessionID } = place;
  const isBusy = useHistoricalDraftBusy(directory, sessionID);
  useWorkObstacle(runtime, directory);
  useSseState();
  useSendQueueSnapshot();
  const mode = useRuntimeSelector(() => readEditMode(place));
  return mode !== undefined && !isBusy;
}
