import { Check, Circle, CircleSlash, X } from "lucide-react";
import type { ComponentPropsWithRef, ReactNode } from "react";
import { BrandMark } from "./brand/BrandMark";
import "./StepList.css";

type StepState = "open" | "running" | "done" | "error" | "cancelled";

interface Step {
  id: string;
  text: ReactNode;
  state: StepState;
  /** The state in words, for screen readers. */
  stateLabel: string;
  trailing?: ReactNode;
}

export interface StepListProps extends ComponentPropsWithRef<"ol"> {
  steps: readonly Step[];
}

const MARKS: Record<Exclude<StepState, "running">, ReactNode> = {
  open: <Circle className="i i-s" />,
  done: <Check className="i i-s" />,
  error: <X className="i i-s" />,
  cancelled: <CircleSlash className="i i-s" />,
};

/** The steps of a plan or a to-do list, one line each. */
export function StepList({ steps, className, ...rest }: StepListProps) {
  return (
    <ol {...rest} className={["step-list", className].filter(Boolean).join(" ")}>
      {steps.map(({ id, text, state, stateLabel, trailing }) => (
        <li key={id} data-state={state} aria-current={state === "running" ? "step" : undefined}>
          <span className="step-mark">{state === "running" ? <BrandMark size={14} busy /> : MARKS[state]}</span>
          <span className="sr">{stateLabel}</span>
          <span className="grow">{text}</span>
          {trailing}
        </li>
      ))}
    </ol>
  );
}
