import type { SessionInfo } from "@ostrel/protocol/engine";
import { type AgeStep, relativeAge } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useRowTitle } from "../../session/titles/useListedTitle";
import { DiffCounts } from "../../ui/DiffCounts";
import { StateMark } from "../../ui/StateMark";
import { localDayKey } from "../../util/day";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const AGES: readonly AgeStep[] = [
  { below: MINUTE_MS, key: "brief.justNow" },
  { below: HOUR_MS, key: "brief.minutesAgo", unit: MINUTE_MS },
  { below: DAY_MS, key: "brief.hoursAgo", unit: HOUR_MS },
  { below: 7 * DAY_MS, key: "brief.daysAgo", unit: DAY_MS },
];

const briefRelativeTime = (time: number) => relativeAge(Date.now() - time, AGES) ?? localDayKey(time);

export interface BriefSessionCardProps {
  readonly session: SessionInfo;
  readonly status: string;
  readonly onSelect: (sessionID: string) => void;
}

export function BriefSessionCard({ session, status, onSelect }: BriefSessionCardProps) {
  const title = useRowTitle(session, translate("home.untitledSession"));
  const { files = 0, additions = 0, deletions = 0 } = session.summary ?? {};
  return (
    <button type="button" className="brief-session" data-status={status} onClick={() => onSelect(session.id)}>
      <StateMark state={status === "idle" ? "idle" : "running"} />
      <span className="cut">{title}</span>
      <span className="brief-line muted">
        {briefRelativeTime(session.time.updated)}
        {files + additions + deletions > 0 && (
          <>
            <DiffCounts additions={additions} deletions={deletions} />
            {translate("brief.files", { n: files })}
          </>
        )}
      </span>
    </button>
  );
}
