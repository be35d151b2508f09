import { Square } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { type ComposerFacts, isSendDisabled, sendLabel } from "../composerModel";

export interface SendControlsProps {
  readonly facts: ComposerFacts;
  /** A stop was asked for and isn't confirmed yet. */
  readonly isStopping: boolean;
  readonly onStop: () => void;
  readonly onSend: () => void;
  /** Stands before the others. */
  readonly children?: ReactNode;
}

/** Stop while the agent works, and send. */
export function SendControls({ facts, isStopping, onStop, onSend, children }: SendControlsProps) {
  const { key, testId } = sendLabel(facts);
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
        busy={facts.isSubmitting}
        disabled={isSendDisabled(facts) && !facts.isSubmitting}
        onClick={onSend}
      >
        {facts.isCloud && !facts.isSubmitting ? "发送到云端" : translate(key)}
        {!facts.isSubmitting && <kbd>⏎</kbd>}
      </Button>
    </div>
  );
}
