import { existsSync } from "node:fs";
import path from "node:path";
import { CHANNELS, type TaskCompletionReply, type TaskNotificationTarget } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import { startOfText } from "@ostrel/protocol/text";
import type { Shell, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { parseDirectory } from "../util/paths";
import { NOTICE_TEXTS } from "../util/texts";
import { drawBadgeOverlay } from "./badge-overlay";

const MAX_TASK_NOTIFICATION_ID_CHARS = 1024;
const MAX_TASK_NOTIFICATION_TITLE_CHARS = 180;
const MAX_TASK_NOTIFICATION_BODY_CHARS = 280;
const MAX_SEEN_TASK_COMPLETIONS = 512;
const SOUND_FILE = "task-complete.aiff";

interface TaskCompletion extends TaskNotificationTarget {
  readonly completionID: string;
  readonly title: string;
  readonly finalReply: string;
  readonly foreground: boolean;
}

function parseTaskCompletionInput(value: unknown): TaskCompletion {
  const input = asPlainRecord(value);
  if (!input) throw new TypeError("invalid task completion input");
  const id = (field: string): string => {
    const text = input[field];
    const isValid =
      typeof text === "string" &&
      text !== "" &&
      text.length <= MAX_TASK_NOTIFICATION_ID_CHARS &&
      !/[\u0000-\u001f\u007f]/.test(text);
    if (!isValid) throw new TypeError(`invalid task completion ${field}`);
    return text;
  };
  return {
    completionID: id("completionID"),
    sessionID: id("sessionID"),
    ...("requestID" in input ? { requestID: id("requestID") } : {}),
    directory: parseDirectory(input["directory"]),
    title: sanitizeTaskNotificationTitle(input["title"]),
    finalReply: sanitizeTaskNotificationBody(input["finalReply"]),
    foreground: input["foreground"] === true,
  };
}

function sanitizeTaskNotificationTitle(value: unknown): string {
  return startOfText(sanitizeNotificationText(value), MAX_TASK_NOTIFICATION_TITLE_CHARS) || NOTICE_TEXTS.untitledTask;
}

function sanitizeTaskNotificationBody(value: unknown): string {
  const text = sanitizeNotificationText(value);
  const isTooLong = text.length > MAX_TASK_NOTIFICATION_BODY_CHARS;
  return isTooLong ? `${startOfText(text, MAX_TASK_NOTIFICATION_BODY_CHARS - 1)}…` : text;
}

function sanitizeNotificationText(value: unknown): string {
  if (typeof value !== "string") return "";
  return value
    .normalize("NFKC")
    .replace(/[\u0000-\u001f\u007f]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
}

/** Tells the user that a task has finished or asks something, unless the application has the focus already. */
export function createTaskNotifications(parts: {
  readonly shell: Pick<Shell, "app" | "windows" | "notifications">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly platform: string;
}) {
  const { shell, events, trust, platform } = parts;
  const seenTaskCompletionIDs = new Set<string>();
  let taskNotificationUnreadCount = 0;

  const trustedWindows = () => shell.windows.all().filter(trust.isTrustedOstrelWindow);
  const ostrelAppIsFocused = () => trustedWindows().some((window) => window.state.focused);

  /** False for a completion that was reported before. The oldest are forgotten first. */
  function rememberTaskCompletion(completionID: string): boolean {
    if (seenTaskCompletionIDs.has(completionID)) return false;
    seenTaskCompletionIDs.add(completionID);
    for (const oldest of seenTaskCompletionIDs) {
      if (seenTaskCompletionIDs.size <= MAX_SEEN_TASK_COMPLETIONS) break;
      seenTaskCompletionIDs.delete(oldest);
    }
    return true;
  }

  function taskCompletionSound(): string {
    const { packaged, folders } = shell.app;
    return packaged && existsSync(path.join(folders.resources, SOUND_FILE)) ? SOUND_FILE : "default";
  }

  async function showOverlay(window: Window, count: number): Promise<void> {
    try {
      const icon = count === 0 ? "" : await drawBadgeOverlay(window.page, count);
      // The count may have changed while the picture was drawn.
      if (count === taskNotificationUnreadCount) window.chrome?.setBadge(icon, count ? NOTICE_TEXTS.badge(count) : "");
    } catch {
      // The page may be gone. A missing badge does no harm.
    }
  }

  function applyTaskNotificationBadge(): void {
    if (platform === "win32") {
      for (const window of trustedWindows()) void showOverlay(window, taskNotificationUnreadCount);
      return;
    }
    try {
      shell.app.setBadge?.(taskNotificationUnreadCount);
    } catch {
      // Not every desktop shows a badge.
    }
  }

  function clearTaskNotificationBadge(): void {
    if (taskNotificationUnreadCount === 0) return;
    taskNotificationUnreadCount = 0;
    applyTaskNotificationBadge();
  }

  function focusTaskNotification(sourceWindow: Window, { directory, sessionID, requestID }: TaskCompletion): void {
    clearTaskNotificationBadge();
    const target = trust.isTrustedOstrelWindow(sourceWindow) ? sourceWindow : trustedWindows()[0];
    if (!target) return;
    target.show();
    const details: TaskNotificationTarget = { directory, sessionID, ...(requestID === undefined ? {} : { requestID }) };
    trust.sendTo(target, CHANNELS.onTaskNotificationOpen, details);
  }

  function show(sourceWindow: Window, completion: TaskCompletion): boolean {
    const { notifications } = shell;
    if (!notifications) return false;
    const { title, requestID, finalReply } = completion;
    try {
      notifications.show({
        title: title === NOTICE_TEXTS.untitledTask ? "Orvane Ostrel" : title,
        body: finalReply || (requestID === undefined ? "" : NOTICE_TEXTS.question),
        ...(platform === "darwin" ? { sound: taskCompletionSound() } : {}),
        clicked: () => focusTaskNotification(sourceWindow, completion),
      });
      return true;
    } catch (error) {
      console.error("task completion notification failed:", error);
      return false;
    }
  }

  function notifyTaskCompletion(sourceWindow: Window, input: unknown): TaskCompletionReply {
    const completion = parseTaskCompletionInput(input);
    const isNew = rememberTaskCompletion(completion.completionID);
    if (!isNew || (ostrelAppIsFocused() && !completion.foreground)) {
      return { notified: false, unreadCount: taskNotificationUnreadCount };
    }
    taskNotificationUnreadCount += 1;
    applyTaskNotificationBadge();
    return { notified: show(sourceWindow, completion), unreadCount: taskNotificationUnreadCount };
  }

  events.on("windowFocused", clearTaskNotificationBadge);

  return {
    applyTaskNotificationBadge,
    clearTaskNotificationBadge,
    handlers: { notifyTaskComplete: ({ window }: PageRequest, input: unknown) => notifyTaskCompletion(window, input) },
  };
}
