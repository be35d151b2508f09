import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { type ChangeEvent, useEffect, useRef } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { SHOWN_PLANS } from "../../state/viewMemory";
import { parsePlanExitQuestion } from "../../thread/models/planQuestion";
import type { PartsByMessage } from "../../thread/models/records";
import { type MemoryDeleteQuestion, memoryDeleteConfirmation } from "../../thread/models/toolStatus";
import { Button } from "../../ui/Button";
import { AskCard, ChoiceRow } from "../../ui/Card";
import { TextField } from "../../ui/Field";
import { hasAnswer } from "../answers";
import { useCardKeys } from "../cardKeys";
import { ChoiceSign, KeySign, RejectSign } from "../KeySign";
import { PromptSourceLabel } from "../PromptSourceLabel";
import type { PromptSource } from "../pendingPrompts";
import { SecretField } from "../SecretField";
import { MemoryDeleteConfirmation, PlanReviewCard } from "./PlanReview";
import { QuestionDetail } from "./QuestionDetail";
import { parseSshHostKeyQuestion, SSH_HOST_KEY_HEADER } from "./sshHostKey";
import { useQuestionCard } from "./useQuestionCard";
import "../prompts.css";
import "./QuestionCard.css";

export interface QuestionCardProps {
  readonly request: QuestionRecord;
  /** Only the newest card answers to keys. */
  readonly latest: boolean;
  readonly parts: PartsByMessage;
  readonly source?: PromptSource | undefined;
  readonly mode: "code" | "doc";
  readonly directory: string;
}

type CardState = ReturnType<typeof useQuestionCard>;

/** A question, answered in place. */
export function QuestionCard(props: QuestionCardProps) {
  const { request, latest, parts, source, mode, directory } = props;
  useLocale();
  const runtime = useRuntime();
  const frame = useRef<HTMLDivElement>(null);
  const memory = useMemoryQuestion(request, parts);
  const plan = memory ? undefined : parsePlanExitQuestion(request, request.sessionID, parts);
  useEffect(() => {
    if (plan) SHOWN_PLANS.set(plan.partID, plan.detail);
  });
  const card = useQuestionCard({ runtime, directory, request, plan, isConfirmation: Boolean(memory ?? plan) });
  const { questions } = request;
  const chosen = card.answers.selected[0]?.[0];
  const planLabels = plan && [plan.primaryLabel, plan.secondaryLabel, plan.continueLabel];
  const selectedLabel = planLabels?.includes(chosen) ? chosen : undefined;

  function enter(): void {
    if (plan) {
      if (selectedLabel !== undefined) void card.submit(selectedLabel);
    } else if (!frame.current?.querySelector("input:focus") && isUntrustedHost(questions, card)) card.focusUnanswered();
    else void card.submit();
  }
  const current = currentQuestion(questions, card);
  const choose = (digit: number) => {
    const option = questions[current]?.options[digit - 1];
    if (option) card.toggle(current, option.label);
  };
  const keys = {
    enter,
    "shift+enter": undefined,
    escape: () => void card.reject(),
    digit: questions[current]?.options.length ? choose : undefined,
  };
  useCardKeys(frame, { kind: "question", isNewest: latest, keys: memory ? NO_KEYS : keys });

  return (
    <div ref={frame} className="prompt question-frame" tabIndex={-1}>
      {mode === "code" && plan && <PromptSourceLabel source={source} />}
      {memory ? (
        <MemoryDeleteConfirmation
          value={memory}
          busy={card.busy}
          error={card.replyError && translate("conversation.memoryUnconfirmed")}
          onReply={(label) => void card.submit(label)}
        />
      ) : plan ? (
        <PlanReviewCard
          plan={plan}
          busy={card.busy}
          error={translatePhrase(card.replyError)}
          selectedLabel={selectedLabel}
          onReply={(label) => void card.submit(label)}
        />
      ) : (
        <OrdinaryCard {...props} card={card} />
      )}
    </div>
  );
}

/** For the question whether a memory may be deleted: no key answers it, so none can do so by accident. */
const NO_KEYS = { enter: undefined, "shift+enter": undefined, escape: undefined, digit: undefined };

/** The first question without an answer: the digits answer it. */
function currentQuestion(questions: readonly SubQuestion[], { answers }: CardState): number {
  const unanswered = questions.findIndex((_, index) => !hasAnswer(answers, index));
  return Math.max(0, unanswered);
}

/** The call that has asked may end while the answer is on its way. Until it has arrived the card stays as it was. */
function useMemoryQuestion(request: QuestionRecord, parts: PartsByMessage): MemoryDeleteQuestion | undefined {
  const known = useRef<MemoryDeleteQuestion>(undefined);
  known.current = memoryDeleteConfirmation(request, parts) ?? known.current;
  return known.current;
}

/** The host's key has changed: Enter alone never accepts it. */
function isUntrustedHost(questions: readonly SubQuestion[], { answers }: CardState): boolean {
  return questions.some(
    ({ header, question }, index) =>
      header === SSH_HOST_KEY_HEADER &&
      parseSshHostKeyQuestion(question).warning &&
      (answers.selected[index]?.length ?? 0) === 0,
  );
}

const MAX_HEADLINE_CHARS = 120;

/** A short question stands beside its header. */
function isHeadline({ header, question }: SubQuestion): boolean {
  return header !== SSH_HOST_KEY_HEADER && question.length <= MAX_HEADLINE_CHARS && !question.includes("\n");
}

