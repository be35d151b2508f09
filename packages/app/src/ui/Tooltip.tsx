import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import "./Tooltip.css";
import type { ElementRef } from "./layers";
import {
  installRailTooltips,
  installTooltips,
  type ShownTooltip,
  type TooltipPlacement,
  tooltipPosition,
} from "./tooltips";

interface TooltipBubbleProps {
  id: string;
  shown: ShownTooltip;
  attribute: string;
  placement: TooltipPlacement;
  /** Its class and test id. */
  name?: string | undefined;
}

function TooltipBubble({ id, shown, attribute, placement, name }: TooltipBubbleProps) {
  const bubbleRef = useRef<HTMLDivElement>(null);
  const { target } = shown;
  const [label, setLabel] = useState(shown.label);

  // The text may change while it is read, for example from "Open" to "Close".
  useEffect(() => {
    setLabel(shown.label);
    const changes = new MutationObserver(() => setLabel(target.getAttribute(attribute)?.trim() || shown.label));
    changes.observe(target, { attributeFilter: [attribute] });
    return () => changes.disconnect();
  }, [attribute, shown, target]);

  // Another text has another width.
  useLayoutEffect(() => {
    const bubble = bubbleRef.current;
    if (!bubble) return;
    // Above menus and dialogs alike.
    if (!bubble.matches(":popover-open")) bubble.showPopover();
    const { left, top } = tooltipPosition(
      placement,
      target.getBoundingClientRect(),
      { width: bubble.offsetWidth, height: bubble.offsetHeight },
      { width: document.documentElement.clientWidth, height: document.documentElement.clientHeight },
    );
    bubble.style.left = `${left}px`;
    bubble.style.top = `${top}px`;
    bubble.style.visibility = "visible";
  }, [placement, target, label]);

  const keys = target.getAttribute(`${attribute}-keys`);
  return createPortal(
    <div
      ref={bubbleRef}
      id={id}
      role="tooltip"
      popover="manual"
      className={["tip", name].filter(Boolean).join(" ")}
      data-testid={name}
      style={{ visibility: "hidden" }}
    >
      {label}
      {keys && <kbd>{keys}</kbd>}
    </div>,
    document.body,
  );
}

export interface RailTooltipProps {
  railRef: ElementRef;
  /** Only a collapsed rail has tooltips: an open one shows its labels. */
  collapsed: boolean;
  placement?: "side" | "below" | undefined;
}

/** The tooltip of a rail ("side") or of the top bar ("below"). */
export function RailTooltip({ railRef, collapsed, placement = "side" }: RailTooltipProps) {
  const id = useId();
  const [shown, setShown] = useState<ShownTooltip>();
  useEffect(() => {
    const rail = railRef.current;
    return collapsed && rail ? installRailTooltips(rail, id, setShown) : undefined;
  }, [railRef, collapsed, id]);
  if (!collapsed || !shown) return null;
  return (
    <TooltipBubble
      id={id}
      shown={shown}
      attribute="data-rail-tooltip"
      placement={placement}
      name={placement === "side" ? "sidebar-tooltip" : "toolbar-tooltip"}
    />
  );
}

/** All other tooltips of a page: each element with `data-tip` has one. Mounted once, by the root view. */
export function Tooltips() {
  const id = useId();
  const [shown, setShown] = useState<ShownTooltip>();
  useEffect(() => installTooltips(document.body, { attribute: "data-tip", tooltipId: id, publish: setShown }), [id]);
  return shown ? <TooltipBubble id={id} shown={shown} attribute="data-tip" placement="auto" /> : null;
}
