import { translate } from "../../i18n/translate";
import { MessageTime } from "../../ui/MessageTime";
import type { TimelineEntry } from "./entries";
import type { Forking } from "./useForking";
import type { TimelineRows } from "./useTimelineRows";

export interface TimelineListProps {
  readonly entries: readonly TimelineEntry[];
  readonly rows: TimelineRows;
  readonly forking: Forking;
  /** Told in place of the rows. */
  readonly emptyText: string;
  readonly onChoose: (messageID: string) => void;
}

export function TimelineList({ entries, rows, forking, emptyText, onChoose }: TimelineListProps) {
  return (
    <ul ref={rows.listRef} className="timeline-list" onScroll={rows.onScroll}>
      <li aria-hidden="true" style={{ height: rows.space.above }} />
      {entries.slice(rows.start, rows.end).map(({ messageID, preview, created }, at) => {
        const index = rows.start + at;
        const isSelected = messageID === forking.selected;
        return (
          <li key={messageID}>
            <button
              type="button"
              className="timeline-row"
              data-index={index}
              title={preview}
              tabIndex={index === rows.tabStop ? 0 : -1}
              aria-pressed={forking.isOn ? isSelected : undefined}
              disabled={forking.isCopying}
              onFocus={() => rows.onRowFocus(index)}
              onKeyDown={(event) => rows.onRowKeyDown(event, index)}
              onClick={() => onChoose(messageID)}
            >
              <span className="cut" dir="auto">
                {preview || translate("timeline.emptyMessage")}
              </span>
              <span className="muted">
                {forking.isOn && <b>{translate(isSelected ? "fork.selected" : "fork.select")}</b>}
                <MessageTime timestamp={created} />
              </span>
            </button>
          </li>
        );
      })}
      <li aria-hidden="true" style={{ height: rows.space.below }} />
      {entries.length === 0 && <li className="timeline-empty">{emptyText}</li>}
    </ul>
  );
}
