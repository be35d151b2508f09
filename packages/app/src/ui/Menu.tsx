import { Check } from "lucide-react";
import {
  type ComponentPropsWithRef,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  use,
  useRef,
  useState,
} from "react";
import "./List.css";
import "./Menu.css";
import { useLatest } from "./hooks";
import { SETTLE_MS } from "./keptFocus";
import {
  type ElementRef,
  focusReturnTarget,
  isComposingKey,
  type LayerAlign,
  type LayerSide,
  useAnchoredLayer,
  useDismissibleLayer,
  useLayerFocus,
} from "./layers";
import { keyCharacter } from "./shortcuts";
import { hasWords } from "./writers";

export interface MenuProps extends Omit<ComponentPropsWithRef<"div">, "ref"> {
  label: string;
  onClose: () => void;
  /** The button that opened the menu: it stands beside it and gets the focus back. */
  triggerRef?: ElementRef | undefined;
  /** Opens at a point instead, for context menus. */
  point?: { x: number; y: number } | undefined;
  side?: LayerSide | undefined;
  align?: LayerAlign | undefined;
}

export interface MenuItemProps extends Omit<ComponentPropsWithRef<"button">, "onSelect" | "onClick"> {
  icon?: ReactNode;
  /** A second line, muted. */
  hint?: ReactNode;
  keys?: string | undefined;
  danger?: boolean | undefined;
  /** Why the row can't be chosen now; it stays in the menu and says so. */
  disabledReason?: string | undefined;
  /** Set for a row that is one of several choices. */
  checked?: boolean | undefined;
  /** For what can't be taken back: the first press only shows this question in the row, the second acts. */
  confirm?: string | undefined;
  onSelect?: (() => void) | undefined;
}

const MenuContext = createContext<(act?: () => void) => void>((act) => act?.());

const ITEM_SELECTOR = '[role^="menuitem"]';

function enabledItems(menu: HTMLElement): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>(ITEM_SELECTOR)].filter(
    (item) => item.getAttribute("aria-disabled") !== "true" && !item.hasAttribute("disabled"),
  );
}

/** The keys inside a menu: arrows wrap, Home and End. Answers whether the key was taken. */
export function moveMenuFocus(menu: HTMLElement, key: string): boolean {
  if (!["ArrowDown", "ArrowUp", "Home", "End"].includes(key)) return false;
  const items = enabledItems(menu);
  const current = items.findIndex((item) => item.matches(":focus"));
  const last = items.length - 1;
  const next =
    key === "Home"
      ? 0
      : key === "End"
        ? last
        : key === "ArrowDown"
          ? (current + 1) % items.length
          : current > 0
            ? current - 1
            : last;
  items[next]?.focus();
  return true;
}

/** A character that comes sooner behind another one belongs to the same words. */
const WORDS_PAUSE_MS = 1_000;

/** Leads to the row that shows this key. Within words it leads away from all rows: Enter behind them presses nothing. */
function followKey(event: KeyboardEvent<HTMLElement>, isInWords: boolean): boolean {
  if (!/^\S$/u.test(event.key) || event.ctrlKey || event.metaKey || event.altKey) return false;
  const menu = event.currentTarget;
  const key = keyCharacter(event).toUpperCase();
  const item = isInWords ? undefined : enabledItems(menu).find((each) => each.dataset.keys === key);
  (item ?? menu).focus();
  return item !== undefined;
}

