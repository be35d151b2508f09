import { Shapes } from "lucide-react";
import { memo, type ReactNode, useRef } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useSseState } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { BrandMark } from "../../ui/brand/BrandMark";
import { isApplePlatform } from "../../ui/shortcuts";
import { RailTooltip } from "../../ui/Tooltip";
import { ModeTabs } from "./ModeTabs";
import { RailIcon } from "./RailIcon";
import "./rails.css";

export interface GlobalRailProps {
  readonly mode: WorkspaceMode;
  readonly showModeSwitcher: boolean;
  readonly onChangeMode: (mode: WorkspaceMode) => void;
  readonly onGoHome: () => void;
  readonly onOpenPalette?: (() => void) | undefined;
  readonly onOpenRecent?: (() => void) | undefined;
  /** The sidebar shows the recent conversations of all projects. */
  readonly recentActive?: boolean;
  readonly recentExpanded?: boolean;
  /** On the home view: whether its navigation is open. */
  readonly homeExpanded?: boolean | undefined;
  readonly notificationCenter?: ReactNode;
  readonly accountMenu?: ReactNode;
  readonly updateEntry?: ReactNode;
  /** The home view's pages, or what belongs to the project. */
  readonly children?: ReactNode;
}

function ConnectionStatus() {
  const state = useSseState();
  const label = translate("tb.connectionStatus", { state });
  return (
    <div
      className={state === "connected" ? "sr" : "connection-status"}
      data-testid="connection-status"
      data-state={state}
      role="status"
      aria-label={label}
      title={label}
    >
      <span className="sr">{state}</span>
    </div>
  );
}

/** The bar at the left edge of each window. On the home view it widens to a navigation. */
export const GlobalRail = memo(function GlobalRail(props: GlobalRailProps) {
  const { mode, homeExpanded, recentActive = false, recentExpanded, onOpenPalette, onOpenRecent, updateEntry } = props;
  useLocale();
  const railRef = useRef<HTMLElement>(null);
  const isHome = homeExpanded !== undefined;
  return (
    <aside
      ref={railRef}
      id="global-rail"
      className={isHome ? "home-nav" : "rail"}
      data-testid="global-rail"
      data-home-expanded={homeExpanded}
      aria-label={translate("rail.globalNavigation")}
    >
      <RailTooltip railRef={railRef} collapsed={homeExpanded !== true} />
      {!isHome && (
        <button
          type="button"
          className="rail-btn"
          data-testid="tb-home"
          aria-label={translate("rail.home")}
          title={`${translate("rail.home")} ${isApplePlatform() ? "⌘⇧H" : "Ctrl+Shift+H"}`}
          data-rail-tooltip=""
          onClick={props.onGoHome}
        >
          <BrandMark size={32} />
        </button>
      )}
      {isHome && props.children}
      {props.showModeSwitcher && <ModeTabs mode={mode} onChange={props.onChangeMode} />}
      {!isHome && onOpenRecent && (
        <button
          type="button"
          className="rail-btn"
          data-testid="rail-recent"
          aria-label={translate("rail.recentGlobal")}
          data-rail-tooltip={translate("rail.recentGlobal")}
          aria-controls="ostrel-sidebar"
          aria-pressed={recentActive}
          aria-expanded={recentExpanded}
          onClick={onOpenRecent}
        >
          <RailIcon name="recent" selected={recentActive} />
        </button>
      )}
      {!isHome && props.children}
      {!isHome && updateEntry}
      <span className="gap" />
      {!isHome && onOpenPalette && (
        <button
          type="button"
          className="rail-btn"
          data-testid="rail-search-tools"
          aria-label={translate("palette.title")}
          data-rail-tooltip={translate("palette.title")}
          onClick={onOpenPalette}
        >
          <Shapes className="i i-l" />
        </button>
      )}
      {!isHome && props.notificationCenter}
      <ConnectionStatus />
      {props.accountMenu}
      {isHome && updateEntry}
    </aside>
  );
});
