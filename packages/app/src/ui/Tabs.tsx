import { X } from "lucide-react";
import {
  type ComponentPropsWithRef,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  use,
  type WheelEvent,
} from "react";
import "./Tabs.css";
import { Button } from "./Button";
import { isComposingKey } from "./layers";

/** "dock": one tab in the tab order, arrows choose. "project": all in the tab order, Enter or Space chooses. */
type TabKind = "dock" | "project";

export interface TabListProps extends Omit<ComponentPropsWithRef<"div">, "onChange"> {
  label: string;
  value: string | undefined;
  onChange: (value: string) => void;
  kind?: TabKind | undefined;
  vertical?: boolean | undefined;
}

export interface TabProps extends Omit<ComponentPropsWithRef<"div">, "value"> {
  value: string;
  icon?: ReactNode;
  /** Id of the panel that the tab shows. */
  controls?: string | undefined;
  onClose?: (() => void) | undefined;
  closeLabel?: string | undefined;
}

interface TabListState {
  kind: TabKind;
  value: string | undefined;
  choose: (value: string) => void;
}

const TabListContext = createContext<TabListState>({ kind: "dock", value: undefined, choose: () => {} });

/** Which tab a key leads to, for a row or a column of tabs. */
export function nextTabIndex(key: string, current: number, count: number, vertical = false): number | undefined {
  if (count === 0) return undefined;
  if (key === "Home") return 0;
  if (key === "End") return count - 1;
  if (key === (vertical ? "ArrowDown" : "ArrowRight")) return (current + 1) % count;
  if (key === (vertical ? "ArrowUp" : "ArrowLeft")) return current > 0 ? current - 1 : count - 1;
  return undefined;
}

/** For a row of tabs: a wheel that turns only up and down reaches those out of view, too. With Shift it does so itself. */
export function scrollSideways({ currentTarget, deltaX, deltaY, shiftKey }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0 && !shiftKey) currentTarget.scrollLeft += deltaY;
}

export function TabList(props: TabListProps) {
  const { label, value, onChange, kind = "dock", vertical, className, onKeyDown, children, ...rest } = props;
  const handleKey = (event: KeyboardEvent<HTMLDivElement>): void => {
    onKeyDown?.(event);
    const { altKey, ctrlKey, metaKey, currentTarget, key } = event;
    if (event.defaultPrevented || isComposingKey(event.nativeEvent) || altKey || ctrlKey || metaKey) return;
    const tabs = [...currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
    const current = tabs.findIndex((tab) => tab.matches(":focus"));
    if (current < 0) return;
    const next = tabs[nextTabIndex(key, current, tabs.length, vertical) ?? -1];
    if (!next) return;
    event.preventDefault();
    next.focus();
    if (kind === "dock" && next.dataset["tab"] !== undefined) onChange(next.dataset["tab"]);
  };
  return (
    <TabListContext value={{ kind, value, choose: onChange }}>
      <div
        {...rest}
        role="tablist"
        aria-label={label}
        aria-orientation={vertical ? "vertical" : undefined}
        className={[kind === "dock" ? "dock-list" : "ptabs", className].filter(Boolean).join(" ")}
        onKeyDown={handleKey}
        onWheel={scrollSideways}
      >
        {children}
      </div>
    </TabListContext>
  );
}

export function Tab({ value, icon, controls, onClose, closeLabel, className, tabIndex, children, ...rest }: TabProps) {
  const list = use(TabListContext);
  const selected = list.value === value;
  return (
    <div
      {...rest}
      role="tab"
      data-tab={value}
      aria-selected={selected}
      aria-controls={controls}
      // A list without a selected tab gives one of them this `tabIndex`: else Tab would reach none.
      tabIndex={tabIndex ?? (list.kind === "project" || selected ? 0 : -1)}
      className={[list.kind === "dock" ? "dock-tab" : "ptab", className].filter(Boolean).join(" ")}
      onClick={(event) => {
        rest.onClick?.(event);
        // The second click of a double click may hit a tab that has moved there because its neighbour was closed.
        if (!event.defaultPrevented && event.detail <= 1) list.choose(value);
      }}
      onKeyDown={(event) => {
        rest.onKeyDown?.(event);
        if (event.target !== event.currentTarget || event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
        if (event.key === "Enter" || event.key === " ") {
          event.preventDefault();
          list.choose(value);
        } else if (event.key === "Delete" && onClose) {
          event.preventDefault();
          // Held down it would close one tab after the other.
          if (!event.repeat) onClose();
        }
      }}
    >
      {icon}
      <span className="cut">{children}</span>
      {onClose && (
        <Button
          tone="quiet"
          icon
          tabIndex={-1}
          aria-label={closeLabel}
          onClick={(event) => {
            event.stopPropagation();
            // The second click of a double click would close the next tab, which has moved here.
            if (event.detail <= 1) onClose();
          }}
        >
          <X className="i i-s" />
        </Button>
      )}
    </div>
  );
}
