import {
  Bell,
  Check,
  CheckCheck,
  ChevronRight,
  CircleAlert,
  type LucideIcon,
  MessageCircleQuestionMark,
  ShieldQuestionMark,
  SquareCheck,
  X,
} from "lucide-react";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { projectName } from "../../state/workspaces";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { useDismissibleLayer } from "../../ui/layers";
import { Empty } from "../../ui/Progress";
import { leadFocus } from "../../ui/writers";
import { createFrameCoalescer } from "../../util/frames";
import { compareText } from "../../util/text";
import { useListedTitle } from "../titles/useListedTitle";
import "./NotificationCenter.css";
import type { NotificationRecord } from "./notificationRecords";
import { sanitizeNotificationText } from "./notificationText";
import type { NotificationKind } from "./preferences";
import { formatNotificationTime, notificationKindLabel, notificationSummaryText } from "./summaryText";

export interface NotificationCenterProps {
  readonly notifications: readonly NotificationRecord[];
  readonly unreadCount: number;
  readonly enabled: boolean;
  readonly onSelect: (notification: NotificationRecord) => void;
  readonly onMarkAllRead: () => void;
  readonly onMarkRead?: ((id: string) => void) | undefined;
  readonly onOpenChange?: ((open: boolean) => void) | undefined;
  /** When given, the caller opens and closes the panel. */
  readonly open?: boolean | undefined;
  readonly variant?: "row" | "icon" | undefined;
  readonly placement?: "portal" | "embedded" | undefined;
}

/** A bell with the number of unread entries, and the panel that it opens. */
export function NotificationCenter(props: NotificationCenterProps) {
  const { unreadCount, variant = "row", placement = "portal", onOpenChange } = props;
  useLocale();
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [ownOpen, setOwnOpen] = useState(false);
  const open = props.open ?? ownOpen;
  const isEmbedded = placement === "embedded";
  const isIcon = !isEmbedded && variant === "icon";
  const title = translate("notifications.title");
  const change = (next: boolean): void => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className={isIcon ? "rail-btn" : "notices-trigger"}
        data-testid="notification-center-toggle"
        data-rail-tooltip={isIcon ? title : undefined}
        title={isIcon ? title : undefined}
        aria-expanded={open}
        onClick={() => change(!open)}
      >
        <span className="sr">{translate("notifications.open")}</span>
        <Bell className={isIcon ? "i i-l" : "i"} />
        {!isIcon && (
          <span className="grow" aria-hidden="true">
            {isEmbedded ? <b>{title}</b> : title}
            {isEmbedded && <small>{translate("settings.notificationCenterHint")}</small>}
          </span>
        )}
        {unreadCount > 0 && (
          <Badge
            count={unreadCount}
            role="img"
            data-testid={isEmbedded ? "settings-notification-count" : "notification-badge"}
            aria-label={translate("notifications.unread", { n: unreadCount })}
          />
        )}
        {isEmbedded && <ChevronRight className="i chev" />}
      </button>
      {open && (
        <NotificationPanel
          {...props}
          form={isEmbedded ? "embedded" : isIcon ? "icon" : "row"}
          triggerRef={triggerRef}
          onClose={() => change(false)}
        />
      )}
    </>
  );
}

interface PanelProps extends NotificationCenterProps {
  readonly form: "embedded" | "icon" | "row";
  readonly triggerRef: RefObject<HTMLButtonElement | null>;
  readonly onClose: () => void;
}

const FORM_CLASSES = { embedded: "notices embedded", icon: "notices", row: "notices from-row" } as const;

function NotificationPanel(props: PanelProps) {
  const { notifications, unreadCount, enabled, form, triggerRef, onSelect, onMarkRead, onMarkAllRead, onClose } = props;
  const panelRef = useRef<HTMLElement>(null);
  useDismissibleLayer({ open: true, layerRef: panelRef, triggerRef, onDismiss: onClose });
  useFloatingPanel(panelRef, form);
  const sorted = [...notifications].sort((a, b) => b.createdAt - a.createdAt || compareText(a.id, b.id));
  return (
    <section
      ref={panelRef}
      popover={form === "embedded" ? undefined : "manual"}
      className={FORM_CLASSES[form]}
      data-testid="notification-center"
      data-shortcut-overlay="true"
      aria-label={translate("notifications.title")}
    >
      <header>
        <Bell className="i" aria-hidden="true" />
        <b>{translate("notifications.title")}</b>
        {unreadCount > 0 && (
          <Button size="s" tone="quiet" data-testid="notification-mark-all-read" onClick={onMarkAllRead}>
            <CheckCheck className="i i-s" />
            {translate("notifications.markAllRead")}
          </Button>
        )}
        <Button
          icon
          size="s"
          tone="quiet"
          data-testid="notification-center-close"
          aria-label={translate("notifications.close")}
          onClick={() => {
            onClose();
            leadFocus(triggerRef.current);
          }}
        >
          <X className="i" />
        </Button>
      </header>
      {!enabled && (
        <p className="hint" role="status">
          {translate("notifications.disabledHint")}
        </p>
      )}
      {sorted.length === 0 ? (
        <Empty role="status" data-testid="notification-empty" title={translate("notifications.empty")} />
      ) : (
        <ul data-testid="notification-list">
          {sorted.map((notification) => (
            <NotificationEntry
              key={notification.id}
              notification={notification}
              isUnread={enabled && !notification.read}
              onMarkRead={onMarkRead}
              onSelect={() => {
                onSelect(notification);
                onClose();
              }}
            />
          ))}
        </ul>
      )}
    </section>
  );
}

