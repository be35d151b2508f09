import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { isComposingKey } from "../../ui/layers";

export interface DiscardControlProps {
  readonly fileCount: number;
  readonly busy: boolean;
  readonly onDiscard: () => void;
}

/** Throws all changes away, after a question that says how many files are meant. */
export function DiscardControl({ fileCount, busy, onDiscard }: DiscardControlProps) {
  const [isAsking, setAsking] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const label = translate("diff.discardAll");
  const cancel = () => {
    setAsking(false);
    requestAnimationFrame(() => trigger.current?.focus());
  };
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
        onClick={() => setAsking(true)}
      >
        {label}
      </Button>
    );
  }
  return (
    <div
      className="discard-question"
      role="group"
      aria-label={translate("diff.confirmDiscard")}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return;
        event.preventDefault();
        event.stopPropagation();
        cancel();
      }}
    >
      <span className="grow">
        {translate("wb.review.discardQuestion")}{" "}
        <span className="muted">{translate("wb.review.fileCount", { count: fileCount })}</span>
      </span>
      <Button
        tone="danger"
        autoFocus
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
