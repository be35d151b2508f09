import { useEffect, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { moveFocus } from "../../ui/keptFocus";
import { focusedElement, focusReturnTarget, useDismissibleLayer } from "../../ui/layers";
import { findWriter, isTextField, leadFocus } from "../../ui/writers";

export interface DiscardControlProps {
  readonly fileCount: number;
  /** How many of them git doesn't have yet: they will be gone. */
  readonly newCount: number;
  readonly busy: boolean;
  readonly onDiscard: () => void;
}

/** Throws all changes away, after a question that says how many files are meant, and deleted. */
export function DiscardControl({ fileCount, newCount, busy, onDiscard }: DiscardControlProps) {
  const [isAsking, setAsking] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const question = useRef<HTMLDivElement>(null);
  const confirm = useRef<HTMLButtonElement>(null);
  const label = translate("diff.discardAll");
  /** What had the focus before. */
  const opener = useRef<HTMLElement>(null);
  const writer = useRef<HTMLElement>(undefined);
  const cancel = () => {
    setAsking(false);
    requestAnimationFrame(() => {
      // The user may have begun to write elsewhere meanwhile: the next letter goes there.
      if (findWriter() === writer.current) leadFocus(focusReturnTarget(trigger.current, opener.current));
    });
  };
  useEffect(() => {
    if (!isAsking) return;
    // The question takes the focus from a text field: there, Enter would send or commit.
    if (isTextField(document.activeElement)) question.current?.focus({ preventScroll: true });
    else if (confirm.current) moveFocus(confirm.current);
  }, [isAsking]);
  useDismissibleLayer({ open: isAsking, layerRef: question, ignoresPresses: true, onDismiss: cancel });
  if (!isAsking) {
    return (
      <Button
        ref={trigger}
        tone="quiet"
        className="danger"
        aria-label={label}
        title={label}
        disabled={busy}
        data-testid="discard-all"
        onClick={() => {
          opener.current = focusedElement();
          writer.current = findWriter();
          setAsking(true);
        }}
      >
        {label}
      </Button>
    );
  }
  return (
    <div
      ref={question}
      className="discard-question"
      role="group"
      tabIndex={-1}
      aria-label={translate("diff.confirmDiscard")}
    >
      <span className="grow">
        {translate("wb.review.discardQuestion")}{" "}
        <span className="muted">{translate("wb.review.fileCount", { count: fileCount })}</span>
        {newCount > 0 && inLanguage(`，其中 ${newCount} 个将被删除`, `, ${newCount} will be deleted`)}
      </span>
      <Button
        tone="danger"
        ref={confirm}
        disabled={busy}
        aria-label={translate("wb.review.discardConfirm")}
        data-testid="discard-confirm"
        onClick={() => {
          setAsking(false);
          onDiscard();
        }}
      >
        {translate("wb.confirm")}
      </Button>
      <Button disabled={busy} aria-label={translate("wb.review.discardCancel")} onClick={cancel}>
        {translate("wb.cancel")}
      </Button>
    </div>
  );
}
