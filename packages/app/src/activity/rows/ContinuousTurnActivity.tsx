import { type ReactNode, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { type ActivityStatus, activityStatusLabel, type DisclosurePolicy } from "../model/status";
import type { ProgressModel } from "../model/wording";
import { ActivityDisclosure } from "./ActivityDisclosure";
import { ActivityTimeline } from "./ActivityRows";
import { ManualDisclosureContext } from "./contexts";
import type { DisclosurePolicyProps } from "./disclosurePolicy";
import { ElapsedDuration } from "./ElapsedDuration";
import { ProgressStatusText } from "./ProgressStatusText";
import { ActivityMarker, classNames, hasContent } from "./RowParts";
import { type TurnWaitLine, turnActivityModel } from "./turnActivityModel";

export interface ContinuousTurnActivityProps extends DisclosurePolicyProps {
  readonly status?: ActivityStatus | undefined;
  readonly completed: boolean;
  readonly answerStarted?: boolean | undefined;
  /** Stands in place of the times where there are none. */
  readonly duration?: ReactNode;
  readonly start?: number | undefined;
  readonly end?: number | undefined;
  /** The agent's words before its first call. */
  readonly publicSummary?: ReactNode;
  /** The steps. */
  readonly children?: ReactNode;
  readonly liveStatus?: string | undefined;
  readonly progressModel?: ProgressModel | undefined;
  readonly progressScope?: string | undefined;
  readonly activeToolLabel?: string | undefined;
  readonly thinkingLabel?: string | undefined;
  readonly showLiveDuration?: boolean | undefined;
  readonly showLiveFallback?: boolean | undefined;
  /** One status for a task that goes on over several turns. */
  readonly consolidated?: boolean | undefined;
  /** The reader is at the steps: they don't fold yet. */
  readonly keepsOpen?: boolean | undefined;
  readonly taskLabel?: string | undefined;
  /** Another line of the conversation already says what goes on. */
  readonly currentStatusElsewhere?: boolean | undefined;
  /** A notice in the same row says what went wrong. */
  readonly problemElsewhere?: boolean | undefined;
}

/** The steps of a turn: open while it runs, behind one line when it is over or its answer begins. */
export function ContinuousTurnActivity(props: ContinuousTurnActivityProps) {
  const { start, end, duration, children, publicSummary, consolidated = false, showLiveDuration = true } = props;
  useLocale();
  const hasHistory = hasContent(children) || hasContent(publicSummary);
  const turn = turnActivityModel({
    ...props,
    answerStarted: props.answerStarted ?? false,
    hasHistory,
    consolidated,
    showLiveFallback: props.showLiveFallback ?? true,
    currentStatusElsewhere: props.currentStatusElsewhere ?? false,
    problemElsewhere: props.problemElsewhere ?? false,
  });
  const { status, isSettled, statusText, wait } = turn;
  const isFoldable = turn.isFoldable && props.keepsOpen !== true;
  const [policy, choose] = useFoldPolicy(isFoldable, props);
  if (!turn.isShown) return null;

  const isTimed = Number.isFinite(start) && Number.isFinite(end) && Number(end) >= Number(start);
  const hasDuration = isSettled ? hasContent(duration) || isTimed : Number.isFinite(start) && showLiveDuration;
  const elapsed = hasDuration && (
    <span className="turn-activity-stream-duration-value" data-testid="turn-activity-stream-duration-value">
      <ElapsedDuration start={start} end={end} terminal={isSettled} fallback={isSettled ? duration : undefined} />
    </span>
  );
  const taskStatus = <span data-testid="continuous-task-status">{statusText}</span>;
  const activity = translate("turnActivity.publicProcess");
  const process = hasHistory && (
    <section
      className="turn-activity-body turn-process-timeline"
      data-testid="turn-process-timeline"
      aria-label={consolidated ? `${activity}, ${activityStatusLabel(status)}` : activity}
    >
      {hasContent(publicSummary) && (
        <div
          className="turn-assistant-narration turn-activity-public-summary"
          data-testid="turn-activity-public-summary"
        >
          {publicSummary}
        </div>
      )}
      {hasContent(children) && (
        <ActivityTimeline variant="flat" aria-label={activity}>
          {children}
        </ActivityTimeline>
      )}
    </section>
  );
  const waitText = wait && <WaitLine wait={wait} status={taskStatus} scope={props.progressScope ?? "turn"} />;

  return (
    <ManualDisclosureContext value={true}>
      <div
        className={classNames(
          "continuous-turn-activity",
          isSettled ? "is-settled" : "is-live",
          isFoldable && "is-foldable",
          !showLiveDuration && "without-timer",
          !hasHistory && "without-history",
        )}
        data-testid={isSettled ? "turn-activity-disclosure" : "turn-activity-stream"}
        data-activity-status={status}
        data-process-phase={isFoldable ? "settled" : "live"}
        data-keeps-focus
      >
        {process && isFoldable && (
          <ActivityDisclosure
            status={status}
            className="turn-activity-disclosure continuous-turn-history"
            toggleTestId="turn-activity-toggle"
            detailTestId="turn-activity-history-detail"
            aria-label={
              consolidated ? activity : turn.hasProblem ? statusText : translate("conversation.processDetails")
            }
            title={
              turn.titleIsStatus ? (
                taskStatus
              ) : elapsed ? (
                <>
                  {translate("conversation.processElapsed")} {elapsed}
                </>
              ) : (
                translate(turn.hasProblem ? "conversation.processDetails" : "turnActivity.done")
              )
            }
            showStatusMarker={false}
            showChevron
            disclosurePolicy={policy === "auto" ? "user-closed" : policy}
            onDisclosurePolicyChange={choose}
            autoOpenPolicy="manual"
          >
            {process}
          </ActivityDisclosure>
        )}
        {process && !isFoldable && process}
        {!process && (
          <div
            className="activity-content-row-header"
            role={isSettled ? undefined : "status"}
            data-testid={wait ? "turn-activity-wait" : "turn-activity-status"}
          >
            <ActivityMarker status={status} />
            <span className="activity-row-copy">{waitText ?? statusText}</span>
            {elapsed}
          </div>
        )}
        {process && waitText && (
          <div className="continuous-turn-wait" data-testid="turn-activity-wait" role="status" aria-live="polite">
            {waitText}
          </div>
        )}
      </div>
    </ManualDisclosureContext>
  );
}

interface WaitLineProps {
  readonly wait: NonNullable<TurnWaitLine>;
  readonly status: ReactNode;
  readonly scope: string;
}

function WaitLine({ wait, status, scope }: WaitLineProps) {
  const signal = wait.kind === "progress" ? wait.model : undefined;
  const { signalAt = 0, retry = false, stopping = false } = signal ?? {};
  // The steps say what the agent does, this line only whether it waits. The same object is kept, so that the line
  // renders by itself.
  const model = useMemo(() => ({ signalAt, retry, stopping }), [signalAt, retry, stopping]);
  if (wait.kind === "status") return status;
  return wait.kind === "text" ? <span>{wait.text}</span> : <ProgressStatusText model={model} scope={scope} />;
}

interface FoldState {
  readonly isFoldable: boolean;
  readonly given: DisclosurePolicy | undefined;
  readonly policy: DisclosurePolicy;
}

/** A turn that is over starts closed, whatever the user had opened while it ran. */
function useFoldPolicy(
  isFoldable: boolean,
  { disclosurePolicy: given, onDisclosurePolicyChange }: DisclosurePolicyProps,
): readonly [DisclosurePolicy, (policy: DisclosurePolicy) => void] {
  const [kept, setKept] = useState<FoldState>({ isFoldable, given, policy: given ?? "auto" });
  let current = kept;
  if (kept.isFoldable !== isFoldable) current = { isFoldable, given, policy: "auto" };
  else if (kept.given !== given) current = { isFoldable, given, policy: given ?? "auto" };
  if (current !== kept) setKept(current);
  return [
    current.policy,
    (policy) => {
      setKept({ ...current, policy });
      onDisclosurePolicyChange?.(policy);
    },
  ];
}
