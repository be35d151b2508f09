import { type RefObject, useEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import "../../ui/List.css";
import { useAnchoredLayer, useDismissibleLayer } from "../../ui/layers";
import "../../ui/Menu.css";
import "./CompletionMenu.css";
import type { CompletionEntry } from "./completion";
import type { Completion } from "./useCompletion";

export interface CompletionMenuProps {
  readonly id: string;
  readonly completion: Completion;
  readonly label: string;
  /** The menu stands above it; a press inside keeps it open. */
  readonly anchorRef: RefObject<HTMLElement | null>;
}

/** The text field keeps the focus and names the marked row by this. */
export const completionRowID = (listID: string, index: number) => `${listID}-${index}`;

interface RowProps {
  readonly id: string;
  readonly entry: CompletionEntry;
  readonly isActive: boolean;
  readonly onChoose: () => void;
}

function Row({ id, entry, isActive, onChoose }: RowProps) {
  const rowRef = useRef<HTMLDivElement>(null);
  const nameAt = Math.max(0, entry.label.lastIndexOf("/"));
  useEffect(() => {
    if (isActive) rowRef.current?.scrollIntoView({ block: "nearest" });
  }, [isActive]);
  return (
    <div
      ref={rowRef}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      className="item"
      data-testid="composer-menu-item"
      data-active={isActive || undefined}
      onMouseDown={(event) => {
        // The focus stays in the text field.
        event.preventDefault();
        onChoose();
      }}
    >
      <span className="completion-label">
        <span className="cut">{entry.label.slice(0, nameAt)}</span>
        <span className="cut">{entry.label.slice(nameAt)}</span>
      </span>
      {entry.detail && <span className="hint cut grow">{entry.detail}</span>}
      {entry.badgeKey && <span className="completion-badge">{translate(entry.badgeKey)}</span>}
    </div>
  );
}

/** Files, commands or skills for the word at the caret. */
export function CompletionMenu({ id, completion, label, anchorRef }: CompletionMenuProps) {
  const { entries, index, close, insert } = completion;
  const menuRef = useRef<HTMLDivElement>(null);
  useAnchoredLayer({ open: true, layerRef: menuRef, anchorRef, side: "above" });
  useDismissibleLayer({ open: true, layerRef: menuRef, triggerRef: anchorRef, onDismiss: close });
  return (
    <div
      ref={menuRef}
      id={id}
      popover="manual"
      role="listbox"
      aria-label={label}
      className="menu completion-menu"
      data-testid="composer-menu"
    >
      {entries.map((entry, at) => (
        <Row
          key={entry.id}
          id={completionRowID(id, at)}
          entry={entry}
          isActive={at === index}
          onChoose={() => insert(entry)}
        />
      ))}
    </div>
  );
}
