import { abortableWait } from "@ostrel/protocol/async";

import {
  captureComposerSnapshot,
  composerSnapshotMatches,
  fillComposerDraft,
} from "../../composer/drafts/composerDraft";
import { withHistoricalDraftLock } from "../../composer/drafts/draftLock";
import { historicalDraftStore } from "../../composer/drafts/draftStore";
import { buildHistoricalDraft, revertWithDraftSaved } from "../../composer/drafts/historicalDraft";
import { PromptRetractError } from "../../composer/drafts/historicalDraftError";
import {
  clearRetractedMessageID,
  readRetractedMessageID,
  writeRetractedMessageID,
} from "../../composer/drafts/retractRecord";
import { isSessionOwnershipBlocked } from "../../composer/queue/sessionDriver";
import type { MessageKey } from "../../i18n/catalogue";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isHistoryIncompleteForMessage } from "../../runtime/history/historyWindows";
import {
  backgroundTasksForTurn,
  clearBackgroundTaskPresentations,
  markBackgroundTasksPresented,
} from "../../session/lifecycle/withdrawnTasks";
import { findSession } from "../../session/lists/metadataIndex";
import { sendQueue } from "../../state/sendQueue";
import { partsOf } from "../../thread/models/records";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { EngineError } from "../../util/engineHttp";
import { sendPageEvent } from "../../util/pageEvents";

/** Taking a conversation back to an earlier prompt, whose text returns to the composer, and forward again. */

export interface SessionPlace {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
}

export interface PromptPlace extends SessionPlace {
  readonly messageID: string;
  /** The session's subagents in the background. */
  readonly childTasks: () => readonly BackgroundTaskRecord[];
}

const BUSY_RETRIES = 4;
const BUSY_RETRY_DELAY_MS = 1500;

export const isBusyRefusal = (error: unknown) => error instanceof EngineError && error.status === 409;

/** Tries again for some seconds: a busy engine refuses to revert. */
export async function retryWhileBusy(run: () => Promise<void>, isDone: () => boolean): Promise<void> {
  for (let retry = 0; ; retry += 1) {
    try {
      await run();
      return;
    } catch (error) {
      if (isDone()) return;
      if (retry >= BUSY_RETRIES || !isBusyRefusal(error)) throw error;
    }
    await abortableWait(BUSY_RETRY_DELAY_MS);
  }
}

export function revertPointOf({ runtime, directory, sessionID }: SessionPlace): string | undefined {
  const instance = runtime.store.get().instances[directory];
  return getRevertMessageID(instance && findSession(instance, sessionID));
}

/** Whether nothing of the session may be changed now. */
export function isPromptLocked({ runtime, directory, sessionID, messageID }: PromptPlace): boolean {
  return (
    isSessionOwnershipBlocked(runtime, directory, sessionID) ||
    isHistoryIncompleteForMessage(directory, sessionID, messageID)
  );
}

/**
 * Marks the turn's background tasks as shown: else their results would appear in a conversation without the prompt.
 * Returns the notice to show if that can't be stored.
 */
export function hideTasksOfTurn(place: PromptPlace): MessageKey | undefined {
  const { runtime, directory, sessionID, messageID, childTasks } = place;
  const instance = runtime.store.get().instances[directory];
  const messages = instance?.messages[sessionID] ?? [];
  const parts = instance?.parts ?? {};
  const tasks = backgroundTasksForTurn({ messages, messageID, sessionID, directory, parts, tasks: childTasks() });
  const isHidden = tasks.length === 0 || markBackgroundTasksPresented(directory, sessionID, tasks);
  return isHidden ? undefined : "taskNavigation.withdrawalNotSaved";
}

/** Returns the notice to show, if there is one. */
export async function revertToPrompt(place: PromptPlace): Promise<MessageKey | undefined> {
  const { runtime, directory, sessionID, messageID } = place;
  const parts = runtime.store.get().instances[directory]?.parts ?? {};
  const draft = buildHistoricalDraft(directory, sessionID, messageID, partsOf(parts, messageID));
  const previous = readRetractedMessageID(directory, sessionID);
  let notice: MessageKey | undefined;
  const attempt = async () => {
    if (isPromptLocked(place)) throw new PromptRetractError("conflict");
    await runtime.actions.revertToMessage(directory, sessionID, messageID);
  };
  const revert = async () => {
    // Before the engine's event: else the prompt would be visible for a moment, with its text already in the composer.
    writeRetractedMessageID(directory, sessionID, messageID);
    // Queued messages were written for the conversation as it was, and sending one makes the revert final. So the queue
    // stays paused until the user decides.
    const resume = sendQueue.pauseForOperation(directory, sessionID);
    try {
      await retryWhileBusy(attempt, () => revertPointOf(place) === messageID);
    } catch (error) {
      // If the engine didn't answer, it may have reverted all the same: then the queue stays paused.
      if (!(error instanceof EngineError) || error.reason === "refused") resume();
      writeRetractedMessageID(directory, sessionID, previous ?? "");
      throw error;
    }
    notice = hideTasksOfTurn(place);
  };
  await revertWithDraftSaved({ draft, revert });
  return notice;
}

/** Brings everything back, and takes the prompt's text out of the composer when it is untouched. */
export async function undoRevert(place: SessionPlace): Promise<MessageKey | undefined> {
  const { runtime, directory, sessionID } = place;
  return withHistoricalDraftLock(directory, sessionID, async () => {
    sendPageEvent("ostrel:historical-draft", { directory, sessionID });
    const messageID = readRetractedMessageID(directory, sessionID);
    const draft = messageID === undefined ? undefined : await draftOf(place, messageID);
    const before = captureComposerSnapshot(directory, sessionID);
    const undo = () => runtime.actions.unrevertSession(directory, sessionID);
    await retryWhileBusy(undo, () => revertPointOf(place) === undefined);
    const isShown = clearBackgroundTaskPresentations(directory, sessionID);
    const now = captureComposerSnapshot(directory, sessionID);
    if (draft && composerSnapshotMatches(before, draft) && composerSnapshotMatches(now, draft)) {
      fillComposerDraft(directory, sessionID, "", []);
    }
    if (messageID !== undefined) {
      if (readRetractedMessageID(directory, sessionID) === messageID) clearRetractedMessageID(directory, sessionID);
      await removeStoredDraft(place, messageID).catch(() => {});
    }
    return isShown ? undefined : "taskNavigation.withdrawalUndoNotSaved";
  });
}

async function draftOf({ runtime, directory, sessionID }: SessionPlace, messageID: string) {
  const read = () => runtime.store.get().instances[directory];
  // A page that has just started may not have loaded the messages.
  if (!read()?.hydrated[sessionID]) await runtime.actions.hydrateSession(directory, sessionID).catch(() => {});
  const parts = read()?.parts ?? {};
  try {
    return buildHistoricalDraft(directory, sessionID, messageID, partsOf(parts, messageID));
  } catch {
    // A message that can't be read as a draft was never put into the composer either.
    return undefined;
  }
}

async function removeStoredDraft({ directory, sessionID }: SessionPlace, messageID: string): Promise<void> {
  const stored = await historicalDraftStore.read(directory, sessionID);
  if (stored?.messageID === messageID) await historicalDraftStore.remove(directory, sessionID);
}
