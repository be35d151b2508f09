import { useId, useRef } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import "./pieces.css";

export interface WorkflowCancelDialogProps {
  /** Of the run. */
  readonly title: string;
  /** The engine hasn't answered yet: nothing closes the dialog. */
  readonly busy: boolean;
  readonly confirmDisabled?: boolean | undefined;
  readonly error?: string | undefined;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Asks before a run is stopped. */
export function WorkflowCancelDialog(props: WorkflowCancelDialogProps) {
  useLocale();
  const { title, busy, confirmDisabled = false, error, onCancel, onConfirm } = props;
  const keep = useRef<HTMLButtonElement>(null);
  const textID = useId();
  return (
    <Dialog
      title={translate("workflow.cancelTitle")}
      description={title}
      aria-describedby={textID}
      busy={busy}
      onClose={onCancel}
      initialFocusRef={keep}
      data-testid="workflow-cancel-dialog"
      backdrop={{ "data-testid": "workflow-cancel-overlay" }}
      actions={
        <>
          <Button ref={keep} disabled={busy} onClick={onCancel}>
            {translate("workflow.keepViewing")}
          </Button>
          <Button
            tone="danger"
            busy={busy}
            disabled={confirmDisabled && !busy}
            data-testid="workflow-cancel-confirm"
            onClick={onConfirm}
          >
            {translate(busy ? "workflow.pendingCommand" : "workflow.confirmCancel")}
          </Button>
        </>
      }
    >
      <p id={textID}>{translate("workflow.cancelBody")}</p>
      {error && (
        <p className="workflow-dialog-error" role="alert">
          {error}
        </p>
      )}
    </Dialog>
  );
}
