import { useEffect, useState } from "react";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate, translatePhrase } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { sendQueue } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/StateMark";
import { sendPageEvent } from "../../util/pageEvents";

const CHECKING = "正在核对同一条消息；未确认前不会重复发送";
const STOP_REQUESTED = "已请求停止会话。消息仍保留；请检查发送状态，未确认前不会重发。";
const STOP_FAILED = "尚未停止，请重试";

interface QueuedMessageActionsProps {
  readonly item: SendQueueEntry;
  readonly removeLabel: string;
  /** Called before the entry is sent again or removed. */
  readonly onDismiss?: ((item: SendQueueEntry) => void) | undefined;
  /** Called with the result of the last action, as a phrase to show. */
  readonly onNotice: (notice: string) => void;
}

/** What the user can do with a prompt on its way. One that may have arrived is never removed or sent again blindly. */
export function QueuedMessageActions({ item, removeLabel, onDismiss, onNotice }: QueuedMessageActionsProps) {
  if (item.deliveryUnknown) return <UnknownDelivery item={item} onNotice={onNotice} />;
  return (
    <>
      <SendingState item={item} onDismiss={onDismiss} />
      <Button
        size="s"
        tone="quiet"
        tip={removeLabel}
        disabled={item.state === "sending"}
        onClick={({ detail }) => {
          // The second half of a double click would remove the next prompt, which has moved here.
          if (detail === 2) return;
          onDismiss?.(item);
          sendQueue.remove(item.id);
        }}
      >
        {removeLabel}
      </Button>
    </>
  );
}

function UnknownDelivery({ item, onNotice }: Pick<QueuedMessageActionsProps, "item" | "onNotice">) {
  const { actions } = useRuntime();
  const [isStopping, setStopping] = useState(false);
  // When these buttons go, their last notice goes too.
  useEffect(() => () => onNotice(""), [onNotice]);

  async function stop(): Promise<void> {
    onNotice("");
    setStopping(true);
    try {
      await actions.stop(item.directory, item.sessionID);
      onNotice(STOP_REQUESTED);
    } catch (error) {
      onNotice(requestFailureText(error, STOP_FAILED));
    } finally {
      setStopping(false);
    }
  }

  return (
    <>
      <span role="status">{translate("conversation.deliveryUnknown")}</span>
      <Button
        size="s"
        disabled={isStopping}
        onClick={() => {
          sendPageEvent("ostrel:queue-check-delivery", { id: item.id });
          onNotice(CHECKING);
        }}
      >
        {translate("conversation.checkStatus")}
      </Button>
      <Button size="s" tone="quiet" disabled={isStopping} onClick={() => void stop()}>
        {translate(isStopping ? "conversation.stopping" : "conversation.stopSession")}
      </Button>
    </>
  );
}

function SendingState({ item, onDismiss }: Pick<QueuedMessageActionsProps, "item" | "onDismiss">) {
  if (item.state === "sending" || item.recoveredAfterRestart) {
    return (
      <span role="status">
        <Spinner /> {translate(item.recoveredAfterRestart ? "composer.queueConfirming" : "composer.queueSending")}
      </span>
    );
  }
  if (item.state !== "failed") {
    return <span data-tip={translate("composer.queueWaiting")}>{translate("composer.queueLocal")}</span>;
  }
  return (
    <Button
      size="s"
      tip={item.error && translatePhrase(item.error)}
      onClick={() => {
        onDismiss?.(item);
        sendQueue.retry(item.id);
      }}
    >
      {translate("composer.queueRetry")}
    </Button>
  );
}
