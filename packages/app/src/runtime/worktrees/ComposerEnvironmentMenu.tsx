import { Check, ChevronDown, FolderGit2, GitBranch, Monitor, Plus } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { inLanguage, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { useLatest } from "../../ui/hooks";
import { useDismissibleLayer, useLayerFocus } from "../../ui/layers";
import { moveMenuFocus } from "../../ui/Menu";
import { useRuntimeBoot } from "../provider/hooks";
import { positionEnvironmentMenu, worktreeLabel } from "./environmentModel";
import { type ListChildRepositories, useEnvironment } from "./useEnvironment";
import "./ComposerEnvironmentMenu.css";

/** On Windows the buttons of the window itself stand at the top. */
const WINDOWS_TOP_MARGIN_PX = 44;

export interface EnvironmentMenuProps {
  readonly sessionID?: string | undefined;
  /** Finds the repositories below a workspace that is none itself. */
  readonly listRepositories: ListChildRepositories;
}

/** Shows whether the window works in the repository or in a worktree of it, and moves it to another one. */
export function ComposerEnvironmentMenu({ sessionID, listRepositories }: EnvironmentMenuProps) {
  useLocale();
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [openedFor, setOpenedFor] = useState<{ readonly sessionID: string | undefined }>();
  const isOpen = openedFor !== undefined && openedFor.sessionID === sessionID;
  const [createsFrom, setCreatesFrom] = useState(false);
  const close = () => {
    setOpenedFor(undefined);
    setCreatesFrom(false);
  };
  const environment = useEnvironment(useRuntimeBoot().directory, isOpen, listRepositories, close);
  const label = translate(environment.mode === "worktree" ? "environment.worktree" : "environment.local");

  return (
    <>
      <Button
        ref={triggerRef}
        tone="quiet"
        size="s"
        aria-label={label}
        tip={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-testid="composer-environment-trigger"
        onClick={() => (isOpen ? close() : setOpenedFor({ sessionID }))}
      >
        {environment.mode === "worktree" ? <GitBranch className="i" /> : <Monitor className="i" />}
        {label}
        <ChevronDown className="i i-s" />
      </Button>
      {isOpen && (
        <EnvironmentMenu
          triggerRef={triggerRef}
          environment={environment}
          createsFrom={createsFrom}
          onToggleCreate={() => setCreatesFrom(!createsFrom)}
          onClose={close}
        />
      )}
    </>
  );
}

interface MenuProps {
  readonly triggerRef: RefObject<HTMLButtonElement | null>;
  readonly environment: ReturnType<typeof useEnvironment>;
  /** A click on a repository then makes a new worktree of it, instead of moving the window there. */
  readonly createsFrom: boolean;
  readonly onToggleCreate: () => void;
  readonly onClose: () => void;
}

function EnvironmentMenu({ triggerRef, environment, createsFrom, onToggleCreate, onClose }: MenuProps) {
  const { mode, directory, localDirectory, isOutsideGit, phase, isCreating, errorText } = environment;
  const { worktrees, repositories, choose, create } = environment;
  const menuRef = useRef<HTMLDivElement>(null);
  useDismissibleLayer({ open: true, layerRef: menuRef, triggerRef, onDismiss: onClose });
  useLayerFocus(menuRef, (menu) => menu.querySelector<HTMLElement>('[role^="menuitem"]:not(:disabled)'));
  usePlacement(menuRef, triggerRef, onClose);

  const count = repositories.length;
  const startCreation = () => {
    const [only] = repositories;
    if (!isOutsideGit) void create(localDirectory);
    else if (count === 1 && only) void create(only.directory);
    else onToggleCreate();
  };

  return createPortal(
    <div
      ref={menuRef}
      role="menu"
      tabIndex={-1}
      popover="manual"
      aria-label={translate("environment.title")}
      className="menu environment-menu"
      data-shortcut-overlay="true"
      onKeyDown={(event) => {
        if (moveMenuFocus(event.currentTarget, event.key)) event.preventDefault();
      }}
    >
      <header>
        <b>{translate("environment.title")}</b>
        <p>{translate("environment.hint")}</p>
      </header>
      <Choice checked={mode === "local"} onClick={() => choose(localDirectory)}>
        {translate("environment.local")}
      </Choice>
      {!isOutsideGit &&
        worktrees.map((path) => (
          <Choice key={path} checked={path === directory} note={path} onClick={() => choose(path)}>
            {worktreeLabel(path)}
          </Choice>
        ))}
      {isOutsideGit && count > 0 && (
        <>
          <p role="status">
            {createsFrom
              ? inLanguage("点击子仓库以新建隔离工作树：", "Choose a repository for the new isolated worktree:")
              : inLanguage(`包含 ${count} 个子 Git 仓库：`, `Git repositories in this folder: ${count}`)}
          </p>
          <div className="environment-repositories">
            {repositories.map((repository) => (
              <Item
                key={repository.directory}
                icon={<FolderGit2 className="i" />}
                note={repository.directory}
                disabled={isCreating}
                data-testid={createsFrom ? "environment-create-from-repo" : "environment-child-repo"}
                onClick={() => (createsFrom ? void create(repository.directory) : choose(repository.directory))}
              >
                {createsFrom && "+ "}
                {repository.relativePath}
              </Item>
            ))}
          </div>
        </>
      )}
      {isOutsideGit && count === 0 && phase === "idle" && (
        <p role="status" data-testid="environment-non-git-hint">
          {inLanguage(
            "当前目录未包含 Git 仓库，无法创建隔离工作树。",
            "The current directory has no Git repository, so no isolated worktree can be created.",
          )}
        </p>
      )}
      {phase === "loading" && <p role="status">{translate("environment.loading")}</p>}
      {phase === "error" && (
        <p role="alert" className="environment-error">
          {errorText}
        </p>
      )}
      <hr />
      <Item
        icon={<Plus className="i" />}
        disabled={isCreating || (isOutsideGit && (phase === "loading" || count === 0))}
        data-testid="composer-environment-create"
        onClick={startCreation}
      >
        {isCreating
          ? translate("environment.creating")
          : createsFrom
            ? inLanguage("返回子仓库列表", "Back to the repositories")
            : translate("environment.create")}
      </Item>
    </div>,
    document.body,
  );
}

interface ItemProps extends ComponentPropsWithRef<"button"> {
  readonly icon?: ReactNode;
  readonly note?: string;
}

/** A row that leaves the menu open. */
function Item({ icon, note, children, ...rest }: ItemProps) {
  return (
    <button type="button" role="menuitem" tabIndex={-1} className="item" {...rest}>
      {icon}
      <span className="grow">
        {children}
        {note !== undefined && <span className="hint">{note}</span>}
      </span>
      {rest["aria-checked"] && <Check className="i i-s" />}
    </button>
  );
}

function Choice({ checked, ...rest }: Omit<ItemProps, "icon"> & { readonly checked: boolean }) {
  return <Item {...rest} role="menuitemradio" aria-checked={checked} />;
}

/** Keeps the menu beside its trigger. Scrolling that moves the trigger, or resizing the window, closes it. */
function usePlacement(
  menuRef: RefObject<HTMLDivElement | null>,
  triggerRef: RefObject<HTMLButtonElement | null>,
  onClose: () => void,
): void {
  const closeRef = useLatest(onClose);

  useLayoutEffect(() => {
    const [menu, trigger] = [menuRef.current, triggerRef.current];
    if (!menu || !trigger) return;
    menu.showPopover();
    const place = () => {
      const frame = trigger.closest('[data-testid="composer-frame"]')?.getBoundingClientRect();
      const isWindows = document.documentElement.dataset["ostrelPlatform"] === "win32";
      menu.style.width = "";
      const { left, top, width } = positionEnvironmentMenu(
        trigger.getBoundingClientRect(),
        { width: menu.offsetWidth, height: menu.offsetHeight },
        { width: document.documentElement.clientWidth, height: document.documentElement.clientHeight },
        isWindows ? WINDOWS_TOP_MARGIN_PX : undefined,
        frame,
      );
      Object.assign(menu.style, { left: `${left}px`, top: `${top}px`, width: `${width}px` });
    };
    place();
    const close = () => closeRef.current();
    const onScroll = (event: Event) => {
      if (!(event.target instanceof Node) || event.target.contains(trigger)) close();
    };
    // The menu's content changes while it is open.
    const content = new MutationObserver(place);
    content.observe(menu, { childList: true, subtree: true, characterData: true });
    window.addEventListener("resize", close);
    window.addEventListener("scroll", onScroll, true);
    return () => {
      content.disconnect();
      window.removeEventListener("resize", close);
      window.removeEventListener("scroll", onScroll, true);
    };
  }, [menuRef, triggerRef, closeRef]);
}
