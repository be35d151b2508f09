import type { ComponentPropsWithRef, ReactNode } from "react";
import { createPortal } from "react-dom";
import "./Toast.css";

export interface ToastProps extends ComponentPropsWithRef<"div"> {
  error?: boolean | undefined;
  icon?: ReactNode;
  /** At most one button. */
  action?: ReactNode;
}

/** A short message that goes by itself. The caller times it. */
export function Toast({ error, icon, action, className, children, ...rest }: ToastProps) {
  return (
    <div
      {...rest}
      role={error ? "alert" : "status"}
      className={["toast floating", error && "error", className].filter(Boolean).join(" ")}
    >
      {icon}
      <span className="grow">{children}</span>
      {action}
    </div>
  );
}

/** Where toasts stand: above everything but tooltips, in the lower middle of the window. */
export function ToastPlace({ children }: { children: ReactNode }) {
  return createPortal(<div className="toast-place">{children}</div>, document.body);
}
