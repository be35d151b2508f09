import {
  FileDiff,
  Files,
  Globe,
  ListChecks,
  ListTodo,
  PanelRight,
  PanelRightClose,
  SquareTerminal,
  Workflow,
} from "lucide-react";
import { useRef, useState } from "react";
import type { WorkbenchPane } from "../../context-panel/panel/requests";
import { translate } from "../../i18n/translate";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { Menu, MenuItem, MenuLine } from "../../ui/Menu";
import { formatShortcutLabel, isApplePlatform, KEYBOARD_SHORTCUTS } from "../../ui/shortcuts";

const PANES = [
  { pane: "files", label: "vt.files", Icon: Files },
  { pane: "terminal", label: "vt.terminal", Icon: SquareTerminal },
  { pane: "diff", label: "vt.diff", Icon: FileDiff },
  { pane: "browser", label: "vt.browser", Icon: Globe },
  { pane: "workflow", label: "workflow.title", Icon: Workflow },
  { pane: "tasks", label: "vt.tasks", Icon: ListTodo },
  { pane: "todos", label: "vt.todos", Icon: ListChecks },
] as const;

/** Some labels end with their keys, as an Apple keyboard names them. */
function paneLabel(key: (typeof PANES)[number]["label"]): { name: string; keys?: string } {
  const label = translate(key);
  const [, name, keys] = /^(.+) ([⌘⌃⇧]+.)$/u.exec(label) ?? [];
  if (!name || !keys) return { name: label };
  return { name, keys: isApplePlatform() ? keys : keys.replace(/[⌘⌃]/u, "Ctrl+").replace("⇧", "Shift+") };
}

export interface WorkbenchPaneMenuProps {
  readonly rightOpen: boolean;
  readonly activePane: string | null;
  readonly runningCount: number;
  readonly onPane: (pane: WorkbenchPane) => void;
  readonly onToggleRight: () => void;
}

/** Opens the workbench at one of its panes. */
export function WorkbenchPaneMenu(props: WorkbenchPaneMenuProps) {
  const { rightOpen, activePane, runningCount, onPane, onToggleRight } = props;
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const shortcut = KEYBOARD_SHORTCUTS.find(({ id }) => id === "toggle-right");
  const label = translate("vt.workbench");
  return (
    <>
      <Button
        ref={trigger}
        tone="quiet"
        icon
        data-testid="tb-toggle-right"
        pressed={rightOpen}
        aria-label={runningCount > 0 ? translate("vt.workbenchRunning", { n: runningCount }) : label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-rail-tooltip={shortcut ? `${label} ${formatShortcutLabel(shortcut)}` : label}
        onClick={() => setOpen(!isOpen)}
      >
        <PanelRight className="i" />
        {runningCount > 0 && <Badge count={runningCount} />}
      </Button>
      {isOpen && (
        <Menu label={label} triggerRef={trigger} align="end" onClose={() => setOpen(false)}>
          {rightOpen && (
            <>
              <MenuItem data-testid="workbench-close" icon={<PanelRightClose className="i" />} onSelect={onToggleRight}>
                {translate("vt.rightClose")}
              </MenuItem>
              <MenuLine />
            </>
          )}
          {PANES.map(({ pane, label: key, Icon }) => {
            const { name, keys } = paneLabel(key);
            return (
              <MenuItem
                key={pane}
                data-testid={`vt-pane-${pane}`}
                aria-current={(rightOpen && activePane === pane) || undefined}
                icon={<Icon className="i" />}
                keys={keys}
                onSelect={() => onPane(pane)}
              >
                {name}
                {pane === "workflow" && runningCount > 0 && ` ${translate("trace.running")} ${runningCount}`}
              </MenuItem>
            );
          })}
        </Menu>
      )}
    </>
  );
}