/** An open menu. Mount it while it is open; it closes through `onClose`. */
export function Menu(props: MenuProps) {
  const { label, onClose, triggerRef, point, side, align, className, children, onKeyDown, ...rest } = props;
  const menuRef = useRef<HTMLDivElement>(null);
  const close = useLatest(onClose);
  useAnchoredLayer({ open: true, layerRef: menuRef, anchorRef: triggerRef, point, side, align });
  useDismissibleLayer({ open: true, layerRef: menuRef, triggerRef, onDismiss: onClose });

  const opener = useLayerFocus(menuRef, (menu) => {
    const items = enabledItems(menu);
    const current = items.find((item) => item.getAttribute("aria-checked") === "true" || item.ariaCurrent === "true");
    return current ?? items[0] ?? menu;
  });

  const choose = useRef((act?: () => void) => {
    const trigger = triggerRef?.current;
    close.current();
    if (trigger) focusReturnTarget(trigger, opener.current)?.focus();
    act?.();
  });

  const characterAt = useRef(Number.NEGATIVE_INFINITY);
  const handleKey = (event: KeyboardEvent<HTMLDivElement>): void => {
    onKeyDown?.(event);
    if (event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    const isInWords = !event.repeat && performance.now() - characterAt.current < WORDS_PAUSE_MS;
    // A blank that presses a row is no character: the next one presses the next row.
    const isPress = event.key === " " && !isInWords && event.target !== event.currentTarget;
    if (event.key.length === 1 && !isPress) characterAt.current = performance.now();
    if ((event.repeat && event.key === "Enter") || (event.key === " " && (event.repeat || isInWords))) {
      // The key that opened the menu is still held, or a blank stands between words.
      event.preventDefault();
    } else if (event.key === "Tab") {
      // The focus moves on from the trigger.
      triggerRef?.current?.focus();
      onClose();
    } else if (
      moveMenuFocus(event.currentTarget, event.key) ||
      // If a text was being written when the menu opened, a letter belongs to the text, not to a row with that key.
      (!hasWords(opener.current) && followKey(event, isInWords))
    ) {
      event.preventDefault();
    }
  };

  return (
    <MenuContext value={choose.current}>
      <div
        {...rest}
        ref={menuRef}
        popover="manual"
        role="menu"
        tabIndex={-1}
        aria-label={label}
        data-shortcut-overlay="true"
        className={["menu", className].filter(Boolean).join(" ")}
        onKeyDown={handleKey}
        // A menu may stand inside a row that is a button itself.
        onClick={(event) => event.stopPropagation()}
      >
        {children}
      </div>
    </MenuContext>
  );
}

/** A row of a menu: closes the menu, gives the focus back, then acts. */
export function MenuItem(props: MenuItemProps) {
  const {
    icon,
    hint,
    keys,
    danger,
    disabledReason,
    checked,
    confirm,
    onSelect,
    disabled,
    className,
    children,
    ...rest
  } = props;
  const choose = use(MenuContext);
  const [askedAt, setAskedAt] = useState<number>();
  const isAsked = askedAt !== undefined && confirm !== undefined;
  const blocked = disabled === true || Boolean(disabledReason);
  const note = disabledReason ?? hint;
  return (
    <button
      type="button"
      {...rest}
      {...(checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked })}
      tabIndex={-1}
      aria-disabled={blocked || undefined}
      data-keys={keys}
      className={["item", danger && "danger", className].filter(Boolean).join(" ")}
      onBlur={() => setAskedAt(undefined)}
      onPointerLeave={({ pointerType }) => pointerType === "mouse" && setAskedAt(undefined)}
      onClick={({ detail }) => {
        if (blocked) return;
        if (confirm === undefined) choose(onSelect);
        else if (isAsked && detail <= 1 && performance.now() - askedAt > SETTLE_MS) choose(onSelect);
        // Neither a double click nor a key or finger that presses again and again confirms the question that it brings up.
        else setAskedAt(performance.now());
      }}
    >
      {icon}
      <span className="grow" aria-live={confirm === undefined ? undefined : "polite"}>
        {isAsked ? confirm : children}
        {note && <span className="hint">{note}</span>}
      </span>
      {keys && <kbd>{keys}</kbd>}
      {checked && <Check className="i i-s" />}
    </button>
  );
}

interface MenuCheckProps extends Omit<ComponentPropsWithRef<"button">, "onChange" | "onClick"> {
  readonly icon?: ReactNode;
  readonly hint?: ReactNode;
  readonly checked: boolean;
  readonly onChange: () => void;
}

/** A row that switches something on and off. The menu stays open. */
export function MenuCheck({ icon, hint, checked, onChange, children, ...rest }: MenuCheckProps) {
  return (
    <button
      type="button"
      role="menuitemcheckbox"
      tabIndex={-1}
      className="item"
      aria-checked={checked}
      // The second click of a double click may meet a row that the first one has moved under the pointer.
      onClick={({ detail }) => detail <= 1 && onChange()}
      {...rest}
    >
      {icon}
      <span className="grow">
        {children}
        {hint && <span className="hint">{hint}</span>}
      </span>
      {checked && <Check className="i i-s" />}
    </button>
  );
}

export function MenuHead({ children }: { children: ReactNode }) {
  return <div className="head">{children}</div>;
}

export function MenuLine() {
  return <hr />;
}
