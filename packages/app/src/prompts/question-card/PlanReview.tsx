import { useId, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Markdown } from "../../markdown/Markdown";
import type { PlanExitQuestion, PlanStep } from "../../thread/models/planQuestion";
import type { MemoryDeleteQuestion } from "../../thread/models/toolStatus";
import { Button } from "../../ui/Button";
import { AskCard } from "../../ui/Card";
import { Disclosure } from "../../ui/Disclosure";
import { Progress } from "../../ui/Progress";
import { ChoiceSign, RejectSign } from "../KeySign";
import "./PlanReview.css";

export interface PlanReviewCardProps {
  readonly plan: PlanExitQuestion;
  readonly busy: boolean;
  readonly error: string;
  /** Chosen by keyboard, not sent yet. */
  readonly selectedLabel: string | undefined;
  readonly onReply: (label: string) => void;
}

/** The agent has a plan and asks how to go on with it. */
export function PlanReviewCard(props: PlanReviewCardProps) {
  const { plan, busy, error, selectedLabel, onReply } = props;
  const { completed, total, steps, protocol, primaryLabel, secondaryLabel, continueLabel } = plan;
  useLocale();
  const idBase = useId();
  const isModern = protocol === "modern";
  const current = steps.find(({ status }) => status === "in-progress");
  const currentTitle = current && (current.title || translate("planReview.untitledStep"));
  const summary = plan.summaryMarkdown || plan.summary.join("\n");
  const replies = [
    {
      label: primaryLabel,
      text: translate(isModern ? "planReview.manualAction" : "planReview.yes"),
      tip: translate("planReview.manualHint"),
    },
    {
      label: secondaryLabel,
      text: translate(isModern ? "planReview.autoAction" : "planReview.no"),
      tip: isModern ? translate("planReview.autoHint") : undefined,
    },
    ...(continueLabel
      ? [{ label: continueLabel, text: translate("planReview.continueAction"), tone: "quiet" as const }]
      : []),
  ];
  const percent = total === 0 ? 0 : Math.round((completed / total) * 100);
  return (
    <AskCard
      className="plan-review-card"
      data-testid="plan-review-card"
      state="asking"
      kind={translate("planReview.review")}
      title={<b>{plan.title}</b>}
      trailing={
        <>
          <RejectSign />
          <span className="muted">{translate("planReview.awaiting")}</span>
        </>
      }
      aria-label={plan.title || translate("planReview.title")}
      aria-busy={busy}
    >
      <p className="plan-review-meta muted">
        plan_exit · {translate("planReview.stepCount", { total })}
        {currentTitle && ` · ${translate("planReview.currentMeta", { title: currentTitle })}`}
      </p>
      <div className="plan-review-progress">
        <span className="muted">{translate("planReview.progressShort")}</span>
        <Progress label={translate("planReview.progress", { completed, total })} percent={percent} />
        <span className="num">{translate("planReview.progressValue", { completed, total })}</span>
      </div>
      {plan.summary.length > 0 && (
        <section aria-label={translate("planReview.summary")}>
          <Markdown text={summary} inert />
        </section>
      )}
      {steps.length > 0 && (
        <ol className="plan-review-steps">
          {steps.map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a step is its place in the plan
            <PlanReviewStep key={`${index}:${step.title}:${step.status}`} step={step} index={index} idBase={idBase} />
          ))}
        </ol>
      )}
      <Disclosure summary={translate("planReview.raw")} toggle={{ "data-approval-native-control": "true" }}>
        <pre className="plan-review-raw">{plan.raw}</pre>
      </Disclosure>
      {error && (
        <p className="prompt-error" role="alert">
          {error}
        </p>
      )}
      <div className="actions">
        {replies.map(({ label, text, tip, tone }, index) => (
          <Button
            key={label}
            // What Enter sends is the only filled one.
            tone={label === (selectedLabel ?? primaryLabel) ? "primary" : tone}
            data-approval-native-control="true"
            disabled={busy}
            pressed={label === selectedLabel}
            tip={tip}
            onClick={() => onReply(label)}
          >
            <ChoiceSign digit={index + 1} isChosen={label === selectedLabel}>
              {text}
            </ChoiceSign>
          </Button>
        ))}
      </div>
    </AskCard>
  );
}

const STEP_GLYPHS: Readonly<Record<PlanStep["status"], string>> = {
  completed: "✓",
  cancelled: "×",
  pending: "–",
  "in-progress": "",
};
const STEP_LABELS: Readonly<Record<PlanStep["status"], MessageKey>> = {
  completed: "planReview.completed",
  "in-progress": "planReview.inProgress",
  pending: "planReview.pending",
  cancelled: "planReview.cancelled",
};

interface PlanReviewStepProps {
  readonly step: PlanStep;
  readonly index: number;
  readonly idBase: string;
}

function PlanReviewStep({ step, index, idBase }: PlanReviewStepProps) {
  const { status, detail } = step;
  const isCurrent = status === "in-progress";
  const [shown, setShown] = useState({ status, open: isCurrent });
  if (shown.status !== status) setShown({ status, open: isCurrent });
  const title = step.title || translate("planReview.untitledStep");
  const detailID = `${idBase}-step-${index}`;
  const { open } = shown;
  return (
    <li className="plan-review-step" data-step-status={status}>
      <div className="plan-review-step-line">
        <span className="plan-review-step-mark" aria-hidden="true">
          {STEP_GLYPHS[status] || index + 1}
        </span>
        <span className="grow">{title}</span>
        {isCurrent && <small className="plan-review-current">{translate("planReview.current")}</small>}
        <small className="muted">{translateDynamic(STEP_LABELS[status])}</small>
        <button
          type="button"
          className="plan-review-step-toggle"
          data-approval-native-control="true"
          aria-expanded={open}
          aria-controls={detailID}
          aria-label={translate(open ? "planReview.collapseStep" : "planReview.expandStep", { title })}
          onClick={() => setShown({ status, open: !open })}
        >
          {translate(open ? "planReview.hideStepDetail" : "planReview.showStepDetail")}
          <span className="chev" aria-hidden="true">
            ›
          </span>
        </button>
      </div>
      <div id={detailID} className="plan-review-step-detail" hidden={!open}>
        {detail ? <Markdown text={detail} inert /> : <p className="muted">{translate("planReview.noStepDetail")}</p>}
      </div>
    </li>
  );
}

export interface MemoryDeleteConfirmationProps {
  readonly value: MemoryDeleteQuestion;
  readonly busy: boolean;
  readonly error: string;
  readonly onReply: (label: string) => void;
}

export function MemoryDeleteConfirmation({ value, busy, error, onReply }: MemoryDeleteConfirmationProps) {
  useLocale();
  const name = translate("conversation.memoryDelete");
  return (
    <AskCard
      className="memory-delete-card"
      data-testid="question-card"
      data-approval-native-control="true"
      aria-label={name}
      state="asking"
      kind={name}
      title={value.title}
    >
      <p className="muted">{translate("conversation.memoryDeleteHint")}</p>
      <Disclosure summary={translate("conversation.rawConfirmation")}>
        <pre className="plan-review-raw">{value.raw}</pre>
      </Disclosure>
      {busy && <p role="status">{translate("conversation.confirming")}</p>}
      {error && (
        <p className="prompt-error" role="alert">
          {error}
        </p>
      )}
      <div className="actions">
        <Button tone="danger" disabled={busy} onClick={() => onReply(value.confirm)}>
          ✓ {name}
        </Button>
        <Button disabled={busy} onClick={() => onReply(value.cancel)}>
          {translate("conversation.cancel")}
        </Button>
      </div>
    </AskCard>
  );
}
