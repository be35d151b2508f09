import { ListCollapse } from "lucide-react";
import { memo, useRef } from "react";
import type { WorkbenchPane } from "../../context-panel/panel/requests";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { RailTooltip } from "../../ui/Tooltip";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { ConversationMenu, type ConversationMenuProps } from "./ConversationMenu";
import { ProjectTabStrip, type ProjectTabStripProps } from "./ProjectTabStrip";
import { WorkbenchPaneMenu } from "./WorkbenchPaneMenu";
import "./topbar.css";

/** What the conversation on show is doing, in a word and as a mark. */
export interface SessionLifecycle {
  readonly state: string;
  readonly label: string;
  readonly mark: MarkState;
}

export interface WorkspaceTopBarProps extends ProjectTabStripProps, ConversationMenuProps {
  readonly rightOpen: boolean;
  readonly outputOpen: boolean;
  readonly activePane: string | null;
  readonly lifecycle: SessionLifecycle | undefined;
  readonly workflowRunningCount: number;
  readonly onPane: (pane: WorkbenchPane) => void;
  readonly onToggleRight: () => void;
  /** Missing until the outputs of a conversation can be shown. */
  readonly onToggleOutput?: (() => void) | undefined;
}

/** Projects on the left, the conversation's tools on the right. */
export const WorkspaceTopBar = memo(function WorkspaceTopBar(props: WorkspaceTopBarProps) {
  const { directory, outputOpen, lifecycle, onToggleOutput } = props;
  useLocale();
  bumpPerformanceAuditCount("workspaceViewTopCommits", directory);
  const barRef = useRef<HTMLElement>(null);
  const summary = translate(outputOpen ? "vt.collapseSummary" : "vt.expandSummary");
  const summaryLabel = lifecycle ? `${summary} · ${lifecycle.label}` : summary;
  return (
    <header ref={barRef} className="viewtop" data-testid="viewtop">
      <RailTooltip railRef={barRef} collapsed placement="below" />
      <ProjectTabStrip {...props} />
      <div className="tools">
        {props.sessionID && onToggleOutput && (
          <Button
            tone="quiet"
            data-testid="tb-toggle-output"
            pressed={outputOpen}
            aria-controls={outputOpen ? "ostrel-output-popover" : undefined}
            aria-label={summaryLabel}
            data-rail-tooltip={summaryLabel}
            onClick={onToggleOutput}
          >
            <ListCollapse className="i" />
            {lifecycle && (
              <StateMark state={lifecycle.mark} label={lifecycle.label} data-task-lifecycle={lifecycle.state} />
            )}
          </Button>
        )}
        <WorkbenchPaneMenu
          rightOpen={props.rightOpen}
          activePane={props.activePane}
          runningCount={props.workflowRunningCount}
          onPane={props.onPane}
          onToggleRight={props.onToggleRight}
        />
        <ConversationMenu {...props} />
      </div>
    </header>
  );
});
