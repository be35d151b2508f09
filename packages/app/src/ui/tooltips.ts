import { isComposingKey, placeInWindow } from "./layers";
import { isByMouse } from "./writers";

const TOOLTIP_DELAY_MS = 200;
const TOOLTIP_MARGIN = 8;

export interface ShownTooltip {
  target: HTMLElement;
  label: string;
}

export type PublishTooltip = (shown: ShownTooltip | undefined) => void;

/** "side" and "below" belong to the rail and the top bar; "auto" is below, or above where there is no room. */
export type TooltipPlacement = "side" | "below" | "auto";

interface TooltipOptions {
  /** Marks the elements that have a tooltip, and holds its text. */
  attribute: string;
  tooltipId: string;
  publish: PublishTooltip;
}

/**
 * Watches the elements of a root that carry the attribute and says which of their tooltips to show. While one is
 * shown, the native tooltips of its element are off and the element is described by it.
 */
export function installTooltips(root: HTMLElement, { attribute, tooltipId, publish }: TooltipOptions): () => void {
  let current: HTMLElement | undefined;
  let label = "";
  let shown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let buttonHeld = false;
  // The last press was a touch: the focus that it causes shows no tooltip.
  let afterTouch = false;
  // Where the last press was. Until the pointer moves, what appears there isn't covered by its own tooltip.
  let pressedAt: { x: number; y: number } | undefined;
  let titles: { element: Element; title: string }[] = [];
  let describedBy: { before: string | null; written: string } | undefined;

  const targetOf = (node: EventTarget | null): HTMLElement | undefined => {
    const found = node instanceof Element ? node.closest<HTMLElement>(`[${attribute}]`) : null;
    return found && root.contains(found) ? found : undefined;
  };
  const isEligible = (target: HTMLElement): boolean =>
    target.isConnected && root.contains(target) && target.getAttribute("aria-expanded") !== "true";

  const hide = (): void => {
    clearTimeout(timer);
    timer = undefined;
    const target = current;
    if (!target) return;
    current = undefined;
    for (const { element, title } of titles) {
      if (element.getAttribute("title") === "") element.setAttribute("title", title);
    }
    titles = [];
    if (describedBy) {
      const now = target.getAttribute("aria-describedby") ?? "";
      const rest =
        now === describedBy.written
          ? (describedBy.before ?? "")
          : now
              .split(/\s+/)
              .filter((id) => id !== tooltipId)
              .join(" ");
      if (rest) target.setAttribute("aria-describedby", rest);
      else target.removeAttribute("aria-describedby");
      describedBy = undefined;
    }
    if (shown) publish(undefined);
    shown = false;
  };

  const reveal = (): void => {
    clearTimeout(timer);
    timer = undefined;
    if (!current || shown) return;
    if (!isEligible(current)) {
      hide();
      return;
    }
    const before = current.getAttribute("aria-describedby");
    const written = [before, tooltipId].filter(Boolean).join(" ");
    current.setAttribute("aria-describedby", written);
    describedBy = { before, written };
    shown = true;
    publish({ target: current, label });
  };

  const show = (target: HTMLElement | undefined, immediate: boolean): void => {
    if (!target || !isEligible(target)) {
      hide();
      return;
    }
    if (target === current) {
      if (immediate) reveal();
      return;
    }
    hide();
    const text = [attribute, "title", "aria-label"]
      .map((name) => target.getAttribute(name)?.trim())
      .find((value) => value);
    if (!text) return;
    current = target;
    label = text;
    for (const element of [target, ...target.querySelectorAll("[title]")]) {
      const title = element.getAttribute("title");
      if (!title) continue;
      titles.push({ element, title });
      element.setAttribute("title", "");
    }
    if (immediate) reveal();
    else timer = setTimeout(reveal, TOOLTIP_DELAY_MS);
  };

  const stop = new AbortController();
  const { signal } = stop;
  root.addEventListener(
    "pointerover",
    (event) => {
      if (event.pointerType === "touch") {
        afterTouch = true;
        hide();
        return;
      }
      afterTouch = false;
      // An element that is taken away under the pointer never says that the pointer has left it.
      if (current && !current.isConnected) hide();
      const target = targetOf(event.target);
      if (event.clientX === pressedAt?.x && event.clientY === pressedAt.y) return;
      pressedAt = undefined;
      if (event.buttons !== 0 || !target || target === targetOf(event.relatedTarget)) return;
      show(target, false);
    },
    { signal },
  );
  root.addEventListener(
    "pointerout",
    (event) => {
      const target = targetOf(event.target);
      if (target && target !== targetOf(event.relatedTarget)) hide();
    },
    { signal },
  );
  root.addEventListener(
    "focusin",
    (event) => {
      const target = targetOf(event.target);
      // A dialog that was closed with the mouse gives the focus back too; a tooltip would stay far from the pointer.
      if (target && !isByMouse() && !buttonHeld && !afterTouch) show(target, true);
    },
    { signal },
  );
  root.addEventListener("focusout", hide, { signal });

  const anywhere = { signal, capture: true };
  document.addEventListener(
    "pointerdown",
    (event) => {
      buttonHeld = true;
      if (event.pointerType === "touch") afterTouch = true;
      pressedAt = { x: event.clientX, y: event.clientY };
      hide();
    },
    anywhere,
  );
  const release = (): void => {
    buttonHeld = false;
  };
  document.addEventListener("pointerup", release, anywhere);
  document.addEventListener("pointercancel", release, anywhere);
  document.addEventListener("click", hide, anywhere);
  document.addEventListener("beforeinput", hide, anywhere); // it may cover what is being written
  const onScroll = ({ target }: Event): void => {
    // An answer beside the element scrolls all the time.
    if (current && target instanceof Node && target.contains(current)) hide();
  };
  document.addEventListener("scroll", onScroll, anywhere);
  document.addEventListener(
    "keydown",
    (event) => {
      if (isComposingKey(event)) return;
      afterTouch = false;
      if (event.key === "Escape" && !event.defaultPrevented) hide();
    },
    { signal },
  );
  window.addEventListener("resize", hide, { signal });
  window.addEventListener("blur", hide, { signal });

  return () => {
    stop.abort();
    hide();
  };
}

