import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { requestOpenDiff } from "../../state/paneRequests";
import "../../ui/DiffCounts.css";
import { countTurnDiffChanges } from "../models/changes";
import { RollingDigits } from "./RollingDigits";
import "./WorkingChangesChip.css";

export interface WorkingChangesChipProps {
  diffs: readonly TurnFileDiff[];
  running: boolean;
  turnID?: string | undefined;
}

/** Counts above the composer what the running turn has changed so far. */
export function WorkingChangesChip({ diffs, running, turnID }: WorkingChangesChipProps) {
  const { changeCount, additions, deletions } = countTurnDiffChanges(diffs);
  if (!running || changeCount === 0) return null;
  const status = translate("git.contextChanges", { n: changeCount });
  const stats = translate("git.contextDiffStats", { additions, deletions });
  const label = translate("conversation.openChanges", { status, stats });
  return (
    <button
      type="button"
      className="changes-chip"
      data-testid="composer-working-changes"
      data-change-count={changeCount}
      aria-label={label}
      aria-live="polite"
      data-tip={label}
      onClick={() => requestOpenDiff(turnID ? { scope: "lastTurn", turnID } : undefined)}
    >
      <span>{status}</span>
      <span className="diff-counts" aria-hidden="true">
        <span className="diff-add">
          +<RollingDigits value={additions} />
        </span>{" "}
        <span className="diff-del">
          −<RollingDigits value={deletions} />
        </span>
      </span>
    </button>
  );
}
