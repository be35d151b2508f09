import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { Check, ChevronDown, ChevronLeft, ChevronRight, Clock } from "lucide-react";
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { resolveMessage, translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { hasAnswerDeadline, questionStatusText } from "../../thread/models/questions";
import { Button } from "../../ui/Button";
import { ChoiceRow } from "../../ui/Card";
import { TextField } from "../../ui/Field";
import { useSecondClock } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { StateMark } from "../../ui/StateMark";
import { isInside, isTextEntryTarget } from "../promptKeys";
import { QuestionDetail } from "../question-card/QuestionDetail";
import { isFullyAnswered, type QuestionDraft } from "./drafts";
import { QuestionSecretInput } from "./QuestionSecretInput";
import { clearSecretAnswers, hasSecretAnswer, setSecretAnswer } from "./secretAnswers";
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
  const inputBox = useRef<{ el: HTMLInputElement | null }>({ el: null }).current;
  useSecretCleanup(request);
  const question = questions[index];
  if (!question) return null;

  const emptyField = () => {
    if (inputBox.el) inputBox.el.value = "";
  };
  const close = () => {
    if (questions.some(({ secret }) => secret)) {
      emptyField();
      clearSecretAnswers(request);
    }
    props.onClose();
  };
  const confirm = () => {
    if (question.secret) {
      const text = inputBox.el?.value ?? "";
      if (text !== "") setSecretAnswer(request, index, text);
      emptyField();
    }
    props.onConfirm();
  };
  const skip = () => {
    if (question.secret) {
      emptyField();
      setSecretAnswer(request, index, "");
    }
    props.onSkip();
  };
  const stop = () => {
    emptyField();
    clearSecretAnswers(request);
    if (draft.hasSecret) onChange({ ...draft, hasSecret: draft.hasSecret.map(() => false) });
    props.onStop?.();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target, nativeEvent } = event;
    if (event.defaultPrevented || isComposingKey(nativeEvent) || event.metaKey || event.ctrlKey || event.altKey) return;
    if (key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      close();
      return;
    }
    if (isTextEntryTarget(target) || isInside(target, "[data-testid='question-detail']")) return;
    const option = /^[1-9]$/.test(key) ? question.options[Number(key) - 1] : undefined;
    if (!option || pending) return;
    event.preventDefault();
    onChoose(option.label);
  };
  const turnTo = (page: number) => onChange({ ...draft, index: page });

  return (
    <section
      ref={panel}
      className="ask question-panel"
      data-testid="question-panel"
      data-approval-native-control="true"
      aria-label={question.question}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onFocus={props.onActive}
    >
      <div className="head">
        <StateMark state="asking" />
        {source && <span className="kind">{source}</span>}
        <span className="grow question-text">{question.question}</span>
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
      <div key={index} className="question-block">
        <QuestionDetail detail={question.detail} directory={directory} />
        {question.multiple && <small className="muted">{translate("conversation.multiple")}</small>}
        <Options {...props} question={question} focusPanel={() => panel.current?.focus()} />
        <AnswerField {...props} question={question} confirm={confirm} inputBox={inputBox} />
      </div>
      <PanelActions {...props} question={question} confirm={confirm} skip={skip} stop={stop} />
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

function Options(props: PageProps & { readonly focusPanel: () => void }) {
  const { question, draft, onChoose, focusPanel } = props;
  const { options, header, multiple, defaultOptionIds = [] } = question;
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
            disabled={draft.pending}
            onClick={() => {
              if (!multiple) focusPanel();
              onChoose(label);
            }}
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

function hasTypedInput({ request, draft, question }: PageProps): boolean {
  const { index, hasSecret, custom } = draft;
  if (question.secret) return hasSecret?.[index] === true && hasSecretAnswer(request, index);
  return (custom[index] ?? "").trim() !== "";
}

function hasPageAnswer(props: PageProps): boolean {
  return (props.draft.selected[props.draft.index] ?? []).length > 0 || hasTypedInput(props);
}

function AnswerField(
  props: PageProps & { readonly confirm: () => void; readonly inputBox: { el: HTMLInputElement | null } },
) {
  const { request, question, draft, onChange, confirm, inputBox } = props;
  const { index } = draft;
  if (question.secret) {
    return (
      <QuestionSecretInput
        request={request}
        draft={draft}
        multiple={question.multiple === true}
        onChange={onChange}
        onConfirm={confirm}
        inputBox={inputBox}
      />
    );
  }
  if (question.custom === false) return null;
  const at = <T,>(list: readonly T[], value: T) => list.map((each, position) => (position === index ? value : each));
  return (
    <TextField
      label={translate("conversation.customAnswer")}
      placeholder={translate("conversation.customPlaceholder")}
      disabled={draft.pending}
      value={draft.custom[index] ?? ""}
      onChange={(event) =>
        onChange({
          ...draft,
          custom: at(draft.custom, event.currentTarget.value),
          selected: question.multiple ? draft.selected : at(draft.selected, []),
          answered: at(draft.answered, false),
          error: "",
        })
      }
      onKeyDown={(event) => {
        const hasModifier = event.shiftKey || event.metaKey || event.ctrlKey || event.altKey;
        if (event.key !== "Enter" || hasModifier || isComposingKey(event.nativeEvent)) return;
        event.preventDefault();
        if (hasPageAnswer(props)) confirm();
      }}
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
    hasTypedInput(props) ||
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
              <Button tone="primary" disabled={!hasPageAnswer(props) && !isAllAnswered} onClick={confirm}>
                {translate(confirmKey)}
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