/** One click is the whole answer. */
function isSingleChoice([question, ...others]: readonly SubQuestion[]): boolean {
  return others.length === 0 && !question?.multiple && !question?.secret && (question?.options.length ?? 0) > 0;
}

interface OrdinaryCardProps extends QuestionCardProps {
  readonly card: CardState;
}

function OrdinaryCard({ request, source, mode, directory, card }: OrdinaryCardProps) {
  const { questions } = request;
  const [first] = questions;
  const { busy, answers, replyError, hasStopFailed } = card;
  const isOneClick = isSingleChoice(questions);
  const needsActions = !isOneClick || (answers.custom[0] ?? "") !== "";
  const headline = questions.length === 1 && first && isHeadline(first) ? first.question : undefined;
  const isWarning = questions.some(
    ({ header, question }) => header === SSH_HOST_KEY_HEADER && parseSshHostKeyQuestion(question).warning,
  );
  return (
    <AskCard
      tabIndex={-1}
      className="question-card"
      data-testid="question-card"
      data-question-id={request.id}
      data-warning={isWarning || undefined}
      state="asking"
      kind={first?.header || translate("conversation.question")}
      title={headline}
      trailing={
        <>
          {!needsActions && <RejectSign />}
          {mode === "code" && <PromptSourceLabel source={source} />}
        </>
      }
      aria-busy={busy || undefined}
    >
      {questions.map((question, index) => (
        <SubQuestionBlock
          // biome-ignore lint/suspicious/noArrayIndexKey: answers belong to positions
          key={index}
          question={question}
          index={index}
          card={card}
          directory={directory}
          submitsAtOnce={isOneClick}
          isCurrent={index === currentQuestion(questions, card)}
          hasHeadline={headline !== undefined}
        />
      ))}
      {needsActions && (
        <div className="actions">
          <Button tone="primary" disabled={busy || !card.canSubmit} onClick={() => void card.submit()}>
            <KeySign of="enter">{translate("composer.send")}</KeySign>
          </Button>
          <Button data-approval-native-control="true" disabled={busy} onClick={() => void card.stop()}>
            {translate("composer.stop")}
          </Button>
          <Button tone="quiet" disabled={busy} onClick={() => void card.reject()}>
            <KeySign of="escape">{translate("approval.reject")}</KeySign>
          </Button>
        </div>
      )}
      {[hasStopFailed ? translate("composer.stopFailed") : "", replyError].filter(Boolean).map((error) => (
        <p key={error} className="prompt-error" role="alert">
          {translatePhrase(error)}
        </p>
      ))}
    </AskCard>
  );
}

function SubQuestionBlock(props: {
  readonly question: SubQuestion;
  readonly index: number;
  readonly card: CardState;
  readonly directory: string;
  readonly submitsAtOnce: boolean;
  /** The digit keys answer this sub-question. */
  readonly isCurrent: boolean;
  /** The question already stands in the card's first line. */
  readonly hasHeadline: boolean;
}) {
  const { question, index, card, directory, submitsAtOnce } = props;
  const isHostKey = question.header === SSH_HOST_KEY_HEADER;
  const hostKey = isHostKey ? parseSshHostKeyQuestion(question.question) : undefined;
  const selected = card.answers.selected[index] ?? [];
  return (
    <div
      className="question-block"
      data-warning={hostKey?.warning || undefined}
      data-current={props.isCurrent || undefined}
    >
      {index > 0 && question.header && <b className="question-header">{question.header}</b>}
      {!props.hasHeadline && <p className="question-text">{question.question}</p>}
      {hostKey?.warning && (
        <p className="prompt-error" role="alert">
          {translate("conversation.ssh.hostKeyWarning")}
        </p>
      )}
      {hostKey?.host && (
        <p>
          <span className="muted">Host: </span>
          {hostKey.host}
        </p>
      )}
      {hostKey?.fingerprint && (
        <p>
          <span className="muted">Fingerprint: </span>
          <code>{hostKey.fingerprint}</code>
        </p>
      )}
      <QuestionDetail detail={question.detail} directory={directory} />
      {question.options.length > 0 && (
        <div className="choices">
          {question.options.map(({ label, description }, position) => (
            <ChoiceRow
              key={label}
              pressed={selected.includes(label)}
              data-mark={question.multiple || undefined}
              aria-disabled={card.busy || undefined}
              data-tip={description}
              onClick={() => (submitsAtOnce ? void card.submit(label) : card.toggle(index, label))}
            >
              {position < 9 && <ChoiceSign digit={position + 1} isChosen={submitsAtOnce && selected.includes(label)} />}
              <span className="grow">
                {label}
                {isHostKey && description && <small className="muted"> {description}</small>}
              </span>
            </ChoiceRow>
          ))}
        </div>
      )}
      <AnswerField question={question} index={index} card={card} />
    </div>
  );
}

function AnswerField({
  question,
  index,
  card,
}: {
  readonly question: SubQuestion;
  readonly index: number;
  readonly card: CardState;
}) {
  const field = {
    label: question.question,
    readOnly: card.busy,
    "aria-disabled": card.busy || undefined,
    onChange: (event: ChangeEvent<HTMLInputElement>) => card.type(index, event.currentTarget.value),
  };
  if (question.secret) return <SecretField {...field} field={card.field(index)} />;
  if (question.custom === false) return null;
  return (
    <TextField
      {...field}
      ref={card.field(index)}
      placeholder={translate("question.custom")}
      value={card.answers.custom[index] ?? ""}
    />
  );
}
