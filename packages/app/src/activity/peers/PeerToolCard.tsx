import type { ToolPart } from "@ostrel/protocol/engine";
import { ArrowRight, Contact, MessageSquare } from "lucide-react";
import { useContext, useState } from "react";
import { useOptionalRuntime } from "../../runtime/provider/hooks";
import { openPeerSourceSession } from "../../session/actions/peers";
import {
  buildPeerToolView,
  cleanPeerNoticeText,
  describePeerDeliveryFailure,
  PEER_DELIVERY_STATUSES,
  type PeerDelivery,
  type PeerToolView,
} from "../../thread/models/peerMessages";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { isWaitingToolPart } from "../model/items";
import { WaitingToolReferencesContext } from "../rows/contexts";
import "./PeerToolCard.css";

const OTHER_CONVERSATION = "其他对话";

interface PeerCardTexts {
  readonly title: string;
  readonly status: string;
  readonly detail: string;
  readonly tone: PeerDelivery["tone"];
}

/** These texts stay Chinese in both languages, like the letters themselves. */
function peerCardTexts(view: PeerToolView, isWaiting: boolean): PeerCardTexts {
  const { delivery, counts, subscribe, body, output } = view;
  const isListing = view.type === "list_agents";
  const isActive = delivery === "running" || delivery === "pending";
  const target = view.target || OTHER_CONVERSATION;
  const isSubscriptionOnly = !isListing && subscribe && body.trim() === "";
  const { label, detail, tone }: PeerDelivery = PEER_DELIVERY_STATUSES[delivery];
  const reason = delivery === "dropped" ? droppedReason(output) : undefined;

  const title = isListing
    ? "查找可联系的对话"
    : isSubscriptionOnly
      ? `订阅「${target}」的空闲通知`
      : `发给「${target}」`;
  const waiting: PeerCardTexts = {
    title,
    status: "等待确认",
    detail: isListing ? "" : "正等待确认是否允许继续此次跨会话操作。",
    tone: "attention",
  };
  if (isWaiting) return waiting;
  if (isListing) {
    const status = counts
      ? `${counts.peers + counts.subagents} 个对话`
      : isActive
        ? "查询中"
        : delivery === "error"
          ? "查询失败"
          : "查询完成";
    return { title, status, detail: "", tone: "normal" };
  }
  const subscribing = delivery === "running" ? "正在订阅" : "等待订阅";
  return {
    title,
    status: isSubscriptionOnly && isActive ? subscribing : label,
    detail: reason === undefined ? detail : `消息被接收端拦下（${reason}）。`,
    tone,
  };
}

function droppedReason(output: string): string | undefined {
  const reason = /NOT delivered \(([^)]*)\)/i.exec(output)?.[1] ?? /dropped[^\n]*?\(([^)\n]*)\)/i.exec(output)?.[1];
  return reason === undefined ? undefined : describePeerDeliveryFailure(reason);
}

export interface PeerToolCardProps {
  readonly part: ToolPart;
  readonly directory: string;
  readonly waitingApproval?: boolean | undefined;
}

/** A letter to another conversation, and what became of it. */
export function PeerToolCard({ part, directory, waitingApproval }: PeerToolCardProps) {
  const runtime = useOptionalRuntime();
  const waitingCalls = useContext(WaitingToolReferencesContext);
  const [hasOpenFailed, setHasOpenFailed] = useState(false);
  const view = buildPeerToolView(part);
  if (!view) return null;

  const { delivery, targetID, summary, subscribe } = view;
  const body = redactKeyValueSecrets(view.body);
  const isActive = delivery === "running" || delivery === "pending";
  const isWaiting = isActive && (waitingApproval ?? isWaitingToolPart(part, waitingCalls));
  const { title, status, detail, tone } = peerCardTexts(view, isWaiting);
  const errorText = delivery === "error" ? redactKeyValueSecrets(cleanPeerNoticeText(view.output)) : "";
  const Icon = view.type === "list_agents" ? Contact : MessageSquare;
  const open = async () => {
    if (!runtime || !targetID) return;
    try {
      await openPeerSourceSession(runtime, directory, targetID);
    } catch {
      // Why matters less than that it can't be opened now.
      setHasOpenFailed(true);
    }
  };
  const line = (
    <>
      <span className="activity-marker">
        <Icon className="i i-s" />
      </span>
      <span className="peer-tool-title cut">
        {title}
        {summary && <small> · {summary}</small>}
      </span>
      <span className="peer-status" data-tone={tone}>
        {status}
      </span>
    </>
  );
  const marks = { "data-testid": "peer-tool", "data-delivery": isWaiting ? "waiting-approval" : delivery };
  const hasDetail = detail !== "" || body.trim() !== "" || errorText !== "" || targetID !== undefined;
  if (!hasDetail) {
    return (
      <div className="peer-tool" {...marks}>
        <div className="peer-tool-line">{line}</div>
      </div>
    );
  }
  return (
    <div className="peer-tool" {...marks}>
      <details>
        <summary className="peer-tool-line">{line}</summary>
        <div className="peer-tool-detail">
          {detail && <p className="muted">{detail}</p>}
          {body.trim() !== "" && <div className="peer-message-text">{body}</div>}
          {subscribe && body.trim() !== "" && <small className="muted">已请求对方空闲时通知</small>}
          {errorText && <pre className="output">{errorText}</pre>}
          {runtime && targetID && (
            <button
              type="button"
              className="peer-text-button"
              data-testid="peer-open-target"
              onClick={() => void open()}
            >
              打开对话 <ArrowRight className="i i-s" />
            </button>
          )}
          {hasOpenFailed && (
            <p className="peer-error" role="alert">
              目标对话暂时无法打开
            </p>
          )}
        </div>
      </details>
    </div>
  );
}
