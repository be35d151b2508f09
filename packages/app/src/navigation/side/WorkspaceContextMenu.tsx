import { FolderOpen, FolderX, Orbit, Pin, PinOff } from "lucide-react";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { projectName } from "../../state/workspaces";
import { Menu, MenuHead, MenuItem, MenuLine } from "../../ui/Menu";

export interface WorkspaceMenuState {
  readonly directory: string;
  readonly x: number;
  readonly y: number;
}

export interface WorkspaceContextMenuProps {
  readonly state: WorkspaceMenuState;
  readonly pinned: boolean;
  readonly onPin: () => void;
  readonly onOpenInFileManager?: (() => void) | undefined;
  readonly onManageGalaxy?: (() => void) | undefined;
  readonly onRemove: () => void;
  readonly onClose: () => void;
}

/** What can be done with a project, without touching its files. */
export function WorkspaceContextMenu(props: WorkspaceContextMenuProps) {
  const { state, pinned, onOpenInFileManager, onManageGalaxy } = props;
  useLocale();
  const isWindows = document.documentElement.dataset["ostrelPlatform"] === "win32";
  const name = projectName(state.directory);
  return (
    <Menu
      label={name}
      title={state.directory}
      data-testid="workspace-context-menu"
      point={state}
      onClose={props.onClose}
      onContextMenu={(event) => event.preventDefault()}
    >
      <MenuHead>{name}</MenuHead>
      <MenuItem icon={pinned ? <PinOff className="i" /> : <Pin className="i" />} onSelect={props.onPin}>
        {translate(pinned ? "workspace.unpin" : "workspace.pin")}
      </MenuItem>
      {onOpenInFileManager && (
        <MenuItem icon={<FolderOpen className="i" />} onSelect={onOpenInFileManager}>
          {translate(isWindows ? "workspace.showInExplorer" : "workspace.showInFinder")}
        </MenuItem>
      )}
      {onManageGalaxy && (
        <MenuItem icon={<Orbit className="i" />} onSelect={onManageGalaxy}>
          {translate("home.galaxy.groupMenu")}
        </MenuItem>
      )}
      <MenuLine />
      <MenuItem
        danger
        icon={<FolderX className="i" />}
        hint={inLanguage("磁盘上的文件夹保留不变", "The folder stays on disk")}
        onSelect={props.onRemove}
      >
        {translate("workspace.removeProject")}
      </MenuItem>
    </Menu>
  );
}
