import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { Spinner } from "../../ui/StateMark";

export interface OutputRowProps {
  readonly icon: ReactNode;
  readonly title: ReactNode;
  /** Muted facts behind the title. */
  readonly facts?: readonly (string | undefined)[] | undefined;
  readonly tone?: "failed" | "warning" | undefined;
  readonly running?: boolean | undefined;
  readonly tip?: string | undefined;
  /** What screen readers say in place of the row's texts. */
  readonly label?: string | undefined;
  /** Without it the row can't be pressed. */
  readonly onOpen?: (() => void) | undefined;
  readonly onMenu?: (() => void) | undefined;
}

export function OutputRow({ icon, title, facts = [], tone, running, tip, label, onOpen, onMenu }: OutputRowProps) {
  const shown = facts.filter(Boolean).join(" · ");
  const content = (
    <>
      {icon}
      {tone ? (
        // The words about a problem stand in full on a line of their own, so that the name keeps its room.
        <span className="grow">
          <span className="cut">{title}</span>
          <span className="output-facts">{shown}</span>
        </span>
      ) : (
        <>
          <span className="cut grow">{title}</span>
          {shown && <span className="output-facts cut">{shown}</span>}
        </>
      )}
      {running ? <Spinner /> : onOpen && <ChevronRight className="i i-s" aria-hidden="true" />}
    </>
  );
  if (!onOpen) {
    return (
      <div role="group" className="output-row" aria-label={label} data-tone={tone} data-tip={tip}>
        {content}
      </div>
    );
  }
  return (
    <button
      type="button"
      className="output-row"
      aria-label={label}
      data-tone={tone}
      data-tip={tip}
      onClick={onOpen}
      onContextMenu={
        onMenu &&
        ((event) => {
          event.preventDefault();
          event.stopPropagation();
          onMenu();
        })
      }
    >
      {content}
    </button>
  );
}
