import { useLayoutEffect, useRef } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { TextArea } from "../../ui/Field";
import { focusComposer, moveCaretToEnd } from "../focus";

export interface PermissionFeedbackFormProps {
  readonly message: string;
  readonly busy: boolean;
  readonly onChange: (message: string) => void;
  readonly onCancel: () => void;
  readonly onSubmit: () => void;
}

/** A rejection with a note: the agent goes on with it instead of stopping. */
export function PermissionFeedbackForm(props: PermissionFeedbackFormProps) {
  const { message, busy, onChange, onCancel, onSubmit } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    moveCaretToEnd(field.current);
    // The form goes before its card does, so it has to give the focus back itself.
    return () => {
      if (document.activeElement === field.current) queueMicrotask(focusComposer);
    };
  }, []);
  return (
    <form
      className="permission-feedback"
      data-permission-native-control="true"
      onSubmit={(event) => {
        event.preventDefault();
        if (!busy) onSubmit();
      }}
    >
      <TextArea
        ref={field}
        label={translate("approval.feedbackLabel")}
        showLabel
        hint={translate("approval.feedbackHint")}
        rows={3}
        autoFocus
        placeholder={translate("approval.feedbackPlaceholder")}
        readOnly={busy}
        aria-disabled={busy || undefined}
        value={message}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
      <div className="actions">
        <Button type="submit" tone="primary" busy={busy}>
          {translate(busy ? "approval.replyPending" : "approval.feedbackSubmit")}
        </Button>
        <Button tone="quiet" onClick={onCancel} disabled={busy}>
          {translate("approval.feedbackCancel")}
        </Button>
      </div>
    </form>
  );
}
