import { type RefObject, useLayoutEffect, useRef } from "react";
import { joinList } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { typedInto } from "../../ui/typing";
import { leadFocus, leaveFor } from "../../ui/writers";
import { nameAmong } from "../../util/paths";
import "./LaterChangesQuestion.css";

const NAMED_FILES = 3;

export function laterChangesText(files: readonly string[]): string {
  const names = files.slice(0, NAMED_FILES).map((file) => nameAmong(files, file));
  if (files.length > names.length) names.push("…");
  return translate("conversation.laterChangesLost", { files: joinList(names) });
}

export interface LaterChangesQuestionProps {
  readonly files: readonly string[];
  /** What the user was about to do. */
  readonly action: string;
  /** The button that was pressed. It gets the focus back. */
  readonly opener: RefObject<HTMLElement | null>;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** Asks before going back to an earlier state, which also drops what was written into the files since. */
export function LaterChangesQuestion({ files, action, opener, onConfirm, onCancel }: LaterChangesQuestionProps) {
  const cancelButton = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    // It also takes the focus from a text field: there, Enter would send or commit. But it takes a moment to compare the
    // files. If the user is typing by now, the focus stays there.
    if (!typedInto()) leaveFor(cancelButton.current);
  }, []);
  const answer = (act: () => void) => {
    leadFocus(opener.current);
    act();
  };
  const question = laterChangesText(files);
  return (
    <div
      className="later-changes-question"
      role="group"
      aria-label={question}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.preventDefault();
        event.stopPropagation();
        answer(onCancel);
      }}
    >
      <span className="grow">{question}</span>
      <Button size="s" tone="danger" data-testid="later-changes-confirm" onClick={() => answer(onConfirm)}>
        {action}
      </Button>
      <Button ref={cancelButton} size="s" onClick={() => answer(onCancel)}>
        {translate("revert.no")}
      </Button>
    </div>
  );
}
