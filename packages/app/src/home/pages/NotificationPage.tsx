import { Check } from "lucide-react";
import { translate } from "../../i18n/translate";
import { formatRailRelativeTime } from "../../navigation/row/relativeTime";
import { NotificationKindIcon } from "../../session/notices/NotificationCenter";
import type { NotificationRecord } from "../../session/notices/notificationRecords";
import { sanitizeNotificationText } from "../../session/notices/notificationText";
import { notificationKindLabel, notificationSummaryText } from "../../session/notices/summaryText";
import { useListedTitle } from "../../session/titles/useListedTitle";
import { projectName } from "../../state/workspaces";
import { Button } from "../../ui/Button";
import { PageHead } from "./PageHead";

interface EntryProps {
  readonly record: NotificationRecord;
  readonly now: Date;
  readonly onSelect: (record: NotificationRecord) => void;
  readonly onMarkRead?: ((id: string) => void) | undefined;
}

function NotificationEntry({ record, now, onSelect, onMarkRead }: EntryProps) {
  const { id, kind, directory, sessionID, sessionTitle, read, createdAt } = record;
  const title = useListedTitle(directory, sessionID);
  return (
    <li data-unread={!read}>
      <button type="button" className="notice-open" onClick={() => onSelect(record)}>
        <NotificationKindIcon kind={kind} />
        <span className="grow">
          <span className="notice-kind muted">{`${notificationKindLabel(kind)} · ${projectName(directory)}`}</span>
          <span className="notice-text">{notificationSummaryText(record)}</span>
          {!sessionTitle && <span className="cut muted">{sanitizeNotificationText(title || sessionID)}</span>}
        </span>
        <time className="muted">{formatRailRelativeTime(createdAt, now.getTime())}</time>
        {!read && <i className="notice-dot" role="img" aria-label={translate("notifications.unreadDot")} />}
      </button>
      {!read && onMarkRead && (
        <Button
          icon
          tone="quiet"
          size="s"
          aria-label={translate("notifications.markRead")}
          onClick={(event) => {
            // The button goes away with the mark.
            event.currentTarget.parentElement?.querySelector<HTMLElement>(".notice-open")?.focus();
            onMarkRead(id);
          }}
        >
          <Check className="i" aria-hidden="true" />
        </Button>
      )}
    </li>
  );
}

export interface NotificationPageProps extends Omit<EntryProps, "record"> {
  readonly notifications: readonly NotificationRecord[];
  readonly onMarkAllRead?: (() => void) | undefined;
}

export function NotificationPage({ notifications, onMarkAllRead, ...entry }: NotificationPageProps) {
  const unread = notifications.filter(({ read }) => !read).length;
  return (
    <div className="home-page">
      <PageHead title={translate("home.navNotif")} hint={translate("home.notifHint", { n: unread })}>
        {unread > 0 && onMarkAllRead && (
          <Button onClick={onMarkAllRead}>{translate("notifications.markAllRead")}</Button>
        )}
      </PageHead>
      {notifications.length === 0 && <p className="muted">{translate("notifications.empty")}</p>}
      <ul className="home-notices" data-testid="home-notification-list">
        {notifications.map((record) => (
          <NotificationEntry key={record.id} record={record} {...entry} />
        ))}
      </ul>
    </div>
  );
}
