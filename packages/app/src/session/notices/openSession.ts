import type { SessionInfo } from "@ostrel/protocol/engine";
import { findRootSessionInDirectory } from "../lists/sessionTree";
import type { NotificationRecord } from "./notificationRecords";

export interface OpenNotificationOptions {
  readonly notification: Pick<NotificationRecord, "id" | "directory" | "sessionID">;
  readonly getSessions: (directory: string) => readonly SessionInfo[];
  /** Loads the list when the session isn't in it. */
  readonly hydrate?: ((directory: string) => Promise<unknown>) | undefined;
  readonly navigate: (directory: string, sessionID: string) => Promise<boolean>;
  /** False once the user has gone elsewhere. */
  readonly isCurrent?: (() => boolean) | undefined;
  readonly markRead: (notificationID: string) => void;
}

/** Shows the conversation that an entry is about: the one at the top of its tree. False when that didn't come about. */
export async function openNotificationSession(options: OpenNotificationOptions): Promise<boolean> {
  const { notification, getSessions, hydrate, navigate, isCurrent = () => true, markRead } = options;
  const { id, directory, sessionID } = notification;
  const findRoot = () => findRootSessionInDirectory(getSessions(directory), directory, sessionID);
  try {
    if (findRoot() === undefined) await hydrate?.(directory);
    const rootID = findRoot();
    if (rootID === undefined || !isCurrent()) return false;
    if (!(await navigate(directory, rootID)) || !isCurrent() || findRoot() !== rootID) return false;
    markRead(id);
    return true;
  } catch {
    // The caller says that it failed; the entry stays unread.
    return false;
  }
}
