import { type ComponentPropsWithRef, useState } from "react";
import "./Button.css";

export interface ButtonProps extends ComponentPropsWithRef<"button"> {
  tone?: "plain" | "primary" | "danger" | "quiet" | undefined;
  size?: "s" | "m" | "l" | undefined;
  /** A square button that holds nothing but an icon; it needs an `aria-label`. */
  icon?: boolean | undefined;
  pressed?: boolean | undefined;
  /** Shows the ring and takes no more presses; the focus stays. */
  busy?: boolean | undefined;
  /** Why the button can't be pressed now. It stays in the tab order, so that everybody can learn the reason. */
  disabledReason?: string | undefined;
  /** Text of the tooltip, and the keys shown in it. */
  tip?: string | undefined;
  tipKeys?: string | undefined;
}

export function Button(props: ButtonProps) {
  const {
    tone,
    size,
    icon,
    pressed,
    busy,
    disabled,
    disabledReason,
    tip,
    tipKeys,
    className,
    onClick,
    children,
    ...rest
  } = props;
  // A disabled element loses the focus: a button that has it is only marked as `aria-disabled`.
  const [hasFocus, setHasFocus] = useState(false);
  const blocked = busy === true || disabled === true || Boolean(disabledReason);
  const classes = ["btn", tone !== "plain" && tone, size !== "m" && size, icon && "icon", className];
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled && !hasFocus}
      className={classes.filter(Boolean).join(" ")}
      aria-pressed={pressed ?? rest["aria-pressed"]}
      aria-busy={busy || undefined}
      aria-disabled={blocked || undefined}
      data-tip={disabledReason || tip}
      data-tip-keys={disabledReason ? undefined : tipKeys}
      onFocus={(event) => {
        setHasFocus(true);
        rest.onFocus?.(event);
      }}
      onBlur={(event) => {
        setHasFocus(false);
        rest.onBlur?.(event);
      }}
      onKeyDown={(event) => {
        // A held Enter still belongs to the earlier press: it must not press a button that has just got the focus.
        if (event.repeat && event.key === "Enter") event.preventDefault();
        rest.onKeyDown?.(event);
      }}
      onClick={(event) => {
        if (blocked) event.preventDefault();
        else onClick?.(event);
      }}
    >
      {busy && <span className="spin" aria-hidden="true" />}
      {icon && busy ? null : children}
    </button>
  );
}
