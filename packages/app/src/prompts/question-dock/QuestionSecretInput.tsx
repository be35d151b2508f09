import type { QuestionRecord } from "@ostrel/protocol/engine";
import { useLayoutEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { TextField } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import type { QuestionDraft } from "./drafts";
import { hasSecretAnswer, setSecretAnswer } from "./secretAnswers";

export interface QuestionSecretInputProps {
  readonly request: QuestionRecord;
  readonly draft: QuestionDraft;
  readonly multiple: boolean;
  readonly onChange: (draft: QuestionDraft) => void;
  readonly onConfirm: () => void;
  /** Lets the panel read and empty the field. */
  readonly inputBox: { el: HTMLInputElement | null };
}

/** The field of a credential: its text is held in memory only, and never enters the draft. */
export function QuestionSecretInput(props: QuestionSecretInputProps) {
  const { request, draft, multiple, onChange, onConfirm, inputBox } = props;
  const { index } = draft;
  const input = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another question or page starts with an empty field
  useLayoutEffect(() => {
    const field = input.current;
    inputBox.el = field;
    field?.focus();
    return () => {
      if (field) field.value = "";
      inputBox.el = null;
    };
  }, [request.id, index, inputBox]);
  const isSelected = (draft.selected[index] ?? []).length > 0;
  return (
    <TextField
      ref={input}
      type="password"
      label={translate("conversation.customAnswer")}
      placeholder={translate("conversation.ssh.secretPlaceholder")}
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
      spellCheck={false}
      data-1p-ignore="true"
      data-lpignore="true"
      data-form-type="other"
      disabled={draft.pending}
      onInput={(event) => {
        const text = event.currentTarget.value;
        setSecretAnswer(request, index, text);
        const at = <T,>(list: readonly T[], value: T) =>
          list.map((each, position) => (position === index ? value : each));
        onChange({
          ...draft,
          custom: at(draft.custom, ""),
          hasSecret: at(draft.hasSecret ?? request.questions.map(() => false), text !== ""),
          selected: multiple ? draft.selected : at(draft.selected, []),
          answered: at(draft.answered, false),
          error: "",
        });
      }}
      onKeyDown={(event) => {
        const hasModifier = event.shiftKey || event.metaKey || event.ctrlKey || event.altKey;
        if (event.key !== "Enter" || hasModifier || isComposingKey(event.nativeEvent)) return;
        event.preventDefault();
        const hasAnswer = event.currentTarget.value !== "" || hasSecretAnswer(request, index) || isSelected;
        if (hasAnswer) onConfirm();
      }}
    />
  );
}
