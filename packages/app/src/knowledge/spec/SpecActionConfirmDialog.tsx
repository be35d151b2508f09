import { useRef } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Notice } from "../../ui/Notice";
import "./SpecActionConfirmDialog.css";

export interface SpecActionConfirmDialogProps {
  readonly title: string;
  readonly action: "implement" | "archive";
  readonly busy: boolean;
  readonly confirmDisabled?: boolean;
  readonly error?: string | undefined;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Nothing is implemented or archived before the user has seen what. */
export function SpecActionConfirmDialog(props: SpecActionConfirmDialogProps) {
  const { title, action, busy, confirmDisabled = false, error, onCancel, onConfirm } = props;
  const cancelRef = useRef<HTMLButtonElement>(null);
  const isArchive = action === "archive";
  return (
    <Dialog
      title={translate(isArchive ? "wb.spec.confirmArchive" : "wb.spec.confirmImplement")}
      description={translate(isArchive ? "wb.spec.archiveHint" : "wb.spec.implementHint")}
      closeLabel={translate("wb.cancel")}
      className="spec-confirm"
      data-testid="spec-confirm"
      busy={busy}
      initialFocusRef={cancelRef}
      onClose={onCancel}
      actions={
        <>
          <Button ref={cancelRef} disabled={busy} onClick={onCancel}>
            {translate("wb.cancel")}
          </Button>
          <Button tone="primary" busy={busy} disabled={confirmDisabled} onClick={onConfirm}>
            {translate(busy ? "wb.processing" : isArchive ? "wb.spec.archiveConfirm" : "wb.spec.startConfirm")}
          </Button>
        </>
      }
    >
      <b>{title}</b>
      {error && <Notice tone="error" title={error} />}
    </Dialog>
  );
}
