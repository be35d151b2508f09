import type { ComponentPropsWithRef } from "react";
import { type MarkState, StateMark } from "../../ui/StateMark";
import type { CloudTaskRecord } from "../model/records";
import { type CloudStatusClass, cloudStatusClass } from "../model/status";
import "./CloudTaskPage.css";

const MARKS: Readonly<Record<CloudStatusClass, MarkState>> = {
  queued: "queued",
  starting: "running",
  running: "running",
  finishing: "running",
  "waiting-question": "asking",
  paused: "paused",
  partial: "waiting",
  ready: "done",
  failed: "error",
  cancelled: "idle",
};

/** The state of a task as a shape, beside the given words. */
export function StatusChip({ task, children, ...rest }: ComponentPropsWithRef<"span"> & { task: CloudTaskRecord }) {
  const status = cloudStatusClass(task);
  return (
    <span {...rest} className="cloud-status-chip" data-status={status}>
      <StateMark state={MARKS[status]} />
      {children}
    </span>
  );
}
