import type { ToolPart } from "@ostrel/protocol/engine";
import { ArrowRight, Contact, MessageSquare } from "lucide-react";
import { useContext, useState } from "react";
import { inLanguage, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useOptionalRuntime } from "../../runtime/provider/hooks";
import { openPeerSourceSession } from "../../session/actions/peers";
import {
  buildPeerToolView,
  cleanPeerNoticeText,
  describePeerDelivery,
  describePeerDeliveryFailure,
  type PeerDelivery,
  type PeerToolView,
} from "../../thread/models/peerMessages";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { isWaitingToolPart } from "../model/items";
import { WaitingToolReferencesContext } from "../rows/contexts";
import "./PeerToolCard.css";

interface PeerCardTexts {
  readonly title: string;
  readonly status: string;
  readonly detail: string;
  readonly tone: PeerDelivery["tone"];
}

function peerCardTexts(view: PeerToolView, isWaiting: boolean): PeerCardTexts {
  const { delivery, counts, subscribe, body, output } = view;
  const isListing = view.type === "list_agents";
  const isActive = delivery === "running" || delivery === "pending";
  const target = view.target || inLanguage("其他对话", "another conversation");
  const isSubscriptionOnly = !isListing && subscribe && body.trim() === "";
  const { label, detail, tone } = describePeerDelivery(delivery);
  const reason = delivery === "dropped" ? droppedReason(output) : undefined;

  const title = isListing
    ? inLanguage("查找可联系的对话", "Find conversations to contact")
    : isSubscriptionOnly
      ? inLanguage(`订阅「${target}」的空闲通知`, `Notify when “${target}” is idle`)
      : inLanguage(`发给「${target}」`, `To “${target}”`);
  const waiting: PeerCardTexts = {
    title,
    status: inLanguage("等待确认", "Waiting for approval"),
    detail: isListing
      ? ""
      : inLanguage(
          "正等待确认是否允许继续此次跨会话操作。",
          "Waiting for you to allow or refuse this message between conversations.",
        ),
    tone: "attention",
  };
  if (isWaiting) return waiting;
  if (isListing) {
    const count = counts && counts.peers + counts.subagents;
    const status =
      count !== undefined
        ? inLanguage(`${count} 个对话`, count === 1 ? "1 conversation" : `${count} conversations`)
        : isActive
          ? inLanguage("查询中", "Searching")
          : delivery === "error"
            ? inLanguage("查询失败", "Search failed")
            : inLanguage("查询完成", "Search finished");
    return { title, status, detail: "", tone: "normal" };
  }
  const subscribing =
    delivery === "running" ? inLanguage("正在订阅", "Subscribing") : inLanguage("等待订阅", "Waiting to subscribe");
  return {
    title,
    status: isSubscriptionOnly && isActive ? subscribing : label,
    detail:
      reason === undefined
        ? detail
        : inLanguage(`消息被接收端拦下（${reason}）。`, `The receiving side stopped the message (${reason}).`),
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
  useLocale();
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
      // The reason isn't shown: it wouldn't help the user.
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
          {subscribe && body.trim() !== "" && (
            <small className="muted">
              {inLanguage("已请求对方空闲时通知", "Asked to be notified when it is idle")}
            </small>
          )}
          {errorText && <pre className="output">{errorText}</pre>}
          {runtime && targetID && (
            <button
              type="button"
              className="peer-text-button"
              data-testid="peer-open-target"
              onClick={() => void open()}
            >
              {inLanguage("打开对话", "Open conversation")} <ArrowRight className="i i-s" />
            </button>
          )}
          {hasOpenFailed && (
            <p className="peer-error" role="alert">
              {translatePhrase("目标对话暂时无法打开")}
            </p>
          )}
        </div>
      </details>
    </div>
  );
}
