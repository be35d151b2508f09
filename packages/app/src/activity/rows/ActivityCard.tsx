import type { ReactNode } from "react";
import { type ActivityStatus, type AutoOpenPolicy, isLiveActivityStatus } from "../model/status";
import { ActivityDisclosure } from "./ActivityDisclosure";
import { ActivityPayload } from "./ActivityRows";
import { hasContent } from "./RowParts";

export interface ActivityCardProps {
  readonly status?: ActivityStatus | undefined;
  readonly error?: boolean | undefined;
  readonly label: string;
  readonly title?: string | undefined;
  readonly preview?: string | undefined;
  readonly outputSummary?: ReactNode;
  readonly icon?: ReactNode;
  readonly statusSlot?: ReactNode;
  readonly durationSlot?: ReactNode;
  readonly meta?: ReactNode;
  /** Without one, only what failed or waits opens by itself. */
  readonly activityAutoOpenPolicy?: AutoOpenPolicy | undefined;
  readonly testId?: string | undefined;
  readonly children?: ReactNode;
}

/** A call that stands on its own. */
export function ActivityCard(props: ActivityCardProps) {
  const { error = false, label, outputSummary, durationSlot } = props;
  const status = props.status ?? (error ? "error" : "completed");
  const facts = [props.title, props.preview].filter(Boolean).join(" · ");
  return (
    <div data-testid={props.testId}>
      <ActivityDisclosure
        status={status}
        title={label}
        subtitle={
          (facts !== "" || hasContent(outputSummary)) && (
            <>
              {facts}
              {outputSummary}
            </>
          )
        }
        leadingIcon={props.icon}
        statusSlot={props.statusSlot}
        durationSlot={hasContent(durationSlot) ? durationSlot : props.meta}
        className={error ? "activity-card--error" : "activity-card"}
        titleLive={isLiveActivityStatus(status)}
        autoOpenPolicy={props.activityAutoOpenPolicy ?? "critical-only"}
      >
        <ActivityPayload error={error}>{props.children}</ActivityPayload>
      </ActivityDisclosure>
    </div>
  );
}
