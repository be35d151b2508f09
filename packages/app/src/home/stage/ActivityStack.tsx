import { ChevronRight, Clock, ShieldQuestionMark, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import type { SessionSummary } from "../../session/lifecycle/summaries";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { leadFocus } from "../../ui/writers";
import "./ActivityStack.css";
import { RecentSessionRow, type RecentSessionRowProps } from "../RecentSessionRow";

const SHOWN_RECENT = 3;

export interface HomeApprovals {
  readonly count: number;
  readonly title: string;
  readonly dir: string;
  readonly sessionID: string;
}

interface ApprovalsProps {
  readonly approvals: HomeApprovals | null;
  readonly onOpenApprovals?: (() => void) | undefined;
}

function ApprovalsWidget({ approvals, onOpenApprovals }: ApprovalsProps) {
  const count = approvals?.count ?? 0;
  const canOpen = count > 0 && onOpenApprovals !== undefined;
  const Tag = canOpen ? "button" : "div";
  return (
    <Tag
      {...(canOpen ? { type: "button", onClick: onOpenApprovals } : { tabIndex: -1 })}
      className={count > 0 ? "widget approvals" : "widget approvals quiet"}
      data-testid="home-approvals"
      data-home-scene-role="primary"
      data-home-scene-surface="control"
    >
      <span className="count num" data-home-scene-role="primary" data-home-scene-surface="label">
        {count}
      </span>
      <span className="grow">
        <b data-home-scene-role="primary" data-home-scene-surface="label">
          {translate("home.approvals")}
        </b>
        <span className="cut muted" data-home-scene-role="secondary" data-home-scene-surface="label">
          {approvals?.title ?? translate("home.approvalsNone")}
        </span>
      </span>
      {canOpen && <ChevronRight className="i i-s" aria-hidden="true" />}
    </Tag>
  );
}

export interface ActivityStackProps extends ApprovalsProps {
  readonly recent: readonly SessionSummary[];
  readonly now: Date;
  readonly onSelectSession: RecentSessionRowProps["onSelect"];
  readonly onShowRecent: () => void;
  /** Where there is no room for the stack, a trigger opens it over the galaxy. */
  readonly isPanelOpen: boolean;
  readonly onClosePanel: () => void;
}

/** What waits for the user, and what to go on with. */
export function ActivityStack(props: ActivityStackProps) {
  const { approvals, onOpenApprovals, recent, now, onSelectSession, onShowRecent, isPanelOpen, onClosePanel } = props;
  const rootRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isPanelOpen) return;
    leadFocus(rootRef.current?.querySelector<HTMLElement>('[data-testid="home-approvals"]'));
  }, [isPanelOpen]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (!isPanelOpen || event.key !== "Escape") return;
    event.stopPropagation();
    onClosePanel();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes the panel from anywhere inside
    <div ref={rootRef} className="wdg-stack" data-open={isPanelOpen || undefined} onKeyDown={onKeyDown}>
      <Button
        icon
        tone="quiet"
        size="s"
        className="wdg-stack-close"
        aria-label={translate("scratch.close")}
        onClick={onClosePanel}
      >
        <X className="i i-s" aria-hidden="true" />
      </Button>
      <ApprovalsWidget approvals={approvals} onOpenApprovals={onOpenApprovals} />
      <section
        className="widget recent"
        data-testid="home-recent"
        data-home-scene-role="secondary"
        data-home-scene-surface="control"
      >
        <h3>
          <Clock
            className="i i-s"
            aria-hidden="true"
            data-home-scene-role="secondary"
            data-home-scene-surface="label"
          />
          <span data-home-scene-role="secondary" data-home-scene-surface="label">
            {translate("home.recent")}
          </span>
          <Button
            tone="quiet"
            size="s"
            data-home-scene-role="interactive"
            data-home-scene-surface="control"
            onClick={onShowRecent}
          >
            {translate("home.recentAll")}
          </Button>
        </h3>
        {recent.slice(0, SHOWN_RECENT).map((session) => (
          <RecentSessionRow
            key={`${session.directory}\n${session.id}`}
            session={session}
            now={now}
            onSelect={onSelectSession}
          />
        ))}
      </section>
    </div>
  );
}

export interface ActivityTriggersProps {
  readonly approvals: number;
  readonly recent: number;
  readonly isPanelOpen: boolean;
  readonly onTogglePanel: () => void;
  readonly onShowRecent: () => void;
}

/** The stack's buttons for the toolbar, where there is no room for the stack itself. */
export function ActivityTriggers(props: ActivityTriggersProps) {
  const { approvals, recent, isPanelOpen, onTogglePanel, onShowRecent } = props;
  const approvalsLabel = `${translate("home.approvals")}: ${approvals}`;
  const recentLabel = `${translate("home.recent")}: ${recent}`;
  return (
    <span className="activity-triggers">
      <Button
        icon
        tone="quiet"
        data-testid="home-approvals-trigger"
        data-home-scene-role="interactive"
        data-home-scene-surface="control"
        aria-label={approvalsLabel}
        tip={approvalsLabel}
        aria-expanded={isPanelOpen}
        onClick={onTogglePanel}
      >
        <ShieldQuestionMark className="i" aria-hidden="true" />
        {approvals > 0 && <Badge count={approvals} />}
      </Button>
      <Button
        icon
        tone="quiet"
        data-testid="home-recent-trigger"
        data-home-scene-role="interactive"
        data-home-scene-surface="control"
        aria-label={recentLabel}
        tip={recentLabel}
        onClick={onShowRecent}
      >
        <Clock className="i" aria-hidden="true" />
      </Button>
    </span>
  );
}
