import type { ReactNode } from "react";

/** One line between the rows: what the list is doing, or what went wrong. */
export function SessionLine({ alert = false, children }: { readonly alert?: boolean; readonly children: ReactNode }) {
  return (
    <p className="session-line" data-alert={alert || undefined} role={alert ? "alert" : "status"}>
      {children}
    </p>
  );
}

/** Says what the user's last action couldn't do, at the lower edge of the list, wherever that is scrolled to. */
export function FailureLine({ children }: { readonly children: string | undefined }) {
  return <div className="session-failure">{children !== undefined && <SessionLine alert>{children}</SessionLine>}</div>;
}
