import { Check, Copy } from "lucide-react";
import { Button, type ButtonProps } from "./Button";
import { useCopyMark } from "./hooks";

export interface CopyButtonProps extends Omit<ButtonProps, "children" | "onClick"> {
  text: string | (() => string);
  label: string;
  copiedLabel: string;
  failedLabel: string;
  /** Shows the label beside the icon. */
  showLabel?: boolean | undefined;
}

/** Copies a text; a check takes the place of the icon for a moment. */
export function CopyButton(props: CopyButtonProps) {
  const { text, label, copiedLabel, failedLabel, showLabel, ...rest } = props;
  const { state, copy } = useCopyMark();
  const now = state === "copied" ? copiedLabel : state === "failed" ? failedLabel : label;
  return (
    <Button
      tone="quiet"
      size="s"
      icon={!showLabel}
      tip={showLabel ? undefined : now}
      {...rest}
      aria-label={now}
      data-copy-state={state}
      onClick={() => copy(typeof text === "function" ? text() : text)}
    >
      {state === "copied" ? <Check className="i i-s" /> : <Copy className="i i-s" />}
      {showLabel && <span aria-live="polite">{now}</span>}
    </Button>
  );
}
