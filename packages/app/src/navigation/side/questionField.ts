import { useEffect, useRef, useState } from "react";
import { appendParagraphOnce } from "../../composer/drafts/composerDraft";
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

/** Unsent questions by project. The window goes when the user looks at another project. */
const unsent = new Map<string, string>();

/** The question that is being written. Commands ask as if they were typed there. */
export function useQuestionField(directory: string, questions: SideQuestions, command: SideCommand, isReady: boolean) {
  const { work, error, ask, load } = questions;
  const [text, setText] = useState(unsent.get(directory) ?? "");
  useEffect(() => {
    unsent.set(directory, text);
  }, [directory, text]);
  const [refusal, setRefusal] = useState<"btw.questionTooLong" | "workspace.taskNotReady">();

  const send = async (question: string) => {
    const trimmed = question.trim();
    if (question.length > MAX_QUESTION_CHARS) {
      setText(question.slice(0, MAX_QUESTION_CHARS));
      setRefusal("btw.questionTooLong");
    } else if (trimmed !== "") {
      setRefusal(isReady ? undefined : "workspace.taskNotReady");
      if (!isReady || work === "asking") {
        // Asked by command, it waits here, below what is there already.
        setText((typed) => appendParagraphOnce(typed, question));
        return;
      }
      // A command leaves alone what is being typed here.
      setText((typed) => (typed === question ? "" : typed));
      // What couldn't be asked comes back, above what was typed meanwhile.
      if (!(await ask(trimmed))) setText((typed) => appendParagraphOnce(question, typed));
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
