import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { Check, ChevronDown, ChevronLeft, ChevronRight, Clock } from "lucide-react";
import { type ChangeEvent, type RefObject, useLayoutEffect, useRef } from "react";
import { resolveMessage, translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { hasAnswerDeadline, questionStatusText } from "../../thread/models/questions";
import { Button } from "../../ui/Button";
import { ChoiceRow } from "../../ui/Card";
import { TextArea } from "../../ui/Field";
import { useSecondClock } from "../../ui/hooks";
import { StateMark } from "../../ui/StateMark";
import { useCardKeys } from "../cardKeys";
import { moveCaretToEnd, offerFocus } from "../focus";
import { KeySign } from "../KeySign";
import { QuestionDetail } from "../question-card/QuestionDetail";
import { SecretField } from "../SecretField";
import { isFullyAnswered, type QuestionDraft, typeQuestionAnswer } from "./drafts";
import { clearSecretAnswers, hasSecretAnswer, setSecretAnswer } from "./secretAnswers";
import "../prompts.css";
import "./QuestionDock.css";

export interface QuestionPanelProps {
  readonly request: QuestionRecord;
  readonly draft: QuestionDraft;
  readonly directory: string;
  /** Which subagent asks. */
  readonly source?: string | undefined;
  readonly onChange: (draft: QuestionDraft) => void;
  readonly onChoose: (label: string) => void;
  readonly onConfirm: () => void;
  readonly onSkip: () => void;
  readonly onClose: () => void;
  readonly onRetry: () => void;
  readonly onActive?: (() => void) | undefined;
  readonly onStop?: (() => void) | undefined;
  readonly stopping?: boolean | undefined;
  readonly stopError?: string | undefined;
  /** The conversation has moved on: this is a late answer. */
  readonly historical?: boolean | undefined;
}

/** A question, one sub-question a page. */
export function QuestionPanel(props: QuestionPanelProps) {
  const { request, draft, directory, source, onChange, onChoose, historical = false } = props;
  const { questions } = request;
  const { index, pending } = draft;
  useLocale();
  const panel = useRef<HTMLElement>(null);
  const secretField = useRef<HTMLInputElement>(null);
  useSecretCleanup(request);
  const question = questions[index];

  const emptyField = () => {
    if (secretField.current) secretField.current.value = "";
  };
  const close = () => {
    if (questions.some(({ secret }) => secret)) {
      emptyField();
      clearSecretAnswers(request);
    }
    props.onClose();
  };
  const confirm = () => {
    if (question?.secret) {
      const text = secretField.current?.value ?? "";
      if (text !== "") setSecretAnswer(request, index, text);
      emptyField();
    }
    props.onConfirm();
  };
  const skip = () => {
    if (question?.secret) {
      emptyField();
      setSecretAnswer(request, index, "");
    }
    props.onSkip();
  };
  const stop = () => {
    emptyField();
    clearSecretAnswers(request);
    props.onStop?.();
  };
  const choose = (digit: number) => {
    const option = question?.options[digit - 1];
    if (!option || pending) return;
    // Enter sends next, whichever button had the focus.
    panel.current?.focus({ preventScroll: true });
    onChoose(option.label);
  };
  const keys = {
    enter: () => !pending && hasPageAnswer(request, draft) && confirm(),
    "shift+enter": undefined,
    escape: close,
    digit: question?.options.length ? choose : undefined,
  };
  useCardKeys(panel, { kind: "panel", isNewest: false, keys });
  if (!question) return null;
  const turnTo = (page: number) => onChange({ ...draft, index: page });

  return (
    <section
      ref={panel}
      className="ask prompt question-panel"
      data-testid="question-panel"
      data-approval-native-control="true"
      aria-label={question.question}
      tabIndex={-1}
      onFocus={props.onActive}
    >
      <div className="head">
        <StateMark state="asking" />
        {source && <span className="kind">{source}</span>}
        <span key={index} className="grow question-text">
          {question.question}
        </span>
        <nav className="question-pages" aria-label={translate("conversation.questionPages")}>
          {questions.length > 1 && (
            <>
              <Button
                size="s"
                tone="quiet"
                icon
                aria-label={translate("conversation.previousQuestion")}
                disabled={pending || index === 0}
                onClick={() => turnTo(index - 1)}
              >
                <ChevronLeft className="i i-s" />
              </Button>
              <span className="num muted">
                {index + 1} of {questions.length}
              </span>
              <Button
                size="s"
                tone="quiet"
                icon
                aria-label={translate("conversation.nextQuestion")}
                disabled={pending || index === questions.length - 1}
                onClick={() => turnTo(index + 1)}
              >
                <ChevronRight className="i i-s" />
              </Button>
            </>
          )}
          <Button size="s" tone="quiet" icon aria-label={translate("conversation.collapseQuestion")} onClick={close}>
            <ChevronDown className="i i-s" />
          </Button>
        </nav>
      </div>
      {historical ? (
        <p className="question-timing muted">{translate("conversation.historicalQuestionHint")}</p>
      ) : (
        <QuestionCountdown request={request} />
      )}
      <div key={index} className="question-block" data-current>
        <QuestionDetail detail={question.detail} directory={directory} />
        {question.multiple && <small className="muted">{translate("conversation.multiple")}</small>}
        <Options {...props} question={question} />
        <AnswerField {...props} question={question} secretField={secretField} />
      </div>
      {draft.error !== "" && (
        <p className="prompt-error" role="alert">
          {translatePhrase(resolveMessage(draft.error))}
        </p>
      )}
      {props.stopError && (
        <p className="prompt-error" role="alert">
          {props.stopError}
        </p>
      )}
      <PanelActions {...props} question={question} confirm={confirm} skip={skip} stop={stop} />
    </section>
  );
}

/** No secret outlives the panel that it was typed into. */
function useSecretCleanup({ sessionID, id }: QuestionRecord): void {
  useLayoutEffect(() => () => clearSecretAnswers({ sessionID, id }), [sessionID, id]);
}

interface PageProps extends QuestionPanelProps {
  readonly question: SubQuestion;
}

function Options({ question, draft, onChoose }: PageProps) {
  const { options, header, defaultOptionIds = [] } = question;
  if (options.length === 0) return null;
  const selected = draft.selected[draft.index] ?? [];
  return (
    <div className="choices" role="group" aria-label={header || question.question}>
      {options.map(({ id, label, description }, position) => {
        const isSelected = selected.includes(label);
        return (
          <ChoiceRow
            key={label}
            pressed={isSelected}
            data-mark={question.multiple || undefined}
            aria-disabled={draft.pending || undefined}
            onClick={() => !draft.pending && onChoose(label)}
          >
            <kbd>{isSelected ? <Check className="i i-s" /> : position + 1}</kbd>
            <span className="grow">
              {label}
              {description && <small className="muted question-option-note">{description}</small>}
            </span>
            {id !== undefined && defaultOptionIds.includes(id) && (
              <small className="muted">{translate("conversation.recommended")}</small>
            )}
          </ChoiceRow>
        );
      })}
    </div>
  );
}

function hasTypedInput(request: QuestionRecord, { index, hasSecret, custom }: QuestionDraft): boolean {
  if (request.questions[index]?.secret) return hasSecret[index] === true && hasSecretAnswer(request, index);
  return (custom[index] ?? "").trim() !== "";
}

function hasPageAnswer(request: QuestionRecord, draft: QuestionDraft): boolean {
  return (draft.selected[draft.index] ?? []).length > 0 || hasTypedInput(request, draft);
}

function offerBegunAnswer(field: HTMLTextAreaElement | null): void {
  moveCaretToEnd(field);
  offerFocus(field);
}

function AnswerField(props: PageProps & { readonly secretField: RefObject<HTMLInputElement | null> }) {
  const { request, question, draft, onChange, secretField } = props;
  const field = {
    label: translate("conversation.customAnswer"),
    readOnly: draft.pending,
    "aria-disabled": draft.pending || undefined,
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      onChange(typeQuestionAnswer(draft, request, event.currentTarget.value)),
  };
  // On a later page without choices the field gets the focus, so that the user can write on.
  const isNext = question.options.length === 0 && draft.index > 0;
  if (question.secret) return <SecretField {...field} field={secretField} />;
  if (question.custom === false) return null;
  return (
    <TextArea
      {...field}
      // The focus goes past the question here, which is then only heard with the field.
      aria-description={isNext ? question.question : undefined}
      rows={1}
      ref={isNext ? offerBegunAnswer : moveCaretToEnd}
      placeholder={translate("conversation.customPlaceholder")}
      value={draft.custom[draft.index] ?? ""}
    />
  );
}

function PanelActions(
  props: PageProps & { readonly confirm: () => void; readonly skip: () => void; readonly stop: () => void },
) {
  const { request, draft, question, historical = false, onStop, onRetry, confirm } = props;
  const { index, answered, pending } = draft;
  const isLate = historical || request.status === "timed-out";
  const isAllAnswered = isFullyAnswered(draft);
  const areOthersAnswered = answered.every((isAnswered, at) => isAnswered || at === index);
  const needsConfirm =
    question.secret ||
    question.options.length === 0 ||
    question.multiple ||
    hasTypedInput(request, draft) ||
    (historical && isAllAnswered);
  const confirmKey = !areOthersAnswered
    ? "conversation.nextQuestion"
    : isLate
      ? "conversation.answerContinue"
      : "conversation.submit";
  return (
    <div className="actions">
      {pending ? (
        <span role="status" className="muted">
          {translate("conversation.sending")}
        </span>
      ) : (
        <>
          {draft.error !== "" && isAllAnswered ? (
            <Button tone="primary" onClick={onRetry}>
              {translate("conversation.retrySend")}
            </Button>
          ) : (
            needsConfirm && (
              <Button tone="primary" disabled={!hasPageAnswer(request, draft) && !isAllAnswered} onClick={confirm}>
                <KeySign of="enter">{translate(confirmKey)}</KeySign>
              </Button>
            )
          )}
          <Button tone="quiet" onClick={props.skip}>
            {translate(isLate ? "conversation.notNow" : "conversation.skip")}
          </Button>
        </>
      )}
      {onStop && (
        <Button className="question-stop" disabled={props.stopping === true} onClick={props.stop}>
          {translate("composer.stop")}
        </Button>
      )}
    </div>
  );
}

function QuestionCountdown({ request }: { readonly request: QuestionRecord }) {
  useLocale();
  const now = useSecondClock(hasAnswerDeadline(request) && request.status !== "timed-out");
  const text = questionStatusText(request, now);
  if (text === "") return null;
  return (
    <p className="question-timing muted">
      <Clock className="i i-s" />
      {text}
    </p>
  );
}
