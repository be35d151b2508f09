import { Check as CheckIcon } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, useLayoutEffect, useState } from "react";
import "./Choice.css";

interface ToggleProps extends Omit<ComponentPropsWithRef<"button">, "onChange" | "children"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** What is switched. Leave it out only with an `aria-labelledby`. */
  label?: string | undefined;
}

export interface CheckProps extends ToggleProps {}
export interface SwitchProps extends ToggleProps {}

export interface RangeProps
  extends Omit<ComponentPropsWithRef<"input">, "onChange" | "value" | "type" | "min" | "max" | "step"> {
  value: number;
  min: number;
  max: number;
  step?: number | undefined;
  onChange: (value: number) => void;
  label: string;
  /** The value in words, for example "14 px". */
  valueText?: string | undefined;
}

export interface SelectProps extends Omit<ComponentPropsWithRef<"select">, "onChange" | "value" | "multiple"> {
  value: string;
  onChange: (value: string) => void;
  label: string;
  options: readonly {
    value: string;
    label: string;
    disabled?: boolean | undefined;
    icon?: ReactNode;
    /** Language of the label, where it isn't that of the page. */
    lang?: string | undefined;
  }[];
}

/** A check box. */
export function Check({ checked, onChange, label, className, ...rest }: CheckProps) {
  return (
    <button
      type="button"
      {...rest}
      role="checkbox"
      aria-checked={checked}
      aria-label={label}
      className={["check", className].filter(Boolean).join(" ")}
      onClick={(event) => {
        rest.onClick?.(event);
        onChange(!checked);
      }}
    >
      <CheckIcon className="i" />
    </button>
  );
}

/** A setting that is on or off at once. */
export function Switch({ checked, onChange, label, className, ...rest }: SwitchProps) {
  return (
    <button
      type="button"
      {...rest}
      role="switch"
      aria-checked={checked}
      aria-label={label}
      className={["switch", className].filter(Boolean).join(" ")}
      onClick={(event) => {
        rest.onClick?.(event);
        onChange(!checked);
      }}
    />
  );
}

/** A slider. */
export function Range({
  value,
  min,
  max,
  step = 1,
  onChange,
  label,
  valueText,
  className,
  style,
  ...rest
}: RangeProps) {
  const at = max > min ? ((value - min) / (max - min)) * 100 : 0;
  return (
    <input
      {...rest}
      type="range"
      className={["range", className].filter(Boolean).join(" ")}
      style={{ ...style, "--at": `${at}%` }}
      value={value}
      min={min}
      max={max}
      step={step}
      aria-label={label}
      aria-valuetext={valueText}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
    />
  );
}

/** One of a few fixed values. */
export function Select({ value, onChange, label, options, className, ...rest }: SelectProps) {
  const chosen = options.find((option) => option.value === value);
  const [copied, setCopied] = useState(chosen?.label);
  // Changes only after the options are drawn: they stand behind the button, which would copy the old label.
  useLayoutEffect(() => setCopied(chosen?.label), [chosen?.label]);
  return (
    <select
      {...rest}
      className={["select", "field", className].filter(Boolean).join(" ")}
      data-with-icon={Boolean(chosen?.icon)}
      value={value}
      aria-label={label}
      onKeyDown={(event) => {
        rest.onKeyDown?.(event);
        // Escape closes the list. It must not reach the dialog around the field, which would close too.
        if (event.key === "Escape" && event.currentTarget.matches(":open")) event.stopPropagation();
      }}
      onChange={(event) => onChange(event.currentTarget.value)}
    >
      {chosen && (
        // `<selectedcontent>` copies the chosen option only once: another key makes a new copy.
        <button key={copied} type="button">
          <selectedcontent />
        </button>
      )}
      {options.map((option) => (
        <option key={option.value} value={option.value} disabled={option.disabled} lang={option.lang}>
          {option.icon}
          {option.label}
        </option>
      ))}
    </select>
  );
}
