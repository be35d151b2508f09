import type { ComponentPropsWithRef } from "react";
import "./DiffCounts.css";

export interface DiffCountsProps extends Omit<ComponentPropsWithRef<"span">, "children"> {
  additions: number;
  deletions: number;
}

/** "+3 −2", with a true minus sign. */
export function DiffCounts({ additions, deletions, className, ...rest }: DiffCountsProps) {
  return (
    <span {...rest} className={["diff-counts", className].filter(Boolean).join(" ")}>
      <span className="diff-add">+{additions}</span> <span className="diff-del">−{deletions}</span>
    </span>
  );
}
