import { RotateCw } from "lucide-react";
import { useId, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { DialogFrame } from "../../ui/Dialog";
import { StateMark } from "../../ui/StateMark";
import { useWorkspaceSwitch } from "./hooks";

/** Stands over the whole window while host and page may be bound to different workspaces, and offers the repair only. */
export function WorkspaceSwitchRecovery() {
  useLocale();
  const id = useId();
  const { controller, snapshot } = useWorkspaceSwitch();
  const isOpen = snapshot.phase === "failed" && snapshot.committing;
  const buttonRef = useRef<HTMLButtonElement>(null);
  const isRunning = useRef(false);
  const [isRetrying, setIsRetrying] = useState(false);

  async function repair(): Promise<void> {
    // A second press may come before the button is drawn anew.
    if (isRunning.current || !controller) return;
    isRunning.current = true;
    setIsRetrying(true);
    await controller.retry();
    isRunning.current = false;
    setIsRetrying(false);
  }

  if (!isOpen) return null;
  return (
    <DialogFrame
      role="alertdialog"
      aria-labelledby={`${id}-title`}
      aria-describedby={`${id}-text`}
      busy={isRetrying}
      initialFocusRef={buttonRef}
      // The dialog can't be closed: without the repair nothing goes on.
      onClose={() => {}}
      backdrop={{ className: "workspace-switch-recovery-overlay", "data-shortcut-overlay": "true" }}
      data-testid="workspace-switch-recovery"
      data-target-directory={snapshot.directory}
      data-phase={snapshot.phase}
    >
      <header>
        <StateMark state="error" />
        <div className="grow">
          <h2 id={`${id}-title`}>{translate("ws.switch.incomplete")}</h2>
          <p id={`${id}-text`}>{translate("ws.switch.recoverHint")}</p>
        </div>
      </header>
      <footer>
        <Button
          ref={buttonRef}
          tone="primary"
          busy={isRetrying}
          disabled={!controller}
          data-testid="workspace-switch-recovery-retry"
          onClick={() => void repair()}
        >
          {!isRetrying && <RotateCw className="i" />}
          {translate(isRetrying ? "ws.switch.recovering" : "ws.switch.recover")}
        </Button>
      </footer>
    </DialogFrame>
  );
}
