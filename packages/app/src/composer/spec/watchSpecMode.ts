import { hasQueuedWork, sendQueue } from "../../state/sendQueue";
import { isQuestionWaiting } from "../../thread/models/questions";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import type { ComposerCore } from "../composerCore";
import { type ArchiveExit, createSpecArchiveExitDetector } from "./archiveExit";
import { specEntries } from "./specEntry";

/** Spec mode ends only if the conversation is still in the same state after this time. */
const CONFIRM_DELAY_MS = 500;

/** Leaves spec mode once the conversation's last change is archived. Returns the function that ends the watch. */
export function watchSpecMode(core: ComposerCore, onExit: () => void): () => void {
  const { runtime, directory, sessionID, timers } = core;
  const detect = createSpecArchiveExitDetector();
  let pending: { readonly exit: ArchiveExit; readonly cancel: () => void } | undefined;

  const evaluate = (): ArchiveExit | undefined => {
    if (core.getSnapshot().prefs.executionIntent !== "spec") return undefined;
    const instance = core.instance();
    if (!instance) return undefined;
    const questions = instance.questions[sessionID] ?? [];
    return detect({
      directory,
      sessionID,
      entry: specEntries.get(directory, sessionID),
      messages: instance.messages[sessionID] ?? [],
      parts: instance.parts,
      revertMessageID: getRevertMessageID(instance.sessions.find(({ id }) => id === sessionID)),
      status: instance.statuses[sessionID]?.type ?? "idle",
      hydrated: instance.hydrated[sessionID] === true,
      queued: hasQueuedWork(sendQueue.entriesOf(directory, sessionID)),
      approvalPending: (instance.permissions[sessionID] ?? []).length > 0 || questions.some(isQuestionWaiting),
      goalActive: core.isGoalActive(),
      now: timers.now(),
    });
  };
  const isSame = (a: ArchiveExit | undefined, b: ArchiveExit | undefined) =>
    a?.epoch === b?.epoch && a?.receiptID === b?.receiptID;

  const check = () => {
    const isSpec = core.getSnapshot().prefs.executionIntent === "spec";
    if (isSpec && !specEntries.get(directory, sessionID)) specEntries.mark(directory, sessionID);
    const exit = evaluate();
    if (isSame(exit, pending?.exit)) return;
    pending?.cancel();
    pending = undefined;
    if (!exit) return;
    const cancel = timers.after(CONFIRM_DELAY_MS, () => {
      pending = undefined;
      if (isSame(evaluate(), exit) && specEntries.consume(directory, sessionID, exit.epoch, exit.receiptID)) onExit();
    });
    pending = { exit, cancel };
  };

  const stops = [runtime.store.subscribe(check), sendQueue.subscribe(check), core.subscribe(check)];
  check();
  return () => {
    pending?.cancel();
    for (const stop of stops) stop();
  };
}
