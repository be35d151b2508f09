import { useState } from "react";
import type { OutboxItem } from "../../composer/submission/outbox";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { isEntryDispatchable, sendQueue, useSessionQueuePaused } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { acknowledgeStopRequest } from "../../state/stopRequests";
import { Button } from "../../ui/Button";
import { Spinner, StateMark } from "../../ui/StateMark";
import { KnowledgeNote } from "./KnowledgeNote";
import { QueuedMessageActions } from "./QueuedMessageActions";
import "../composerColumn.css";
import "./queued.css";

export interface QueuedMessageTrayProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly items: readonly SendQueueEntry[];
  /** Prompts that the queue doesn't have yet. */
  readonly outgoing?: readonly OutboxItem[];
}

/** Prompts that wait for their turn, above the composer. */
export function QueuedMessageTray({ directory, sessionID, items, outgoing = [] }: QueuedMessageTrayProps) {
  useLocale();
  const isPaused = useSessionQueuePaused(directory, sessionID);
  const [notice, setNotice] = useState("");
  if (items.length + outgoing.length === 0) return null;
  const title = translate("composer.queueTitle");
  const count = translate("composer.queueCount", { n: items.length + outgoing.length });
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
            <span className="queued-text cut" dir="auto">
              {item.text || translate("composer.queueAttachment")}
            </span>
            <KnowledgeNote knowledge={item.knowledge} />
            {item.state === "queued" && !isEntryDispatchable(item, isWindowAt) && (
              <span role="status">{translate("conversation.returnWorkspace")}</span>
            )}
            <QueuedMessageActions item={item} removeLabel={translate("composer.queueRemove")} onNotice={setNotice} />
          </li>
        ))}
        {outgoing.map(({ text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a prompt is its place in the line
          <li key={index} className="queued-item">
            <span className="queued-text cut" dir="auto">
              {text || translate("composer.queueAttachment")}
            </span>
            <Spinner /> {translate("composer.queueSending")}
          </li>
        ))}
      </ul>
      {notice && <p role="status">{translatePhrase(notice)}</p>}
    </section>
  );
}
