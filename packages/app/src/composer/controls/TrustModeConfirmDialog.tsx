import { ShieldOff } from "lucide-react";
import { useRef } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { translateTrustError } from "../rules/trustErrors";
import "./PermissionDialogs.css";

export interface TrustModeConfirmDialogProps {
  readonly busy?: boolean;
  readonly error?: string | undefined;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

const POINTS = [
  "composer.trust.confirmPointPermissions",
  "composer.trust.confirmPointClassifier",
  "composer.trust.confirmPointGuard",
] as const;

/** Asks once before the agent may act without asking. */
export function TrustModeConfirmDialog({ busy = false, error, onCancel, onConfirm }: TrustModeConfirmDialogProps) {
  const cancelRef = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      data-testid="trust-mode-confirm-dialog"
      backdrop={{ "data-testid": "trust-mode-confirm-overlay" }}
      title={translate("composer.trust.confirmTitle")}
      description={translate("composer.trust.confirmSubtitle")}
      busy={busy}
      width={480}
      initialFocusRef={cancelRef}
      onClose={onCancel}
      actions={
        <>
          <Button ref={cancelRef} data-testid="trust-mode-cancel" disabled={busy} onClick={onCancel}>
            {translate("composer.trust.cancel")}
          </Button>
          <Button tone="primary" data-testid="trust-mode-confirm" busy={busy} onClick={onConfirm}>
            {!busy && <ShieldOff className="i i-s" />}
            {translate(busy ? "composer.trust.applying" : "composer.trust.confirm")}
          </Button>
        </>
      }
    >
      <p>{translate("composer.trust.confirmBody")}</p>
      <ul className="permission-points">
        {POINTS.map((key) => (
          <li key={key}>{translate(key)}</li>
        ))}
      </ul>
      <p className="muted">{translate("composer.trust.confirmWarning")}</p>
      {error && (
        <p role="alert" className="permission-error">
          {translateTrustError(error)}
        </p>
      )}
    </Dialog>
  );
}
