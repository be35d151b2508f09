import type { SessionInfo } from "@ostrel/protocol/engine";
import { useMemo } from "react";
import { getLocale, translate } from "../../i18n/translate";
import { HandDrawnIcon } from "../../ui/sketch/HandDrawnIcon";
import { BriefSection } from "./BriefSection";
import { type ActivityDay, buildMonthActivity } from "./monthActivity";

function tipOf({ inMonth, isFuture, date, sessions, additions, deletions }: ActivityDay): string | undefined {
  if (!inMonth) return undefined;
  if (isFuture) return date;
  if (sessions === 0) return `${date} · ${translate("brief.month.idle")}`;
  return `${date} · ${translate("brief.board.sessions", { n: sessions })} · +${additions} −${deletions}`;
}

export function MonthActivityGrid(props: { readonly sessions: readonly SessionInfo[]; readonly now: number }) {
  const { sessions, now } = props;
  const { year, month, weeks, totals } = useMemo(() => buildMonthActivity(sessions, now), [sessions, now]);
  const weekday = new Intl.DateTimeFormat(getLocale(), { weekday: "narrow" });
  const { activeDays: d, sessions: n, additions: a, deletions: r } = totals;
  const summary = d > 0 ? translate("brief.month.summary", { d, n, a, r }) : translate("brief.month.empty");
  return (
    <BriefSection
      icon="tick"
      title={translate("brief.month.title", { y: year, m: month })}
      note={translate("brief.month.basis")}
    >
      <div className="brief-month" role="img" aria-label={summary}>
        {weeks[0]?.map(({ date }) => (
          <span key={date} className="muted">
            {weekday.format(new Date(`${date}T12:00`))}
          </span>
        ))}
        {weeks.flat().map((day) => (
          <time
            key={day.date}
            dateTime={day.date}
            data-level={day.inMonth && !day.isFuture ? day.level : undefined}
            data-outside={!day.inMonth || undefined}
            data-future={day.isFuture || undefined}
            data-tip={tipOf(day)}
          >
            {day.day}
            {day.isToday && <HandDrawnIcon name="ring" size={34} />}
          </time>
        ))}
      </div>
      <p className="muted">{summary}</p>
    </BriefSection>
  );
}
