import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { type KeyboardEvent, type RefObject, useEffect, useRef } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { parsePlanExitQuestion } from "../../thread/models/planQuestion";
import type { PartsByMessage } from "../../thread/models/records";
import { memoryDeleteConfirmation } from "../../thread/models/toolStatus";
import { Button } from "../../ui/Button";
import { AskCard, ChoiceRow } from "../../ui/Card";
import { TextField } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import { PromptSourceLabel } from "../PromptSourceLabel";
import type { PromptSource } from "../pendingPrompts";
import { isInside, isTextEntryTarget, usePromptKeys } from "../promptKeys";
import { allowsTyping, hasAnswer, isSingleChoice } from "./answers";
import { MemoryDeleteConfirmation, PlanReviewCard } from "./PlanReview";
import { QuestionDetail } from "./QuestionDetail";
import { parseSshHostKeyQuestion, SSH_HOST_KEY_HEADER } from "./sshHostKey";
import { useQuestionCard } from "./useQuestionCard";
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
  const memory = memoryDeleteConfirmation(request, parts);
  const plan = memory ? undefined : parsePlanExitQuestion(request, request.sessionID, parts);
  const face = memory ? "memory" : plan ? "plan" : "ordinary";
  const card = useQuestionCard({ runtime, directory, request, face, plan });
  const { questions } = request;
  const chosen = card.answers.selected[0]?.[0];
  const planLabels = plan && [plan.primaryLabel, plan.secondaryLabel, plan.continueLabel];
  const selectedLabel = planLabels?.includes(chosen) ? chosen : undefined;

  usePromptKeys(latest && !card.busy && face !== "memory", frame, (event) => {
    const action = questionKeyAction(event, plan !== undefined);
    if (!action) return;
    if (action.kind === "choose") {
      const unanswered = questions.findIndex((question, index) => !hasAnswer(question, index, card.answers));
      const index = Math.max(0, unanswered);
      const option = questions[index]?.options[action.position];
      if (!option) return;
      card.toggle(index, option.label);
    } else if (action.kind === "reject") {
      void card.reject();
    } else if (plan) {
      if (selectedLabel !== undefined) void card.submit(selectedLabel);
    } else if (isUntrustedHost(questions, card) || !card.canSubmit) {
      card.focusUnanswered();
    } else {
      void card.submit();
    }
    event.preventDefault();
    event.stopPropagation();
  });
  useSecretFocus(request, latest, card);

  if (memory) {
    return (
      <MemoryDeleteConfirmation
        value={memory}
        busy={card.busy}
        error={card.errors.hasMemoryFailed ? translate("conversation.memoryUnconfirmed") : ""}
        onReply={(label) => void card.submit(label)}
      />
    );
  }
  if (plan) {
    return (
      <div ref={frame} className="question-frame">
        {mode === "code" && <PromptSourceLabel source={source} />}
        <PlanReviewCard
          plan={plan}
          busy={card.busy}
          error={translatePhrase(card.errors.plan)}
          selectedLabel={selectedLabel}
          onReply={(label) => void card.submit(label)}
        />
      </div>
    );
  }
  return <OrdinaryCard {...props} card={card} frame={frame} />;
}

type QuestionKeyAction =
  | { readonly kind: "submit" | "reject" }
  | { readonly kind: "choose"; readonly position: number };

function questionKeyAction(event: globalThis.KeyboardEvent, isPlan: boolean): QuestionKeyAction | undefined {
  const { key, target } = event;
  if (event.defaultPrevented || isComposingKey(event) || event.metaKey || event.ctrlKey || event.altKey)
    return undefined;
  if (isTextEntryTarget(target)) return undefined;
  if (isInside(target, "[data-permission-native-control='true'], [data-testid='question-panel']")) return undefined;
  if (key !== "Escape" && isInside(target, "[data-testid='question-detail']")) return undefined;
  const isPress = key === "Enter" || key === " ";
  const isOnButton = isInside(target, isPlan ? "[data-approval-native-control='true']" : "button");
  if (isPress && isOnButton) return undefined;
  if (key === "Enter") return { kind: "submit" };
  if (key === "Escape") return { kind: "reject" };
  return /^[1-9]$/.test(key) ? { kind: "choose", position: Number(key) - 1 } : undefined;
}

/** A changed host key is never trusted by a bare Enter. */
function isUntrustedHost(questions: readonly SubQuestion[], { answers }: CardState): boolean {
  return questions.some(
    ({ header, question }, index) =>
      header === SSH_HOST_KEY_HEADER &&
      parseSshHostKeyQuestion(question).warning &&
      (answers.selected[index]?.length ?? 0) === 0,
  );
}

