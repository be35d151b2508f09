import { useEffect, useMemo } from "react";
import { useTaskCompletionNotifications } from "../../session/execution/desktopNotices";
import { type NotificationCenterView, useNotificationCenter } from "../../session/execution/useNotificationCenter";
import { useSessionAttentionFeed } from "../../session/lifecycle/attention";
import type { NotificationRecord } from "../../session/notices/notificationRecords";
import { useQuestionDesktopNotices, useQuestionNotices } from "../../session/notices/questionNotices";
import { useLatest, useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import { createSessionEntries, type SessionEntries } from "../navigation/sessionEntries";

export interface ShellNotifications {
  readonly centre: NotificationCenterView;
  readonly entries: SessionEntries;
  readonly questions: readonly NotificationRecord[];
  readonly dismissQuestion: (id: string) => void;
}

/** Collects and shows what happens in conversations that the user doesn't look at. Once for each window. */
export function useNotifications(shell: Shell): ShellNotifications {
  const { context, navigation, overlays } = shell;
  const { directory, runtime, bridge } = context;
  const { view, selectedSessionID } = useStoreValue(context.state);
  const centre = useNotificationCenter();
  const { notices, dismiss } = useQuestionNotices(runtime);
  useTaskCompletionNotifications(centre.enabled);
  useQuestionDesktopNotices(centre.enabled, notices);
  useSessionAttentionFeed(directory, view === "work" ? selectedSessionID : null);

  const markRead = useLatest(centre.markRead);
  const entries = useMemo(
    () =>
      createSessionEntries(context, navigation, {
        markRead: (id) => markRead.current(id),
        showFailure: (navigationError) => overlays.patch({ navigationError }),
      }),
    [context, navigation, overlays, markRead],
  );
  useEffect(
    () => bridge?.onTaskNotificationOpen?.((target) => void entries.openDesktopNotice(target)),
    [bridge, entries],
  );
  return { centre, entries, questions: notices, dismissQuestion: dismiss };
}
