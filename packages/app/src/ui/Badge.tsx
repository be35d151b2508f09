import type { ComponentPropsWithRef } from "react";
import "./Badge.css";

export interface BadgeProps extends Omit<ComponentPropsWithRef<"span">, "children"> {
  count: number;
  /** Muted: only a count, not something new to look at. */
  plain?: boolean | undefined;
}

/** A small number; "99+" above 99. The control that holds it names the number in its label. */
export function Badge({ count, plain, className, ...rest }: BadgeProps) {
  return (
    <span {...rest} className={["badge", plain && "plain", className].filter(Boolean).join(" ")}>
      {count > 99 ? "99+" : count}
    </span>
  );
}

export interface InitialProps extends Omit<ComponentPropsWithRef<"span">, "children"> {
  name: string;
  /** 0 to 359, from `hueForLabel`. */
  hue: number;
}

/** The coloured first letter of a project. */
export function Initial({ name, hue, className, style, ...rest }: InitialProps) {
  return (
    <span
      aria-hidden="true"
      {...rest}
      className={["initial", "hue", className].filter(Boolean).join(" ")}
      style={{ ...style, "--agent-hue": hue }}
    >
      {[...name.trim()][0] ?? "·"}
    </span>
  );
}
