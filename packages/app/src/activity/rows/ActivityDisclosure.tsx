import { ChevronRight } from "lucide-react";
import { type ReactNode, useContext, useId } from "react";
import { type AutoOpenPolicy, shouldAutoOpen } from "../model/items";
import { ManualDisclosureContext } from "./contexts";
import { type DisclosurePolicyProps, useDisclosurePolicyState, useToggleClick } from "./disclosurePolicy";
import {
  ActivityMarker,
  ActivityRowTrailing,
  ActivityStatusLabel,
  classNames,
  hasContent,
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
  /** The short form of `autoOpenPolicy`. */
  readonly autoOpenRunning?: boolean | undefined;
  readonly autoOpenPolicy?: AutoOpenPolicy | undefined;
  /** Open, and no click closes it. */
  readonly lockedOpen?: boolean | undefined;
  readonly forceOpen?: boolean | undefined;
  /** Open until the user closes it. */
  readonly keepOpen?: boolean | undefined;
  /** Stands below the line, open or closed. */
  readonly persistentContent?: ReactNode;
  readonly collapsedSummary?: ReactNode;
  readonly showStatusMarker?: boolean | undefined;
  readonly showChevron?: boolean | undefined;
  readonly onBeforeToggle?: ((toggle: HTMLElement) => void) | undefined;
  readonly detailClassName?: string | undefined;
  readonly detailTestId?: string | undefined;
}

/** A line of activity that opens. */
export function ActivityDisclosure(props: ActivityDisclosureProps) {
  const { status, lockedOpen = false, forceOpen = false, keepOpen = false, showStatusMarker = true } = props;
  const { showChevron = false, autoOpenRunning, autoOpenPolicy = "active-or-critical" } = props;
  const id = `activity-disclosure-${useId().replaceAll(":", "")}`;
  const isManual = useContext(ManualDisclosureContext);
  const { policy, choose } = useDisclosurePolicyState(props);
  const opensByItself =
    (keepOpen && !isManual && policy === "auto") ||
    shouldAutoOpen(policy, status, isManual ? "manual" : (autoOpenRunning ?? autoOpenPolicy));
  const open = lockedOpen || forceOpen || opensByItself;
  const toggle = useToggleClick(open, choose, props.onBeforeToggle);

  return (
    <section
      className={classNames(
        "activity-disclosure",
        `activity-disclosure--${status}`,
        lockedOpen && "activity-disclosure--locked",
        props.className,
      )}
      data-testid={props.testId}
      data-feedback-kind={props["data-feedback-kind"]}
    >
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
        aria-disabled={lockedOpen || undefined}
        onClick={lockedOpen ? undefined : toggle}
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
      {props.persistentContent}
      {!open && hasContent(props.collapsedSummary) && (
        <div className="activity-disclosure-collapsed-summary">{props.collapsedSummary}</div>
      )}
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
