import { useEffect } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { markSessionActivity } from "../../session/lists/activity";
import { sendQueue } from "../../state/sendQueue";
import { createSendQueueDispatcher } from "./dispatcher";

/** Delivers queued prompts, whatever the window shows. Mounted once inside the runtime provider. */
export function SendQueueDispatcher() {
  const runtime = useRuntime();
  useEffect(() => createSendQueueDispatcher({ runtime, queue: sendQueue }), [runtime]);
  // A conversation moves to the top of its list as soon as the user has written in it.
  useEffect(() => sendQueue.onEnqueue(markSessionActivity), []);
  useEffect(
    () =>
      sendQueue.onLoss(async (entries) => {
        const { returnLostPrompts } = await import("../drafts/lostPrompts");
        returnLostPrompts(entries);
      }),
    [],
  );
  return null;
}
