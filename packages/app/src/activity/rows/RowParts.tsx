import type { ReactNode } from "react";
import { useLocale } from "../../i18n/useLocale";
import { Spinner } from "../../ui/StateMark";
import { type ActivityStatus, activityStatusGlyph, activityStatusLabel, isLiveActivityStatus } from "../model/status";
import "./Activity.css";

/** What every activity row is made of. */

export function classNames(...names: readonly (string | false | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}

export function hasContent(node: ReactNode): boolean {
  return node !== undefined && node !== null && node !== false && node !== "";
}

/** The sign in the gutter: an icon that says what was done, or how it went. */
export function ActivityMarker({ status, icon }: { readonly status: ActivityStatus; readonly icon?: ReactNode }) {
  const isLive = isLiveActivityStatus(status);
  return (
    <span
      className={classNames(
        "activity-marker",
        `activity-marker--${status}`,
        hasContent(icon) && "activity-marker--semantic",
        isLive && "activity-marker--live",
      )}
      data-activity-status={status}
      aria-hidden="true"
    >
      {hasContent(icon) ? icon : isLive ? <Spinner className="activity-marker-spinner" /> : activityStatusGlyph(status)}
    </span>
  );
}

export function ActivityStatusLabel({ status }: { readonly status: ActivityStatus }) {
  useLocale();
  return <span className="sr sr-only activity-status-label">{activityStatusLabel(status)}</span>;
}

export interface ActivityRowTitleProps {
  readonly title: ReactNode;
  readonly live?: boolean | undefined;
  /** The words of a title that isn't plain text. */
  readonly liveText?: string | undefined;
  readonly className?: string | undefined;
}

/** A live title stands muted, and a light passes over it. */
export function ActivityRowTitle(props: ActivityRowTitleProps) {
  const { title, live = false, className = "activity-row-title" } = props;
  const isText = typeof title === "string" || typeof title === "number";
  const liveText = props.liveText || (isText ? String(title) : "");
  if (!live || liveText === "") return <span className={className}>{title}</span>;
  return (
    <span className={`${className} activity-row-title--live`} aria-live="polite" aria-atomic="true">
      <span className="activity-row-title-live-base">{title}</span>
      <span className="activity-row-title-live-sweep" aria-hidden="true">
        <span className="activity-row-title-live-highlight">{liveText}</span>
      </span>
    </span>
  );
}

export interface ActivityRowTrailingProps {
  readonly statusSlot?: ReactNode;
  readonly durationSlot?: ReactNode;
}

export function ActivityRowTrailing({ statusSlot, durationSlot }: ActivityRowTrailingProps) {
  const status = hasContent(statusSlot) && <span className="activity-row-status">{statusSlot}</span>;
  const duration = hasContent(durationSlot) && <span className="activity-row-duration">{durationSlot}</span>;
  if (!status && !duration) return null;
  return (
    <span className="activity-row-trailing">
      {status}
      {status && duration && " "}
      {duration}
    </span>
  );
}

export interface RowHeaderProps extends ActivityRowTrailingProps {
  readonly status: ActivityStatus;
  readonly title?: ReactNode;
  readonly subtitle?: ReactNode;
  readonly leadingIcon?: ReactNode;
  readonly titleLive?: boolean | undefined;
  readonly titleLiveText?: string | undefined;
  /** Says more than the title does. */
  readonly "aria-label"?: string | undefined;
}

/** Voice control finds a row by its visible title, so the label has to contain the title. */
function splitLabel(label: string, title: string): readonly [before: string, after: string] {
  const at = title === "" ? -1 : label.indexOf(title);
  return at === -1 ? [`${label}, `, ""] : [label.slice(0, at), label.slice(at + title.length)];
}

export function RowCopy(props: Omit<RowHeaderProps, "status">) {
  const { title, subtitle, titleLive, titleLiveText, "aria-label": label } = props;
  const titleText = titleLiveText || (typeof title === "string" ? title : "");
  const [before, after] = label ? splitLabel(label, titleText) : [];
  return (
    <span className="activity-row-copy">
      {before && <span className="sr">{before}</span>}
      {hasContent(title) && <ActivityRowTitle title={title} live={titleLive} liveText={titleLiveText} />}
      {after && <span className="sr">{after}</span>}
      {hasContent(subtitle) && <span className="activity-row-subtitle">{subtitle}</span>}
    </span>
  );
}
