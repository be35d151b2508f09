import type { ComponentPropsWithRef, ReactNode } from "react";
import "./Progress.css";

export interface ProgressProps extends ComponentPropsWithRef<"div"> {
  label: string;
  /** 0 to 100; without it the bar only says that something goes on. */
  percent?: number | undefined;
}

export function Progress({ label, percent, className, style, ...rest }: ProgressProps) {
  const value = percent === undefined ? undefined : Math.max(0, Math.min(100, percent));
  return (
    <div
      {...rest}
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={value === undefined ? undefined : Math.round(value)}
      className={["progress", className].filter(Boolean).join(" ")}
      style={value === undefined ? style : { ...style, "--at": `${value}%` }}
    />
  );
}

/** Grey lines in the shape of a list that is still loading. Its parent is marked `aria-busy`. */
export function Skeleton({ widths = ["80%", "55%"] }: { widths?: readonly string[] }) {
  return widths.map((width, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the lines have no identity and never move
    <div key={index} className="skeleton" aria-hidden="true" style={{ width }} />
  ));
}

export interface EmptyProps extends Omit<ComponentPropsWithRef<"div">, "title"> {
  /** What is missing. */
  title: ReactNode;
  action?: ReactNode;
}

/** An empty list: what is missing, then (as children) what to do about it. */
export function Empty({ title, action, className, children, ...rest }: EmptyProps) {
  return (
    <div {...rest} className={["empty", className].filter(Boolean).join(" ")}>
      <strong>{title}</strong>
      {children !== undefined && <p>{children}</p>}
      {action}
    </div>
  );
}
