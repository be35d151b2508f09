import type { ReactNode } from "react";

/** One line between the rows: what the list is doing, or what went wrong. */
export function SessionLine({ alert = false, children }: { readonly alert?: boolean; readonly children: ReactNode }) {
  return (
    <p className="session-line" data-alert={alert || undefined} role={alert ? "alert" : "status"}>
      {children}
    </p>
  );
}
