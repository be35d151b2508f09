import { type ReactNode, useState } from "react";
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

export interface QueuedMessageActions {
  /** What the last action has brought; shown below the entries. */
  readonly notice: string;
  render(item: SendQueueEntry, removeLabel?: string): ReactNode;
}

/** What the user can do with a prompt on its way. One that may have arrived is never removed or sent again blindly. */
export function useQueuedMessageActions(onDismiss?: (item: SendQueueEntry) => void): QueuedMessageActions {
  const { actions } = useRuntime();
  const [notice, setNotice] = useState("");
  const [stoppingID, setStoppingID] = useState<string>();

  async function stop({ id, directory, sessionID }: SendQueueEntry): Promise<void> {
    setNotice("");
    setStoppingID(id);
    try {
      await actions.stop(directory, sessionID);
      setNotice(STOP_REQUESTED);
    } catch {
      setNotice(STOP_FAILED);
    } finally {
      setStoppingID(undefined);
    }
  }

  function renderUnknown(item: SendQueueEntry): ReactNode {
    const isStopping = stoppingID !== undefined;
    return (
      <>
        <span role="status">{translate("conversation.deliveryUnknown")}</span>
        <Button
          size="s"
          disabled={isStopping}
          onClick={() => {
            sendPageEvent("ostrel:queue-check-delivery", { id: item.id });
            setNotice(CHECKING);
          }}
        >
          {translate("conversation.checkStatus")}
        </Button>
        <Button size="s" tone="quiet" disabled={isStopping} onClick={() => void stop(item)}>
          {translate(stoppingID === item.id ? "conversation.stopping" : "conversation.stopSession")}
        </Button>
      </>
    );
  }

  function renderState(item: SendQueueEntry): ReactNode {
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

  return {
    notice: translatePhrase(notice),
    render(item, removeLabel = translate("composer.queueRemove")) {
      if (item.deliveryUnknown) return renderUnknown(item);
      return (
        <>
          {renderState(item)}
          <Button
            size="s"
            tone="quiet"
            tip={removeLabel}
            disabled={item.state === "sending"}
            onClick={() => {
              onDismiss?.(item);
              sendQueue.remove(item.id);
            }}
          >
            {removeLabel}
          </Button>
        </>
      );
    },
  };
}
