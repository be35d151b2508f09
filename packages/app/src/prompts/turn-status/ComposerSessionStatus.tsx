import { Unplug } from "lucide-react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useSessionActivity } from "../../runtime/session-clients/activityTracker";
import { type CompactionPhase, compactionStatusLabel } from "../../thread/models/compaction";
import { Spinner } from "../../ui/StateMark";
import { type RecoveryNotice, RetryStatus } from "./RetryStatus";
import "../composerColumn.css";
import "./turnStatus.css";

export interface ComposerSessionStatusProps {
  readonly directory: string;
  readonly sessionID: string;
  /** Of the event stream. */
  readonly connection: string;
  readonly compaction: { readonly phase: CompactionPhase | "waiting" } | undefined;
  readonly recoveryNotice?: RecoveryNotice | undefined;
}

/** Above the composer: a lost connection, a compaction, a retry. */
export function ComposerSessionStatus(props: ComposerSessionStatusProps) {
  const { directory, sessionID, connection, compaction, recoveryNotice } = props;
  useLocale();
  const { active } = useSessionActivity(directory, sessionID);
  if (connection !== "connected") {
    if (!compaction && !active) return null;
    return (
      <div className="composer-session-status composer-column" data-testid="composer-session-status">
        <p className="composer-notice" role="status" data-testid="composer-status-disconnected">
          <Unplug className="i i-s" />
          {translate("compaction.disconnected")}
        </p>
      </div>
    );
  }
  const phase = compaction?.phase;
  return (
    <div className="composer-session-status composer-column" data-testid="composer-session-status">
      {phase && (
        <p
          className="composer-notice"
          role="status"
          data-testid="composer-compaction-status"
          data-compaction-phase={phase}
        >
          <Spinner />
          {compactionStatusLabel(phase)}
        </p>
      )}
      <RetryStatus
        directory={directory}
        sessionID={sessionID}
        recoveryNotice={recoveryNotice}
        waitingContext={phase === "working" ? "compaction" : phase === "waiting" ? "continuation" : undefined}
      />
    </div>
  );
}
