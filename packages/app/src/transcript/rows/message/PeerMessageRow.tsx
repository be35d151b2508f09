import { Check, Copy, ExternalLink, Mail } from "lucide-react";
import { type PointerEvent, useRef, useState, useSyncExternalStore } from "react";
import { inLanguage, translatePhrase } from "../../../i18n/translate";
import { useOptionalRuntime } from "../../../runtime/provider/hooks";
import { openPeerSourceSession } from "../../../session/actions/peers";
import { type PeerMessageView, peerMessageHeading } from "../../../thread/models/peerMessages";
import { Button } from "../../../ui/Button";
import { MessageTime } from "../../../ui/MessageTime";
import "./PeerMessageRow.css";

const LONG_BODY_CHARS = 200;
const LONG_BODY_LINES = 3;
const DRAG_DISTANCE_PX = 4;

export interface PeerMessageRowProps {
  readonly value: PeerMessageView;
  readonly directory: string;
  readonly messageID: string;
  readonly timestamp: number;
}

/** A letter from another conversation. A long one is folded; finding a word in it opens it. */
export function PeerMessageRow({ value, directory, messageID, timestamp }: PeerMessageRowProps) {
  const { kind, body } = value;
  const letter = value.kind === "message" ? value : undefined;
  const { summary, sourceID } = letter ?? {};
  const runtime = useOptionalRuntime();
  const cardRef = useRef<HTMLElement>(null);
  const press = useRef<{ readonly x: number; readonly y: number; wasDragged: boolean }>(undefined);
  const [isExpanded, setExpanded] = useState(false);
  const [isCopied, setCopied] = useState(false);
  const [error, setError] = useState("");
  const [findMark] = useState(() => watchFindMark(() => cardRef.current));
  const isFound = useSyncExternalStore(findMark.subscribe, findMark.read);

  const hasSummary = summary !== undefined && summary !== body.trim();
  const isLong = body.length > LONG_BODY_CHARS || body.split("\n").length > LONG_BODY_LINES;
  const isCollapsible = hasSummary || isLong;
  const isOpen = isExpanded || isFound;
  const fold = !isCollapsible || isExpanded ? "" : hasSummary ? " is-summary-collapsed" : " is-clamped";

  const toggle = () => {
    cardRef.current?.removeAttribute("data-find-expanded");
    setExpanded(!isOpen);
  };
  const notePress = (event: PointerEvent) => {
    press.current = { x: event.clientX, y: event.clientY, wasDragged: false };
  };
  const noteMove = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
    const { current } = press;
    if (current && Math.hypot(clientX - current.x, clientY - current.y) > DRAG_DISTANCE_PX) current.wasDragged = true;
  };
  const openSource = async () => {
    if (!runtime || !sourceID) return;
    setError("");
    try {
      await openPeerSourceSession(runtime, directory, sourceID);
    } catch {
      setError("来源对话暂时无法打开");
    }
  };
  const copy = () =>
    navigator.clipboard.writeText(`${peerMessageHeading(value)}\n${body}`).then(
      () => setCopied(true),
      () => setError("复制失败，请重试"),
    );
  const openLabel = inLanguage("打开来源对话", "Open its conversation");
  const copyLabel = isCopied ? inLanguage("已复制来信", "Message copied") : inLanguage("复制来信", "Copy message");

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button below does the same for the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <section
      ref={cardRef}
      className={`peer-message peer-message-${kind}${isCollapsible ? " is-collapsible" : ""}`}
      data-testid="peer-message"
      data-source-message-id={messageID}
      onPointerDown={notePress}
      onPointerMove={noteMove}
      onPointerUp={noteMove}
      onClick={(event) => {
        noteMove(event);
        const wasDragged = press.current?.wasDragged === true;
        press.current = undefined;
        const isControl = event.target instanceof Element && event.target.closest("button, a") !== null;
        // A click that ends a selection of text doesn't fold the letter.
        const hasSelection = String(window.getSelection() ?? "") !== "";
        if (isCollapsible && !isControl && !wasDragged && !hasSelection) toggle();
      }}
    >
      <header>
        <Mail className="i i-s" />
        <b data-conversation-find-text="peer" data-testid={letter?.ref ? "peer-message-ref" : undefined}>
          {peerMessageHeading(value)}
        </b>
        <MessageTime timestamp={timestamp} />
        {sourceID && runtime && (
          <Button
            tone="quiet"
            size="s"
            icon
            data-testid="peer-open-source"
            aria-label={openLabel}
            tip={openLabel}
            onClick={openSource}
          >
            <ExternalLink className="i i-s" />
          </Button>
        )}
        <Button tone="quiet" size="s" icon aria-label={copyLabel} tip={copyLabel} onClick={copy}>
          {isCopied ? <Check className="i i-s" /> : <Copy className="i i-s" />}
        </Button>
      </header>
      {hasSummary && !isOpen && <p data-testid="peer-message-summary">{summary}</p>}
      <p className={`peer-message-body${fold}`} data-conversation-find-text="peer">
        {body}
      </p>
      {isCollapsible && (
        <button type="button" className="peer-message-toggle" aria-expanded={isOpen} onClick={toggle}>
          {isOpen ? inLanguage("收起", "Collapse") : inLanguage("展开全文", "Show all")}
        </button>
      )}
      {error && <p role="alert">{translatePhrase(error)}</p>}
    </section>
  );
}

/** Conversation find marks a letter that holds a match. */
function watchFindMark(findCard: () => HTMLElement | null) {
  return {
    read: () => findCard()?.hasAttribute("data-find-expanded") ?? false,
    subscribe(listener: () => void) {
      const card = findCard();
      if (!card) return () => {};
      const marks = new MutationObserver(listener);
      marks.observe(card, { attributeFilter: ["data-find-expanded"] });
      return () => marks.disconnect();
    },
  };
}
