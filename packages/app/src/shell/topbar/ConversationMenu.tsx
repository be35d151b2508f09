import {
  Archive,
  Download,
  Ellipsis,
  GitFork,
  History,
  MessagesSquare,
  Pencil,
  PictureInPicture2,
  Smartphone,
  Trash2,
} from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import type { WorkspaceMode } from "../../state/activeSession";
import "../../ui/Badge.css";
import { Button } from "../../ui/Button";
import { Menu, MenuCheck, MenuItem, MenuLine } from "../../ui/Menu";

export interface ConversationMenuProps {
  readonly mode: WorkspaceMode;
  /** The conversation on show. */
  readonly sessionID: string | undefined;
  readonly canExport: boolean;
  readonly includeReasoning: boolean;
  readonly onIncludeReasoningChange: (include: boolean) => void;
  readonly onExportMarkdown: () => void;
  readonly onContact?: ((returnFocus: HTMLElement | null) => void) | undefined;
  /** Missing outside the desktop application. */
  readonly onNewWindow?: (() => void) | undefined;
  readonly onRename?: ((returnFocus: HTMLElement | null) => void) | undefined;
  readonly onTimeline?: (() => void) | undefined;
  readonly onFork?: (() => void) | undefined;
  readonly onDelete?: (() => Promise<void>) | undefined;
}

/** A menu entry for what the engine can't do yet. */
function PendingItem(props: { readonly icon: ReactNode; readonly name: string; readonly reason: string }) {
  return (
    <MenuItem icon={props.icon} disabledReason={props.reason}>
      {props.name} <span className="badge plain">{translate("vt.pendingEngine")}</span>
    </MenuItem>
  );
}

/** What can be done with the conversation on show. */
export function ConversationMenu(props: ConversationMenuProps) {
  const { mode, sessionID, canExport, includeReasoning, onContact, onNewWindow, onRename, onTimeline, onFork } = props;
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const needsSession = sessionID ? undefined : translate("vt.needSession");
  const label = translate("vt.sessionMenu");

  return (
    <>
      <Button
        ref={trigger}
        tone="quiet"
        icon
        data-testid="session-menu"
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-rail-tooltip={label}
        onClick={() => setOpen(!isOpen)}
      >
        <Ellipsis className="i" />
      </Button>
      {isOpen && (
        <Menu
          label={label}
          triggerRef={trigger}
          align="end"
          data-ostrel-menu="conversation"
          onClose={() => setOpen(false)}
        >
          {onContact && (
            <>
              <MenuItem
                data-testid="peer-contact"
                icon={<MessagesSquare className="i" />}
                disabledReason={
                  sessionID ? undefined : inLanguage("请先打开一个本地对话", "Open a local conversation first")
                }
                onSelect={() => onContact(trigger.current)}
              >
                {inLanguage("联系其他对话", "Contact another conversation")}
              </MenuItem>
              <MenuLine />
            </>
          )}
          <MenuItem
            data-testid="export-markdown"
            icon={<Download className="i" />}
            disabledReason={canExport ? undefined : translate("vt.needSession")}
            onSelect={props.onExportMarkdown}
          >
            {translate("export.button")}
          </MenuItem>
          {mode === "code" && (
            <MenuCheck
              data-testid="export-reasoning"
              icon={<span className="i" />}
              checked={includeReasoning}
              onChange={() => props.onIncludeReasoningChange(!includeReasoning)}
            >
              {translate("export.reasoning")}
            </MenuCheck>
          )}
          <MenuLine />
          {onNewWindow && (
            <MenuItem icon={<PictureInPicture2 className="i" />} onSelect={onNewWindow}>
              {translate("tb.newWindow")}
            </MenuItem>
          )}
          <PendingItem icon={<Smartphone className="i" />} name={translate("vt.ios")} reason={translate("vt.iosWhy")} />
          <MenuLine />
          {onRename && (
            <MenuItem
              data-testid="session-rename-active"
              icon={<Pencil className="i" />}
              disabledReason={needsSession}
              onSelect={() => onRename(trigger.current)}
            >
              {translate("vt.rename")}
            </MenuItem>
          )}
          {onTimeline && (
            <MenuItem
              icon={<History className="i" />}
              hint={translate("vt.timelineHint")}
              disabledReason={needsSession}
              onSelect={onTimeline}
            >
              {translate("vt.timeline")}
            </MenuItem>
          )}
          {onFork && (
            <MenuItem
              icon={<GitFork className="i" />}
              title={translate("fork.tooltip")}
              keys="F"
              disabledReason={needsSession}
              onSelect={onFork}
            >
              {translate("vt.fork")}
            </MenuItem>
          )}
          <PendingItem
            icon={<Archive className="i" />}
            name={translate("vt.archive")}
            reason={translate("vt.archiveWhy")}
          />
          {props.onDelete && (
            <MenuItem
              danger
              icon={<Trash2 className="i" />}
              keys="D"
              confirm={translate("session.confirmDelete")}
              disabledReason={needsSession}
              // The menu has to be gone before the conversation goes.
              onSelect={() => setTimeout(() => void props.onDelete?.())}
            >
              {translate("vt.delete")}
            </MenuItem>
          )}
        </Menu>
      )}
    </>
  );
}
