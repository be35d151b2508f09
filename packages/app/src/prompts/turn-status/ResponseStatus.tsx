import { ElapsedDuration } from "../../activity/rows/ElapsedDuration";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { BackgroundActivityState } from "../background/states";
import { BrandSheenIndicator } from "./BrandSheenIndicator";
import { ACTIVE_RESPONSE_PHASES, QUIET_RESPONSE_PHASES, type ResponsePhase } from "./responsePhase";
import "./turnStatus.css";

export interface ResponseStatusProps {
  readonly phase: ResponsePhase;
  readonly detail?: string | undefined;
  /** A card or notice above says the same, so this line is only for screen readers. */
  readonly isTold?: boolean | undefined;
  /** The steps of the turn are on show and tell the details. */
  readonly processVisible?: boolean | undefined;
  readonly start?: number | undefined;
  readonly backgroundState?: BackgroundActivityState | undefined;
  readonly backgroundDetail?: string | undefined;
}

/** One line under the last message that says what goes on. */
export function ResponseStatus(props: ResponseStatusProps) {
  const { phase, detail, processVisible = false, start, backgroundState, backgroundDetail } = props;
  useLocale();
  const isQuiet = QUIET_RESPONSE_PHASES.has(phase);
  const isBackground = backgroundState !== undefined && isQuiet;
  const isActive = !isBackground && ACTIVE_RESPONSE_PHASES.has(phase);
  const phaseText = translateDynamic(`conversation.response.${phase}`);
  const tellsPhase = phase === "tools" || (phase === "thinking" && processVisible);
  const label = tellsPhase ? phaseText : (detail ?? phaseText);
  return (
    <div
      className="response-status"
      role="status"
      aria-live="polite"
      aria-atomic="true"
      // NVDA would read two phases out for each step. The steps and the answer tell more.
      aria-busy={(isActive && processVisible && phase !== "retrying") || undefined}
      data-active={isActive}
      data-phase={isBackground ? "background" : phase}
      data-background-state={isBackground ? backgroundState : undefined}
    >
      <BrandSheenIndicator size={24} active={isActive} />
      {isActive && Number.isFinite(start) && (
        // Read out, each second would interrupt the words.
        <time data-testid="thread-tail-elapsed" aria-hidden="true">
          <ElapsedDuration start={start} />
        </time>
      )}
      <span className={(isQuiet && !isBackground) || props.isTold ? "sr" : "cut"} data-testid="response-status-label">
        {isBackground
          ? backgroundDetail || translateDynamic(`backgroundActivity.state.${backgroundState}`)
          : isActive && backgroundState !== undefined
            ? foregroundText(label, backgroundState)
            : label}
      </span>
    </div>
  );
}

function foregroundText(status: string, backgroundState: BackgroundActivityState): string {
  return backgroundState === "processing-result"
    ? translate("backgroundActivity.state.processing-result")
    : translate("conversation.response.foreground", { status });
}