/** The tooltips of a rail or of the top bar: each element with `data-rail-tooltip` has one. */
export function installRailTooltips(rail: HTMLElement, tooltipId: string, publish: PublishTooltip): () => void {
  return installTooltips(rail, { attribute: "data-rail-tooltip", tooltipId, publish });
}

interface Size {
  width: number;
  height: number;
}

export function tooltipPosition(
  placement: TooltipPlacement,
  anchor: Size & { left: number; top: number },
  tip: Size,
  viewport: Size,
): { left: number; top: number } {
  if (placement === "auto") {
    const { left, top } = placeInWindow({
      anchor,
      layer: tip,
      viewport,
      align: "center",
      gap: TOOLTIP_MARGIN,
      margin: TOOLTIP_MARGIN,
    });
    return { left, top };
  }
  const within = (value: number, own: number, whole: number): number =>
    Math.min(Math.max(TOOLTIP_MARGIN, value), Math.max(TOOLTIP_MARGIN, whole - own - TOOLTIP_MARGIN));
  const right = anchor.left + anchor.width + TOOLTIP_MARGIN;
  const fitsRight = right + tip.width <= viewport.width - TOOLTIP_MARGIN;
  const left =
    placement === "below"
      ? anchor.left + anchor.width / 2 - tip.width / 2
      : fitsRight
        ? right
        : anchor.left - TOOLTIP_MARGIN - tip.width;
  const top =
    placement === "below"
      ? anchor.top + anchor.height + TOOLTIP_MARGIN
      : anchor.top + anchor.height / 2 - tip.height / 2;
  return { left: within(left, tip.width, viewport.width), top: within(top, tip.height, viewport.height) };
}
