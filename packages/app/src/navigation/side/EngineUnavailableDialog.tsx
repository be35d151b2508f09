import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { useEffect, useRef, useState } from "react";
import { joinLabel } from "../../i18n/format";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Disclosure } from "../../ui/Disclosure";
import { Notice } from "../../ui/Notice";
import "./EngineUnavailableDialog.css";

const RESTART_BUDGET = 5;

export interface EngineUnavailableDialogProps {
  readonly state: EngineStateEvent;
  readonly onClose: () => void;
  /** Each tells whether it worked. */
  readonly onRestartEngine?: (() => Promise<boolean>) | undefined;
  readonly onRestartApp?: (() => Promise<boolean>) | undefined;
  readonly onReconnect?: (() => void) | undefined;
}

const DESCRIPTIONS = {
  restarting: "engine.autoRestartDescription",
  restarted: "engine.restartedNotice",
  unavailable: "engine.unavailableDescription",
} as const;

function progressText({ attempt, maxAttempts, delayMs }: EngineStateEvent): string | undefined {
  if (typeof attempt !== "number") return undefined;
  const progress = { attempt, maxAttempts: maxAttempts ?? attempt };
  return typeof delayMs === "number"
    ? translate("engine.autoRestartProgress", { ...progress, seconds: Math.max(1, Math.round(delayMs / 1000)) })
    : translate("engine.autoRestartProgressNoWait", progress);
}

/** The host says in Chinese how the engine ended, unless the system had words of its own. */
function exitReasonText(reason: string): string {
  if (getLocale() !== "en") return reason;
  const [, outOfMemory] = /^疑似内存耗尽（(.*)）$/s.exec(reason) ?? [];
  if (outOfMemory !== undefined) return `Probably out of memory (${exitReasonText(outOfMemory)})`;
  const [, code, signal] = /^退出码 (-?\d+|未知)(?:，信号 (\w+))?$/.exec(reason) ?? [];
  if (code === undefined) return reason;
  return `Exit code ${code === "未知" ? "unknown" : code}${signal ? `, signal ${signal}` : ""}`;
}

/** Says that the engine has stopped, follows its restarts, and offers what is left to do. */
export function EngineUnavailableDialog(props: EngineUnavailableDialogProps) {
  const { state, onClose, onRestartEngine, onRestartApp, onReconnect } = props;
  useLocale();
  const primary = useRef<HTMLButtonElement>(null);
  const [isRestarting, setRestarting] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  // A new state from the host ends what the user asked for in the previous one.
  const [known, setKnown] = useState(state);
  if (known !== state) {
    setKnown(state);
    setRestarting(false);
  }
  const { status, reason, oom, logTail, maxAttempts = RESTART_BUDGET } = state;

  const restart = async () => {
    const run = onRestartEngine ?? onRestartApp;
    if (isRestarting || !run) return;
    setRestarting(true);
    setFailed(false);
    const isRestarted = await run().catch(() => false);
    // After a restart of the engine its next state replaces this one.
    if (!isRestarted || !onRestartEngine) setRestarting(false);
    if (!isRestarted && onRestartEngine) setFailed(true);
  };

  // The button comes with a later state. It takes the focus, unless the user has moved that away from where it began.
  const isBack = status === "restarted";
  const hasPrimary = isBack ? onReconnect !== undefined : status === "unavailable";
  useEffect(() => {
    const button = primary.current;
    const focused = document.activeElement;
    const isUntouched =
      focused === document.body || focused === button?.closest("[role=dialog]")?.querySelector("button");
    if (hasPrimary && isUntouched) button?.focus();
  }, [hasPrimary]);

  const primaryLabel = () => {
    if (isBack) return translate("engine.reconnect");
    if (isRestarting) return translate("engine.restartingEngine");
    return translate(onRestartEngine ? "engine.restartEngine" : "engine.restart");
  };

  return (
    <Dialog
      title={translate(isBack ? "engine.restartedTitle" : "engine.unavailableTitle")}
      description={translate("engine.unavailableSubtitle")}
      closeLabel={translate("engine.dismissUnavailable")}
      className="engine-unavailable"
      data-testid="engine-unavailable-dialog"
      backdrop={{ "data-engine-status": status }}
      width={520}
      initialFocusRef={primary}
      unasked
      onClose={onClose}
      actions={
        <>
          <Button disabled={isRestarting && status === "unavailable"} onClick={onClose}>
            {translate("engine.acknowledge")}
          </Button>
          {hasPrimary && (
            // One button, which keeps the focus when the engine that it has restarted is back.
            <Button
              ref={primary}
              tone="primary"
              data-testid={isBack ? "engine-reconnect" : "engine-restart"}
              busy={isRestarting}
              onClick={isBack ? onReconnect : restart}
            >
              {primaryLabel()}
            </Button>
          )}
        </>
      }
    >
      <p>{translate(DESCRIPTIONS[status])}</p>
      {reason && (
        <p>
          {joinLabel(translate("engine.exitReason"), "")}
          <code className="mono">{exitReasonText(reason)}</code>
        </p>
      )}
      {oom && <p>{translate("engine.oomHint")}</p>}
      {status === "restarting" && <p role="status">{progressText(state)}</p>}
      {status === "unavailable" && state.autoRestartExhausted && (
        <p>{translate("engine.autoRestartExhausted", { maxAttempts })}</p>
      )}
      {hasFailed && <Notice tone="error">{translate("engine.restartFailed")}</Notice>}
      {logTail && (
        <Disclosure summary={translate("engine.logTail")}>
          <pre className="mono">{logTail}</pre>
        </Disclosure>
      )}
    </Dialog>
  );
}
