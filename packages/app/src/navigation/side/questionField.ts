import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { capabilityErrorMessage } from "../../session/actions/capabilityClient";
import { useLatest } from "../../ui/hooks";
import type { SideQuestions } from "./sideQuestions";

export const MAX_QUESTION_CHARS = 20_000;

/** Each command has a higher id than the last one; without a question it refreshes the window. */
export interface SideCommand {
  readonly id: number;
  readonly question: string;
}

/** The question that is being written. Commands ask as if they were typed there. */
export function useQuestionField(questions: SideQuestions, command: SideCommand, isReady: boolean) {
  const { work, error, ask, load } = questions;
  const [text, setText] = useState("");
  const [refusal, setRefusal] = useState<"btw.questionTooLong" | "workspace.taskNotReady">();

  const send = async (question: string) => {
    const trimmed = question.trim();
    if (question.length > MAX_QUESTION_CHARS) {
      setText(question.slice(0, MAX_QUESTION_CHARS));
      setRefusal("btw.questionTooLong");
    } else if (trimmed !== "") {
      const canAsk = isReady && work !== "asking";
      // A command leaves alone what is being typed here.
      if (canAsk) setText((typed) => (typed === question ? "" : typed));
      setRefusal(isReady ? undefined : "workspace.taskNotReady");
      // What can't be asked isn't lost, unless something else was typed meanwhile.
      if (!canAsk || !(await ask(trimmed))) setText((typed) => typed || trimmed);
    }
  };
  const obey = useLatest(({ question }: SideCommand) => {
    if (question.trim() === "") void load();
    else void send(question);
  });
  const handled = useRef(0);
  useEffect(() => {
    if (command.id <= handled.current) return;
    // The session's own effects come first.
    const timer = setTimeout(() => {
      handled.current = command.id;
      obey.current(command);
    });
    return () => clearTimeout(timer);
  }, [command, obey]);

  return {
    text,
    type(next: string) {
      setText(next);
      setRefusal(undefined);
    },
    send: () => void send(text),
    canSend: isReady && work !== "asking" && text.trim() !== "",
    problem: refusal
      ? translate(refusal)
      : error !== undefined && capabilityErrorMessage(error, translate("btw.error.generic")),
  };
}
