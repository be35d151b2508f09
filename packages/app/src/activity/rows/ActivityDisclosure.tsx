import { ChevronRight } from "lucide-react";
import { type ReactNode, useContext, useId } from "react";
import { type AutoOpenPolicy, shouldAutoOpen } from "../model/status";
import { ManualDisclosureContext } from "./contexts";
import { type DisclosurePolicyProps, useDisclosurePolicyState, useToggleClick } from "./disclosurePolicy";
import {
  ActivityMarker,
  ActivityRowTrailing,
  ActivityStatusLabel,
  classNames,
  RowCopy,
  type RowHeaderProps,
} from "./RowParts";

export interface ActivityDisclosureProps extends RowHeaderProps, DisclosurePolicyProps {
  /** Exists only while the disclosure is open. */
  readonly children?: ReactNode;
  readonly className?: string | undefined;
  readonly testId?: string | undefined;
  readonly toggleTestId?: string | undefined;
  readonly "data-feedback-kind"?: string | undefined;
  readonly autoOpenPolicy?: AutoOpenPolicy | undefined;
  /** Stands below the line, open or closed. */
  readonly persistentContent?: ReactNode;
  readonly showStatusMarker?: boolean | undefined;
  readonly showChevron?: boolean | undefined;
  /** Only what it holds, without a line above it. */
  readonly headless?: boolean | undefined;
  readonly detailClassName?: string | undefined;
  readonly detailTestId?: string | undefined;
}

/** A line of activity that opens. */
export function ActivityDisclosure(props: ActivityDisclosureProps) {
  const { status, showStatusMarker = true, showChevron = false, headless = false } = props;
  const { autoOpenPolicy = "active-or-critical" } = props;
  const id = `activity-disclosure-${useId().replaceAll(":", "")}`;
  const isManual = useContext(ManualDisclosureContext);
  const { policy, choose } = useDisclosurePolicyState(props);
  const open = headless || shouldAutoOpen(policy, status, isManual ? "manual" : autoOpenPolicy);
  const toggle = useToggleClick(open, choose);

  return (
    <section
      className={classNames("activity-disclosure", `activity-disclosure--${status}`, props.className)}
      data-testid={props.testId}
      data-feedback-kind={props["data-feedback-kind"]}
      data-keeps-focus
    >
      {!headless && (
        <button
          type="button"
          className={classNames(
            "activity-disclosure-toggle",
            !showStatusMarker && "activity-disclosure-toggle--markerless",
            showChevron && "activity-disclosure-toggle--chevron",
          )}
          data-testid={props.toggleTestId}
          data-activity-status={status}
          aria-expanded={open}
          aria-controls={id}
          onClick={toggle}
        >
          {showStatusMarker && <ActivityMarker status={status} icon={props.leadingIcon} />}
          <ActivityStatusLabel status={status} />
          <RowCopy {...props} />
          <ActivityRowTrailing {...props} />
          {showChevron && (
            <ChevronRight
              className={classNames(
                "i i-s chev activity-disclosure-chevron",
                open && "activity-disclosure-chevron--open",
              )}
            />
          )}
        </button>
      )}
      {props.persistentContent}
      <div
        id={id}
        className={classNames("activity-disclosure-detail", props.detailClassName)}
        data-testid={props.detailTestId}
        hidden={!open}
        inert={!open}
      >
        {open && props.children}
      </div>
    </section>
  );
}
