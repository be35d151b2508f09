import type { ComponentPropsWithRef, ReactNode } from "react";
import "./Notice.css";
import { StateMark } from "./StateMark";

export interface NoticeProps extends Omit<ComponentPropsWithRef<"div">, "title"> {
  /** "error" stands on red ground and is read out at once. */
  tone?: "error" | "plain" | undefined;
  /** What happened. */
  title?: ReactNode;
  /** At most one button or a small group. */
  action?: ReactNode;
}

/** Says what happened, then (as children) what to do. */
export function Notice({ tone = "plain", title, action, className, children, ...rest }: NoticeProps) {
  const error = tone === "error";
  return (
    <div
      role={error ? "alert" : "status"}
      {...rest}
      className={["notice", error && "error", className].filter(Boolean).join(" ")}
    >
      {error && <StateMark state="error" />}
      <div className="grow">
        {title !== undefined && <b>{title}</b>}
        {children !== undefined && <p>{children}</p>}
      </div>
      {action}
    </div>
  );
}
