import { useState } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { isEntryDispatchable, sendQueue, useSessionQueuePaused } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { acknowledgeStopRequest } from "../../state/stopRequests";
import { Button } from "../../ui/Button";
import { StateMark } from "../../ui/StateMark";
import { KnowledgeNote } from "./KnowledgeNote";
import { QueuedMessageActions } from "./QueuedMessageActions";
import "../composerColumn.css";
import "./queued.css";

/** Prompts that wait for their turn, above the composer. */
export function QueuedMessageTray({ items }: { readonly items: readonly SendQueueEntry[] }) {
  const [first] = items;
  return first ? <Tray items={items} directory={first.directory} sessionID={first.sessionID} /> : null;
}

interface TrayProps {
  readonly items: readonly SendQueueEntry[];
  readonly directory: string;
  readonly sessionID: string;
}

function Tray({ items, directory, sessionID }: TrayProps) {
  useLocale();
  const isPaused = useSessionQueuePaused(directory, sessionID);
  const [notice, setNotice] = useState("");
  const title = translate("composer.queueTitle");
  const count = translate("composer.queueCount", { n: items.length });
  return (
    <section
      className="queued-tray composer-column"
      data-testid="queued-message-tray"
      aria-label={`${title}，${count}`}
    >
      <div className="queued-tray-head">
        <StateMark state={isPaused ? "paused" : "queued"} />
        <b>{title}</b>
        <span className="muted">{count}</span>
        {isPaused && (
          <>
            <span className="muted" role="status">
              {translate("composer.queuePaused")}
            </span>
            <Button
              size="s"
              tone="primary"
              onClick={() => {
                acknowledgeStopRequest(directory, sessionID);
                sendQueue.resumeSession(directory, sessionID);
              }}
            >
              {translate("composer.queueResume")}
            </Button>
          </>
        )}
      </div>
      <ul aria-live="polite">
        {items.map((item) => (
          <li
            key={item.id}
            className="queued-item"
            data-queue-id={item.id}
            data-queue-state={item.state}
            data-failed={(item.state === "failed" && !item.recoveredAfterRestart) || undefined}
          >
            <span className="queued-text cut">{item.text || translate("composer.queueAttachment")}</span>
            <KnowledgeNote knowledge={item.knowledge} />
            {item.state === "queued" && !isEntryDispatchable(item, isWindowAt) && (
              <span role="status">{translate("conversation.returnWorkspace")}</span>
            )}
            <QueuedMessageActions item={item} removeLabel={translate("composer.queueRemove")} onNotice={setNotice} />
          </li>
        ))}
      </ul>
      {notice && <p role="status">{translatePhrase(notice)}</p>}
    </section>
  );
}
