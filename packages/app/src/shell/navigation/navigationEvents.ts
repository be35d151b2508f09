import { isPlainRecord } from "@ostrel/protocol/records";
import { isSessionId } from "../../util/ids";
import { onPageEvent } from "../../util/pageEvents";
import { findFolder } from "../../util/paths";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";
import type { WorkspaceTabs } from "./workspaceTabs";

/** Goes where other views, other conversations and the host's notices want to lead the user. */
export function startNavigationEvents(
  context: ShellContext,
  navigation: SessionNavigation,
  tabs: WorkspaceTabs,
): () => void {
  const { directory, state } = context;
  const stops = [
    onPageEvent("ostrel:select-environment", (detail) => {
      const target = isPlainRecord(detail) ? detail["directory"] : undefined;
      if (typeof target === "string") void tabs.selectEnvironment(target);
    }),
    onPageEvent("ostrel:workspace-send-picker", (detail) => {
      const { creatingSession, workspaceBusy } = state.getSnapshot();
      const isHere = isPlainRecord(detail) && detail["directory"] === directory;
      if (isHere && !creatingSession && !workspaceBusy) void tabs.addWorkspace();
    }),
    onPageEvent("ostrel:peer-open-session", (detail) => {
      if (!isPlainRecord(detail) || detail["fromDirectory"] !== directory) return;
      const { directory: target, sessionID } = detail;
      if (typeof target === "string" && target && isSessionId(sessionID)) {
        // On Windows the engine may write the folder of another project in its own way.
        void navigation.navigateToSession(findFolder(context.readWorkspaces(), target) ?? target, sessionID);
      }
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
