import { Ellipsis } from "lucide-react";
import { type RefObject, useState } from "react";
import { Button } from "../../ui/Button";
import { Menu, MenuItem } from "../../ui/Menu";
import { CLOUD_ACTIVE_STATUSES, type CloudTaskRecord } from "../model/records";
import { isTerminal } from "../model/status";
import { openLocalSession } from "./openSession";
import type { PanelDialog } from "./TaskDialogs";
import { type TaskActions, togglePause, useSourceSession } from "./useTaskActions";

export interface TaskMenuProps {
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
  readonly compact: boolean;
  readonly triggerRef: RefObject<HTMLButtonElement | null>;
  readonly onRefresh?: (() => unknown) | undefined;
  readonly onOpen: (dialog: PanelDialog) => void;
}

export function TaskMenu({ task, actions, compact, triggerRef, onRefresh, onOpen }: TaskMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const source = useSourceSession(task);
  const { directory, isBusy } = actions;
  const isActive = CLOUD_ACTIVE_STATUSES.has(task.status);
  return (
    <>
      <Button
        ref={triggerRef}
        tone="quiet"
        icon
        aria-label="更多云端操作"
        tip="更多操作"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-testid="cloud-task-more-actions"
        onClick={() => setOpen(!isOpen)}
      >
        <Ellipsis className="i" />
      </Button>
      {isOpen && (
        <Menu
          label="更多云端操作"
          align="end"
          triggerRef={triggerRef}
          data-testid="cloud-task-menu"
          onClose={() => setOpen(false)}
        >
          {!compact && onRefresh && <MenuItem onSelect={() => void onRefresh()}>刷新云端任务</MenuItem>}
          {!compact && (
            <MenuItem
              aria-haspopup="dialog"
              data-testid="cloud-task-settings-toggle"
              onSelect={() => onOpen("settings")}
            >
              定时与环境变量
            </MenuItem>
          )}
          {isTerminal(task) && (
            <MenuItem disabled={isBusy} onSelect={() => onOpen("retrieve")}>
              在本地接着做
            </MenuItem>
          )}
          {source && <MenuItem onSelect={() => openLocalSession(directory, source.id)}>回到原对话</MenuItem>}
          {isActive && (
            <MenuItem disabled={isBusy} data-testid="cloud-task-pause" onSelect={() => void togglePause(task, actions)}>
              {task.paused ? "恢复云端任务" : "暂停云端任务"}
            </MenuItem>
          )}
          {isActive && (
            <MenuItem disabled={isBusy} onSelect={() => onOpen("stop")}>
              停止云端任务
            </MenuItem>
          )}
        </Menu>
      )}
    </>
  );
}
