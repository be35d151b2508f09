import { isPlainRecord } from "@ostrel/protocol/records";
import { type CloudComposerIntent, setPendingCloudComposerIntent } from "../../cloud/compose/intent";
import { isSessionId } from "../../util/ids";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";

/** Goes where the cloud views want to lead the user. Each change of the view closes the cloud page. */
export function startCloudEvents(context: ShellContext, navigation: SessionNavigation): () => void {
  const openComposer = (intent: CloudComposerIntent) => {
    if (intent === "compose") void navigation.openNewSession();
    else navigation.setView("work");
    // Not before the view has changed: the composer that is about to leave would take the intent with it.
    context.timers.after(0, () => {
      setPendingCloudComposerIntent(intent);
      sendPageEvent("ostrel:cloud-composer-ready");
    });
  };
  const stops = [
    onPageEvent("ostrel:cloud-compose", () => openComposer("compose")),
    onPageEvent("ostrel:connect-cloud", () => openComposer("connect")),
    onPageEvent("ostrel:open-cloud-task", (detail) => {
      if (!isPlainRecord(detail) || detail["directory"] !== context.directory) return;
      const { taskID } = detail;
      navigation.setView("work");
      context.patch({ cloudPage: { taskID: typeof taskID === "string" ? taskID : undefined } });
    }),
    onPageEvent("ostrel:cloud-open-session", (detail) => {
      const { directory, sessionID } = isPlainRecord(detail) ? detail : {};
      if (typeof directory !== "string" || !isSessionId(sessionID)) return;
      void navigation.navigateToSession(directory, sessionID);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