interface EntryProps {
  readonly notification: NotificationRecord;
  readonly isUnread: boolean;
  readonly onSelect: () => void;
  readonly onMarkRead?: ((id: string) => void) | undefined;
}

function NotificationEntry({ notification, isUnread, onSelect, onMarkRead }: EntryProps) {
  const { id, kind, directory, sessionID, sessionTitle, createdAt } = notification;
  const title = useListedTitle(directory, sessionID);
  // The summary of a turn's outcome names the conversation itself.
  const places = [!sessionTitle && sanitizeNotificationText(title), projectName(directory)];
  const label = notificationKindLabel(kind);
  const text = notificationSummaryText(notification);
  const time = formatNotificationTime(createdAt);
  return (
    <li className={isUnread ? "unread" : undefined}>
      {isUnread && <span className="dot" role="img" aria-label={translate("notifications.unreadDot")} />}
      <button type="button" className="notice-entry" data-testid="notification-item" onClick={onSelect}>
        <NotificationKindIcon kind={kind} />
        <span className="kind">{label} </span>
        {time !== "" && <time aria-hidden="true">{time}</time>}
        <span className="text" dir="auto">
          {text}
        </span>
        <span className="place cut" dir="auto" aria-hidden="true">
          {places.filter(Boolean).join(" · ")}
        </span>
      </button>
      {isUnread && onMarkRead && (
        <Button
          icon
          size="s"
          tone="quiet"
          aria-label={translate("notifications.markRead")}
          tip={translate("notifications.markRead")}
          onClick={() => onMarkRead(id)}
        >
          <Check className="i i-s" />
        </Button>
      )}
    </li>
  );
}

const KIND_ICONS: Readonly<Record<NotificationKind, LucideIcon>> = {
  approval: ShieldQuestionMark,
  question: MessageCircleQuestionMark,
  task: SquareCheck,
  error: CircleAlert,
};

export function NotificationKindIcon({ kind }: { readonly kind: NotificationKind }) {
  const Icon = KIND_ICONS[kind];
  return <Icon className="i" aria-hidden="true" />;
}

const GAP = 12;

/** Puts the panel into the top layer, and beside the rail when the bell stands in it. */
function useFloatingPanel(panelRef: RefObject<HTMLElement | null>, form: PanelProps["form"]): void {
  useLayoutEffect(() => {
    const panel = panelRef.current;
    if (!panel || form === "embedded") return;
    panel.showPopover();
    if (form === "row") return;
    const rail = document.querySelector<HTMLElement>('[data-testid="global-rail"]');
    const place = () => {
      const railRight = rail?.getBoundingClientRect().right ?? 0;
      const farthest = Math.max(GAP, innerWidth - panel.offsetWidth - GAP);
      panel.style.setProperty("--notices-left", `${Math.min(railRight + GAP, farthest)}px`);
    };
    place();
    const frames = createFrameCoalescer(place);
    const sizes = new ResizeObserver(frames.request);
    sizes.observe(panel);
    if (rail) sizes.observe(rail);
    window.addEventListener("resize", frames.request);
    return () => {
      sizes.disconnect();
      frames.dispose();
      window.removeEventListener("resize", frames.request);
    };
  }, [panelRef, form]);
}

/** What ends before the user's eyes is unread for a moment. */
const GLANCE_MS = 500;

/** Tells screen readers of new entries. Mounted once for each window. */
export function NotificationLiveStatus({
  unreadCount,
  enabled,
}: {
  readonly unreadCount: number;
  readonly enabled: boolean;
}) {
  useLocale();
  const count = enabled ? unreadCount : 0;
  const [told, setTold] = useState(count);
  useEffect(() => {
    const timer = setTimeout(() => setTold(count), GLANCE_MS);
    return () => clearTimeout(timer);
  }, [count]);
  return (
    <div className="sr" role="status" aria-live="polite" data-testid="notification-live-status">
      {told > 0 ? translate("notifications.unread", { n: told }) : ""}
    </div>
  );
}
