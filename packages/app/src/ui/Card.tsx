import type { ComponentPropsWithRef, ReactNode } from "react";
import "./Card.css";
import { type MarkState, StateMark } from "./StateMark";

export interface CardProps extends Omit<ComponentPropsWithRef<"section">, "title"> {
  icon?: ReactNode;
  title?: ReactNode;
  /** Muted words after the title. */
  note?: ReactNode;
  actions?: ReactNode;
}

/** For results, such as changed files and workflow runs: a thin border and no background. */
export function Card({ icon, title, note, actions, className, children, ...rest }: CardProps) {
  return (
    <section {...rest} className={["card", className].filter(Boolean).join(" ")}>
      {title !== undefined && (
        <header>
          {icon}
          <b className="cut">{title}</b>
          {note !== undefined && <span className="muted cut">{note}</span>}
          {actions && <span className="card-actions">{actions}</span>}
        </header>
      )}
      {children}
    </section>
  );
}

export interface AskCardProps extends Omit<ComponentPropsWithRef<"section">, "title"> {
  /** "waiting" for a permission, "asking" for an answer. */
  state?: Extract<MarkState, "waiting" | "asking"> | undefined;
  /** What is asked for in one word, in amber. */
  kind: ReactNode;
  title?: ReactNode;
  trailing?: ReactNode;
  actions?: ReactNode;
  /** With it the head names the card for screen readers. */
  headID?: string | undefined;
}

/** Asks the user for a permission or an answer: the only card in a warm colour. */
export function AskCard(props: AskCardProps) {
  const { state = "waiting", kind, title, trailing, actions, headID, className, children, ...rest } = props;
  return (
    <section aria-labelledby={headID} {...rest} className={["ask", className].filter(Boolean).join(" ")}>
      <div id={headID} className="head">
        <StateMark state={state} />
        <span className="kind">{kind}</span>
        {title !== undefined && <span className="grow">{title}</span>}
        {trailing}
      </div>
      {children}
      {actions && <div className="actions">{actions}</div>}
    </section>
  );
}

export interface ChoiceRowProps extends ComponentPropsWithRef<"button"> {
  /** The key that chooses the row. */
  keys?: string | undefined;
  pressed?: boolean | undefined;
}

/** One of the answers inside an `AskCard`; stands in an element with the class `choices`. */
export function ChoiceRow({ keys, pressed, className, children, ...rest }: ChoiceRowProps) {
  return (
    <button
      type="button"
      {...rest}
      aria-pressed={pressed ?? rest["aria-pressed"]}
      className={["choice", className].filter(Boolean).join(" ")}
    >
      {keys && <kbd>{keys}</kbd>}
      {children}
    </button>
  );
}
