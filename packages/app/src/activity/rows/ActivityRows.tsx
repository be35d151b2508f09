import { type ComponentPropsWithRef, type ReactNode, useContext, useId, useState } from "react";
import { type AutoOpenPolicy, type DisclosurePolicy, shouldAutoOpen } from "../model/status";
import { ManualDisclosureContext } from "./contexts";
import { useToggleClick } from "./disclosurePolicy";
import {
  ActivityMarker,
  ActivityRowTrailing,
  ActivityStatusLabel,
  classNames,
  hasContent,
  RowCopy,
  type RowHeaderProps,
} from "./RowParts";

/** A list of steps, one below the other. */
export function ActivityTimeline({
  variant = "rail",
  className,
  ...rest
}: ComponentPropsWithRef<"ol"> & { readonly variant?: "rail" | "flat" }) {
  return (
    <ol
      {...rest}
      className={classNames("activity-timeline", className)}
      data-activity-variant={variant === "flat" ? "flat" : undefined}
    />
  );
}

export interface ActivityPayloadProps {
  readonly children?: ReactNode;
  readonly error?: boolean | undefined;
  readonly className?: string | undefined;
  readonly role?: string | undefined;
  readonly "aria-label"?: string | undefined;
}

/** What a call was given and what came back. */
export function ActivityPayload({ children, error = false, className, role, ...rest }: ActivityPayloadProps) {
  const label = rest["aria-label"];
  const name = error ? { role: "alert" } : { role: role ?? (label && "group"), "aria-label": label };
  return (
    <div className={classNames("activity-payload", error && "activity-payload--error", className)} {...name}>
      {children}
    </div>
  );
}

interface SourceMarks {
  readonly "data-source-message-id"?: string | undefined;
  readonly "data-source-message-ids"?: string | undefined;
}

export interface ActivityListRowProps extends RowHeaderProps, SourceMarks {
  /** With a detail the row opens; it exists only while it is open. */
  readonly children?: ReactNode;
  readonly "aria-label"?: string | undefined;
  readonly className?: string | undefined;
  readonly testId?: string | undefined;
  readonly toggleTestId?: string | undefined;
  readonly autoOpenPolicy?: AutoOpenPolicy | undefined;
  /** The detail always shows. */
  readonly inlineDetail?: boolean | undefined;
  /** A control beside the line, such as a button that opens a file. */
  readonly headerAction?: ReactNode;
  readonly "data-todo-id"?: string | undefined;
  readonly "data-todo-status"?: string | undefined;
  readonly "data-command-status"?: string | undefined;
  readonly "data-tool-status"?: string | undefined;
}

/** One call, with its detail where there is one. */
export function ActivityListRow(props: ActivityListRowProps) {
  const { status, children, inlineDetail = false, headerAction, autoOpenPolicy = "active-or-critical" } = props;
  const id = `activity-row-detail-${useId().replaceAll(":", "")}`;
  const isManual = useContext(ManualDisclosureContext);
  const [policy, choose] = useState<DisclosurePolicy>("auto");
  const hasDetail = hasContent(children);
  const open = hasDetail && shouldAutoOpen(policy, status, isManual ? "manual" : autoOpenPolicy);
  const toggle = useToggleClick(open, choose);

  const line = (
    <>
      <ActivityMarker status={status} icon={props.leadingIcon} />
      <ActivityStatusLabel status={status} />
      <RowCopy {...props} />
      <ActivityRowTrailing {...props} />
    </>
  );
  const header =
    hasDetail && !inlineDetail ? (
      <button
        type="button"
        className="activity-row-toggle"
        data-testid={props.toggleTestId}
        data-activity-status={status}
        aria-expanded={open}
        aria-controls={id}
        onClick={toggle}
      >
        {line}
      </button>
    ) : (
      <div className="activity-row-header">{line}</div>
    );

  return (
    <li
      className={classNames("activity-row", `activity-row--${status}`, props.className)}
      data-activity-status={status}
      data-testid={props.testId}
      data-todo-id={props["data-todo-id"]}
      data-todo-status={props["data-todo-status"]}
      data-command-status={props["data-command-status"]}
      data-tool-status={props["data-tool-status"]}
      data-source-message-id={props["data-source-message-id"]}
      data-source-message-ids={props["data-source-message-ids"]}
    >
      {hasContent(headerAction) ? (
        <div className="activity-row-controls">
          {header}
          {headerAction}
        </div>
      ) : (
        header
      )}
      {hasDetail &&
        (inlineDetail ? (
          <div className="activity-row-detail activity-row-detail--inline">{children}</div>
        ) : (
          <div id={id} className="activity-row-detail" hidden={!open} inert={!open}>
            {open && children}
          </div>
        ))}
    </li>
  );
}

export interface ActivityContentRowProps extends RowHeaderProps, SourceMarks {
  /** "delegated": the content brings its own line. */
  readonly headerMode?: "content" | "delegated" | undefined;
  readonly children?: ReactNode;
  readonly className?: string | undefined;
  readonly testId?: string | undefined;
  readonly "data-message-id"?: string | undefined;
  readonly "data-public-narration"?: "true" | undefined;
}

/** A step that is more than a line: words, a plan, a card. */
export function ActivityContentRow(props: ActivityContentRowProps) {
  const { status, headerMode = "content" } = props;
  return (
    <li
      className={classNames(
        "activity-row",
        `activity-row--${status}`,
        "activity-content-row",
        headerMode === "delegated" && "activity-content-row--delegated",
        props.className,
      )}
      data-activity-status={status}
      data-testid={props.testId}
      data-message-id={props["data-message-id"]}
      data-public-narration={props["data-public-narration"]}
      data-source-message-id={props["data-source-message-id"]}
      data-source-message-ids={props["data-source-message-ids"]}
    >
      {headerMode === "content" && (
        <div className="activity-content-row-header">
          <ActivityMarker status={status} icon={props.leadingIcon} />
          <ActivityStatusLabel status={status} />
          <RowCopy title={props.title} subtitle={props.subtitle} />
          <ActivityRowTrailing {...props} />
        </div>
      )}
      <div className="activity-content-row-body">{props.children}</div>
    </li>
  );
}
