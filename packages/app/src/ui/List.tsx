import { type ComponentPropsWithRef, type KeyboardEvent, useEffect, useId, useState } from "react";
import "./List.css";
import { isComposingKey } from "./layers";

export interface RowProps extends ComponentPropsWithRef<"button"> {
  kind: "sitem" | "tree-row" | "file-row" | "recent-row" | "nav-row";
  current?: boolean | undefined;
  /** Depth of a tree row, from 0. */
  depth?: number | undefined;
}

/** A row is a button; only its title is cut, and nothing in it moves when its state changes. */
export function Row({ kind, current, depth, className, style, children, ...rest }: RowProps) {
  return (
    <button
      type="button"
      {...rest}
      aria-current={current || undefined}
      className={[kind, className].filter(Boolean).join(" ")}
      style={depth === undefined ? style : { ...style, "--depth": depth }}
    >
      {children}
    </button>
  );
}

export interface ListBoxOptions {
  count: number;
  onChoose: (index: number) => void;
  /** Starts again at the first row when this changes, for example with the text of a filter. */
  resetKey?: unknown;
}

export interface ListBoxState {
  active: number;
  setActive: (index: number) => void;
  /** For the element that has the focus: the list itself or the field above it. */
  focusProps: {
    "aria-controls": string;
    "aria-activedescendant": string | undefined;
    onKeyDown: (event: KeyboardEvent) => void;
  };
  listProps: { id: string; role: "listbox" };
  optionProps: (index: number) => {
    id: string;
    role: "option";
    "aria-selected": boolean;
    onPointerMove: () => void;
    onClick: () => void;
  };
}

/** The row that a key leads to; both ends lead to the other one. */
export function nextListIndex(key: string, active: number, count: number): number | undefined {
  if (count === 0) return undefined;
  if (key === "Home") return 0;
  if (key === "End") return count - 1;
  const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : 0;
  return step === 0 ? undefined : (active + step + count) % count;
}

/** A list box whose focus stays in one place, such as the search field above it. */
export function useListBox(options: ListBoxOptions): ListBoxState {
  const { count, onChoose, resetKey } = options;
  const id = useId();
  const [wanted, setActive] = useState(0);
  const [lastReset, setLastReset] = useState(resetKey);
  if (lastReset !== resetKey) {
    setLastReset(resetKey);
    setActive(0);
  }
  const active = wanted < count ? wanted : count > 0 ? 0 : -1;

  useEffect(() => {
    document.getElementById(`${id}-${active}`)?.scrollIntoView({ block: "nearest" });
  }, [id, active]);

  return {
    active,
    setActive,
    focusProps: {
      "aria-controls": id,
      "aria-activedescendant": active < 0 ? undefined : `${id}-${active}`,
      onKeyDown: (event) => {
        if (event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
        if (event.key === "Enter" && active >= 0) {
          event.preventDefault();
          // The key that has opened the list is still held: it chooses nothing.
          if (!event.repeat) onChoose(active);
          return;
        }
        // Home and End belong to the text while a field has the focus.
        const inText = event.target instanceof HTMLInputElement && (event.key === "Home" || event.key === "End");
        const next = inText ? undefined : nextListIndex(event.key, active, count);
        if (next === undefined) return;
        event.preventDefault();
        setActive(next);
      },
    },
    listProps: { id, role: "listbox" },
    optionProps: (index) => ({
      id: `${id}-${index}`,
      role: "option",
      "aria-selected": index === active,
      onPointerMove: () => {
        if (index !== active) setActive(index);
      },
      onClick: () => onChoose(index),
    }),
  };
}
