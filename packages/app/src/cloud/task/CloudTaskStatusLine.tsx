import { useSecondClock } from "../../ui/hooks";
import type { CloudTaskRecord } from "../model/records";
import { type CloudTraceEntry, lastActivityEntry } from "../model/story";
import "./CloudTaskStatusLine.css";
import { describeTicker, syncNotice, type TickerConnection, troubleRows } from "./tickerModel";

export interface CloudTaskStatusLineProps extends TickerConnection {
  readonly task: CloudTaskRecord;
  readonly trace: readonly CloudTraceEntry[];
}

export function CloudTaskStatusLine({ task, trace, ...connection }: CloudTaskStatusLineProps) {
  const { headline, detail } = describeTicker(task, lastActivityEntry(trace), connection.signals);
  const rest = detail && ` · ${detail}`;
  const sync = syncNotice(task, connection.sync);
  const hasTrouble = troubleRows(task, connection, Date.now()).length > 0;
  const now = useSecondClock(hasTrouble);
  return (
    <div role="status" className="cloud-status-line" data-testid="cloud-status-line">
      <span className="grow cut" title={headline + rest}>
        <b>{headline}</b>
        {rest}
      </span>
      {sync && (
        <span className="cloud-trouble cut" data-testid="cloud-sync-status">
          {sync}
        </span>
      )}
      {troubleRows(task, connection, now).map(({ key, label, value }) => (
        <span key={key} className="cloud-trouble cut" title={value}>
          {label} · {value}
        </span>
      ))}
    </div>
  );
}
