import type { TaskNotificationTarget } from "@ostrel/protocol/bridge";
import type { MessageKey } from "../../i18n/catalogue";
import { type NotificationRecord, notificationId } from "../../session/notices/notificationRecords";
import { openNotificationSession } from "../../session/notices/openSession";
import { setPendingPromptFocus } from "../../session/questions/focus";
import { focusBackgroundTask } from "../../state/paneRequests";
import type { SessionNavigation } from "./sessionNavigation";
import { recordWorkspaceActivation, type ShellContext } from "./shellContext";

export interface SessionEntries {
  /** From the notification centre or a notice above the conversation. */
  selectNotification(notification: NotificationRecord): Promise<void>;
  /** From a list that tells of a failure itself. False when it couldn't be opened though the user waits for it. */
  openRecent(directory: string, sessionID: string): Promise<boolean>;
  /** From the palette or the home view. */
  selectRecent(directory: string, sessionID: string): Promise<void>;
  /** The user has clicked on a notice of the system. */
  openDesktopNotice(target: TaskNotificationTarget): Promise<void>;
}

export interface SessionEntriesParts {
  readonly markRead: (notificationID: string) => void;
  /** Tells that a conversation couldn't be opened; before each try it is taken back. */
  readonly showFailure: (text: MessageKey | undefined) => void;
}

type Target = Pick<NotificationRecord, "id" | "directory" | "sessionID">;

export function createSessionEntries(
  context: ShellContext,
  navigation: SessionNavigation,
  { markRead, showFailure }: SessionEntriesParts,
): SessionEntries {
  const { page, runtime, state } = context;
  const { runningNavigations } = page.memory;

  /** Whether it opened, and whether the user still wants to be there. */
  const open = async (notification: Target, onRead: (id: string) => void) => {
    const { directory, sessionID } = notification;
    const { mode } = state.getSnapshot();
    const generation = navigation.publish(directory, sessionID, mode);
    runningNavigations.add(generation);
    const isCurrent = () => page.isNavigationIntentCurrent(generation);
    const isOpen = await openNotificationSession({
      notification,
      getSessions: (workspace) => runtime.store.get().instances[workspace]?.sessions ?? [],
      hydrate: runtime.actions.hydrateInstance,
      navigate: (workspace, rootID) => navigation.navigateToSession(workspace, rootID, generation, mode),
      isCurrent,
      markRead: onRead,
    });
    runningNavigations.delete(generation);
    if (!isOpen) page.cancelSessionNavigation(generation);
    else if (isCurrent()) recordWorkspaceActivation(context, directory);
    return { isOpen, isCurrent: isCurrent() };
  };

  const revealQuestion = ({ directory, sessionID, requestID }: TaskNotificationTarget) => {
    if (requestID) setPendingPromptFocus(runtime, { directory, sessionID, requestID });
  };

  const openRecent: SessionEntries["openRecent"] = async (directory, sessionID) => {
    const { isOpen, isCurrent } = await open({ id: "recent", directory, sessionID }, () => {});
    if (isOpen && isCurrent) page.patchFrame({ recentCatalogOpen: true, leftOpen: true });
    return isOpen || !isCurrent;
  };

  return {
    openRecent,
    async selectRecent(directory, sessionID) {
      showFailure(undefined);
      if (!(await openRecent(directory, sessionID))) showFailure("session.openFailed");
    },
    async selectNotification(notification) {
      showFailure(undefined);
      const { isOpen, isCurrent } = await open(notification, markRead);
      if (!isCurrent) return;
      if (!isOpen) return showFailure("notifications.navigationFailed");
      if (notification.taskID) focusBackgroundTask(notification.taskID);
      if (notification.kind === "question") revealQuestion(notification);
    },
    async openDesktopNotice(target) {
      const { directory, sessionID, requestID } = target;
      showFailure(undefined);
      const { isOpen, isCurrent } = await open({ id: "notice", directory, sessionID }, () => {
        if (requestID) markRead(notificationId("question", directory, sessionID, requestID));
      });
      if (!isCurrent) return;
      if (isOpen) revealQuestion(target);
      else showFailure("session.openFailed");
    },
  };
}
