import { Square } from "lucide-react";
import type { ReactNode } from "react";
import { resolveMessage, translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { type ComposerFacts, isBusySubmitting, sendLabel, sendObstacle } from "../composerModel";

export interface SendControlsProps {
  readonly facts: ComposerFacts;
  /** A stop was asked for and isn't confirmed yet. */
  readonly isStopping: boolean;
  readonly onStop: () => void;
  readonly onSend: () => void;
  /** Stands before the buttons. */
  readonly children?: ReactNode;
}

/** Stop while the agent works, and send. */
export function SendControls({ facts, isStopping, onStop, onSend, children }: SendControlsProps) {
  const { key, testId } = sendLabel(facts);
  const isSubmitting = isBusySubmitting(facts);
  const obstacle = sendObstacle(facts);
  const reason = obstacle?.kind === "action" ? obstacle.notice : undefined;
  return (
    <div className="composer-control-secondary" data-testid="composer-control-secondary">
      {children}
      {facts.busy && (
        <Button data-testid="composer-stop" busy={isStopping} disabled={facts.readOnly} onClick={onStop}>
          {!isStopping && <Square className="i i-s" />}
          {translate(isStopping ? "composer.stopping" : "composer.stop")}
        </Button>
      )}
      <Button
        tone="primary"
        data-testid={testId}
        busy={isSubmitting}
        disabled={obstacle?.kind === "empty" && !isSubmitting}
        disabledReason={typeof reason === "object" ? resolveMessage(reason) : reason}
        onClick={onSend}
      >
        <span>{facts.isCloud && !isSubmitting ? "发送到云端" : translate(key)}</span>
        {!isSubmitting && <kbd>⏎</kbd>}
      </Button>
    </div>
  );
}
