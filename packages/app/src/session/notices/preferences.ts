import { isPlainRecord } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";

export const NOTIFICATION_PREFERENCES_KEY = "ostrel.notification-preferences.v1";
const TASK_COMPLETIONS = ["never", "background", "always"] as const;

export type NotificationKind = "approval" | "question" | "task" | "error";

export interface NotificationPreferences {
  readonly version: 1;
  /** Desktop notices of finished turns: only while the user is elsewhere, or always. */
  readonly taskCompletion: (typeof TASK_COMPLETIONS)[number];
  readonly approvals: boolean;
  readonly questions: boolean;
  readonly errors: boolean;
}

const DEFAULTS: NotificationPreferences = Object.freeze({
  version: 1,
  taskCompletion: "background",
  approvals: true,
  questions: true,
  errors: true,
});

function isPreferences(value: unknown): value is NotificationPreferences {
  return (
    isPlainRecord(value) &&
    value["version"] === 1 &&
    TASK_COMPLETIONS.some((each) => each === value["taskCompletion"]) &&
    [value["approvals"], value["questions"], value["errors"]].every((each) => typeof each === "boolean")
  );
}

export function loadNotificationPreferences(): NotificationPreferences {
  const stored = readStoredJson(NOTIFICATION_PREFERENCES_KEY);
  return { ...(isPreferences(stored) ? stored : DEFAULTS) };
}

/** Returns the preferences that hold now. The caller sends `ostrel:settings-changed`. */
export function saveNotificationPreferences(
  patch: Partial<Omit<NotificationPreferences, "version">>,
): NotificationPreferences {
  const next = { ...loadNotificationPreferences(), ...patch, version: 1 as const };
  if (!isPreferences(next)) return { ...DEFAULTS };
  // If the storage refuses, the choice lasts for as long as the caller keeps it.
  writeStoredJson(NOTIFICATION_PREFERENCES_KEY, next);
  return next;
}

export function isNotificationKindEnabled(kind: NotificationKind, preferences: NotificationPreferences): boolean {
  switch (kind) {
    case "approval":
      return preferences.approvals;
    case "question":
      return preferences.questions;
    case "error":
      return preferences.errors;
    default:
      return preferences.taskCompletion !== "never";
  }
}
