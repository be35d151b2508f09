import { PanelLeft, PanelLeftOpen, Search, SlidersHorizontal } from "lucide-react";
import { memo } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import "./rails.css";

export interface SessionNavigationActionsProps {
  /** The column that the first button controls is closed. */
  readonly collapsed: boolean;
  readonly sidebarAvailable?: boolean;
  readonly home?: boolean;
  readonly onToggleSidebar: () => void;
  /** Missing until there is something to search. */
  readonly onSearch?: (() => void) | undefined;
  readonly onFilter?: (() => void) | undefined;
  readonly filterActive: boolean;
}

function collapseLabel(home: boolean, collapsed: boolean): MessageKey {
  if (home) return collapsed ? "nav.expandHome" : "nav.collapseHome";
  return collapsed ? "nav.expandSessions" : "nav.collapseSessions";
}

/** The buttons beside the window's own controls. */
export const SessionNavigationActions = memo(function SessionNavigationActions(props: SessionNavigationActionsProps) {
  const { collapsed, sidebarAvailable = true, home = false, onToggleSidebar, onSearch, onFilter, filterActive } = props;
  useLocale();
  const label = translate(collapseLabel(home, collapsed));
  const isHidden = home && collapsed;
  const CollapseIcon = collapsed ? PanelLeftOpen : PanelLeft;
  return (
    <div
      className="session-navigation-actions desktop-no-drag"
      role="group"
      aria-label={translate(home ? "nav.homeActions" : "nav.sessions")}
      data-testid="session-navigation-actions"
      data-home-collapsed={isHidden || undefined}
    >
      <Button
        tone="quiet"
        icon
        data-testid="session-navigation-collapse"
        aria-label={label}
        aria-controls={sidebarAvailable ? (home ? "global-rail" : "ostrel-sidebar") : undefined}
        aria-expanded={sidebarAvailable ? !collapsed : undefined}
        disabled={!sidebarAvailable}
        tip={sidebarAvailable ? `${label} (Ctrl/⌘ B)` : translate("nav.enterProject")}
        onClick={onToggleSidebar}
      >
        <CollapseIcon className="i" />
      </Button>
      {onSearch && (
        <Button
          tone="quiet"
          icon
          data-testid="session-navigation-search"
          aria-label={translate("session.search")}
          tip={`${translate("session.search")} (Ctrl/⌘ Shift K)`}
          inert={isHidden}
          aria-hidden={isHidden}
          onClick={onSearch}
        >
          <Search className="i" />
        </Button>
      )}
      {onFilter && (
        <Button
          tone="quiet"
          icon
          data-testid="session-navigation-filter"
          aria-label={translate("session.filter")}
          tip={translate("session.filter")}
          pressed={filterActive}
          inert={isHidden}
          aria-hidden={isHidden}
          onClick={onFilter}
        >
          <SlidersHorizontal className="i" />
        </Button>
      )}
    </div>
  );
});