function useSecretFocus({ id, questions }: QuestionRecord, latest: boolean, card: CardState): void {
  const isFirst = useRef(true);
  const hasSecret = questions.some(({ secret }) => secret === true);
  const focus = useRef(card.focusFirstSecret);
  focus.current = card.focusFirstSecret;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another question takes the focus anew
  useEffect(() => {
    if (hasSecret && (latest || isFirst.current)) focus.current();
    isFirst.current = false;
  }, [id, latest, hasSecret]);
}

const MAX_HEADLINE_CHARS = 120;

/** A short question stands beside its header. */
function isHeadline({ header, question }: SubQuestion): boolean {
  return header !== SSH_HOST_KEY_HEADER && question.length <= MAX_HEADLINE_CHARS && !question.includes("\n");
}

interface OrdinaryCardProps extends QuestionCardProps {
  readonly card: CardState;
  readonly frame: RefObject<HTMLDivElement | null>;
}

function OrdinaryCard({ request, source, mode, directory, card, frame }: OrdinaryCardProps) {
  const { questions } = request;
  const [first] = questions;
  const { busy, errors } = card;
  const isOneClick = isSingleChoice(questions);
  const headline = questions.length === 1 && first && isHeadline(first) ? first.question : undefined;
  const isWarning = questions.some(
    ({ header, question }) => header === SSH_HOST_KEY_HEADER && parseSshHostKeyQuestion(question).warning,
  );
  return (
    <div ref={frame} className="question-frame">
      <AskCard
        tabIndex={-1}
        className="question-card"
        data-testid="question-card"
        data-question-id={request.id}
        data-warning={isWarning || undefined}
        state="asking"
        kind={first?.header || translate("conversation.question")}
        title={headline}
        trailing={mode === "code" ? <PromptSourceLabel source={source} /> : undefined}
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
            hasHeadline={headline !== undefined}
          />
        ))}
        {!isOneClick && (
          <div className="actions">
            <Button tone="primary" disabled={busy || !card.canSubmit} onClick={() => void card.submit()}>
              {translate("composer.send")} <kbd>⏎</kbd>
            </Button>
            <Button data-approval-native-control="true" disabled={busy} onClick={() => void card.stop()}>
              {translate("composer.stop")}
            </Button>
            <Button tone="quiet" disabled={busy} onClick={() => void card.reject()}>
              {translate("approval.reject")} <kbd>esc</kbd>
            </Button>
          </div>
        )}
        {[errors.hasStopFailed ? translate("composer.stopFailed") : "", errors.reply].filter(Boolean).map((error) => (
          <p key={error} className="prompt-error" role="alert">
            {translatePhrase(error)}
          </p>
        ))}
      </AskCard>
    </div>
  );
}

function SubQuestionBlock(props: {
  readonly question: SubQuestion;
  readonly index: number;
  readonly card: CardState;
  readonly directory: string;
  readonly submitsAtOnce: boolean;
  /** The card's first line has asked already. */
  readonly hasHeadline: boolean;
}) {
  const { question, index, card, directory, submitsAtOnce } = props;
  const isHostKey = question.header === SSH_HOST_KEY_HEADER;
  const hostKey = isHostKey ? parseSshHostKeyQuestion(question.question) : undefined;
  const selected = card.answers.selected[index] ?? [];
  return (
    <div className="question-block" data-warning={hostKey?.warning || undefined}>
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
              keys={position < 9 ? String(position + 1) : undefined}
              pressed={selected.includes(label)}
              disabled={card.busy}
              data-tip={description}
              onClick={() => (submitsAtOnce ? void card.submit(label) : card.toggle(index, label))}
            >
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
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposingKey(event.nativeEvent)) return;
    const hasModifier = event.shiftKey || event.metaKey || event.ctrlKey || event.altKey;
    if (event.key === "Escape") void card.reject();
    else if (event.key !== "Enter" || hasModifier) return;
    else if (question.secret ? event.currentTarget.value !== "" : card.canSubmit) void card.submit();
    event.preventDefault();
    event.stopPropagation();
  };
  if (question.secret) {
    return (
      <TextField
        ref={card.fieldRef(index)}
        type="password"
        label={question.question}
        placeholder={translate("conversation.ssh.secretPlaceholder")}
        autoComplete="off"
        autoCorrect="off"
        autoCapitalize="off"
        spellCheck={false}
        data-1p-ignore="true"
        data-lpignore="true"
        data-form-type="other"
        disabled={card.busy}
        onChange={(event) => card.typeSecret(index, event.currentTarget.value !== "")}
        onKeyDown={onKeyDown}
      />
    );
  }
  if (!allowsTyping(question)) return null;
  return (
    <TextField
      ref={card.fieldRef(index)}
      label={question.question}
      placeholder={translate("question.custom")}
      disabled={card.busy}
      value={card.answers.typed[index] ?? ""}
      onChange={(event) => card.type(index, event.currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  );
}
