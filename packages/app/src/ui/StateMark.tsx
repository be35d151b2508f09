import type { ComponentPropsWithRef } from "react";
import "./StateMark.css";

export type MarkState = "running" | "waiting" | "asking" | "paused" | "queued" | "done" | "error" | "unknown" | "idle";

export interface StateMarkProps extends ComponentPropsWithRef<"span"> {
  state: MarkState;
  /** What the mark says, for screen readers. Leave it out only where the same words stand beside it. */
  label?: string | undefined;
}

/** A state as a shape: closed is still, open is moving. */
export function StateMark({ state, label, className, ...rest }: StateMarkProps) {
  return (
    <span
      aria-hidden={label ? undefined : true}
      {...rest}
      className={["mark", state, className].filter(Boolean).join(" ")}
    >
      {label && <span className="sr">{label}</span>}
    </span>
  );
}

/** The open ring alone, for buttons and live rows. */
export function Spinner({ className, ...rest }: ComponentPropsWithRef<"span">) {
  return <span aria-hidden="true" {...rest} className={["spin", className].filter(Boolean).join(" ")} />;
}
