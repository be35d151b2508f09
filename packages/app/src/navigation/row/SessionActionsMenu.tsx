import { Archive, Ellipsis, GitFork, Pencil, PictureInPicture2, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { useLatest } from "../../ui/hooks";
import { Menu, MenuHead, MenuItem, MenuLine } from "../../ui/Menu";

/** A trigger that moves further than this has scrolled away from its menu. */
const MOVED_PX = 2;

export interface SessionActionsMenuProps {
  readonly label: string;
  /** Gets the trigger, which the rename dialog gives the focus back to. */
  readonly onRename: (returnFocus: HTMLElement) => void;
  readonly onOpenInNewWindow?: (() => void) | undefined;
  readonly onFork?: (() => void) | undefined;
  readonly onDelete?: (() => void) | undefined;
  readonly onOpenChange?: ((isOpen: boolean) => void) | undefined;
  readonly disabled?: boolean;
}

/** The button beside a conversation's row, with all that can be done to it. */
export function SessionActionsMenu(props: SessionActionsMenuProps) {
  const { label, disabled = false } = props;
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const name = translate("session.actionsNamed", { title: label });
  return (
    <>
      <Button
        ref={triggerRef}
        icon
        size="s"
        tone="quiet"
        className="session-actions-trigger"
        data-testid="session-actions"
        aria-label={name}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        tip={name}
        onClick={(event) => {
          event.stopPropagation();
          setOpen(!isOpen);
        }}
      >
        <Ellipsis className="i" />
      </Button>
      {isOpen &&
        !disabled &&
        // Not in the row: when a list changes its order, rows move in the document, and an open popover is hidden by that.
        createPortal(<OpenMenu {...props} triggerRef={triggerRef} onClose={() => setOpen(false)} />, document.body)}
    </>
  );
}

interface OpenMenuProps extends SessionActionsMenuProps {
  readonly triggerRef: React.RefObject<HTMLButtonElement | null>;
  readonly onClose: () => void;
}

function OpenMenu({ triggerRef, onClose, ...props }: OpenMenuProps) {
  const { label, onRename, onOpenInNewWindow, onFork, onDelete, onOpenChange } = props;
  const renameRef = useRef<HTMLButtonElement>(null);
  const close = useLatest(onClose);

  useEffect(() => {
    onOpenChange?.(true);
    return () => onOpenChange?.(false);
  }, [onOpenChange]);

  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      // If the user was writing in a field, the menu itself has the focus and keeps it.
      if (document.activeElement?.role !== "menu") renameRef.current?.focus({ preventScroll: true });
    });
    const start = triggerRef.current?.getBoundingClientRect();
    const onResize = () => close.current();
    const onScroll = ({ target }: Event) => {
      // An answer beside the list scrolls all the time.
      if (!(target instanceof Node && target.contains(triggerRef.current))) return;
      const box = triggerRef.current?.getBoundingClientRect();
      const hasMoved =
        !box || !start || Math.abs(box.top - start.top) > MOVED_PX || Math.abs(box.left - start.left) > MOVED_PX;
      if (hasMoved) close.current();
    };
    window.addEventListener("resize", onResize);
    window.addEventListener("scroll", onScroll, true);
    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener("resize", onResize);
      window.removeEventListener("scroll", onScroll, true);
    };
  }, [triggerRef, close]);

  return (
    <Menu label={label} triggerRef={triggerRef} align="end" data-testid="session-actions-menu" onClose={onClose}>
      <MenuHead>{label}</MenuHead>
      {onFork && (
        <MenuItem icon={<GitFork className="i" />} title={translate("fork.tooltip")} onSelect={onFork}>
          {translate("quickFork.action")}
        </MenuItem>
      )}
      {onOpenInNewWindow && (
        <MenuItem icon={<PictureInPicture2 className="i" />} onSelect={onOpenInNewWindow}>
          {translate("session.openNewWindow")}
        </MenuItem>
      )}
      <MenuItem
        ref={renameRef}
        icon={<Pencil className="i" />}
        onSelect={() => triggerRef.current && onRename(triggerRef.current)}
      >
        {translate("session.rename")}
      </MenuItem>
      <MenuItem
        icon={<Archive className="i" />}
        disabledReason={translate("session.archiveWhy")}
        title={translate("session.archiveWhy")}
      >
        {translate("session.archive")}
      </MenuItem>
      {onDelete && (
        <>
          <MenuLine />
          <MenuItem
            danger
            icon={<Trash2 className="i" />}
            confirm={translate("session.confirmDelete")}
            onSelect={onDelete}
          >
            {translate("session.delete")}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
