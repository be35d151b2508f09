import { useEffect } from "react";
import { type ElementRef, isTabStop, listControls } from "./layers";

/**
 * A control that is disabled or removed while it has the focus takes it along, and what is typed next goes nowhere.
 * Inside this container the nearest control that is left gets it. One that is only disabled for a while leaves it to the
 * container, and gets it back afterwards.
 */
export function useKeptFocus(containerRef: ElementRef): void {
  useEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    let held: HTMLElement | undefined;
    let controls: readonly HTMLElement[] = [];

    const settle = () => {
      const focused = document.activeElement;
      const isFree = !focused || focused === document.body || focused === container || focused === held;
      if (!held || !isFree) return;
      if (!held.isConnected) {
        const next = nearestTabStop(controls, held) ?? container;
        held = undefined;
        next.focus();
      } else if (held.matches(":disabled")) container.focus();
      else if (focused !== held) held.focus();
    };
    const changes = new MutationObserver(settle);
    changes.observe(container, { subtree: true, childList: true, attributes: true, attributeFilter: ["disabled"] });
    const take = () => {
      const focused = document.activeElement;
      if (!(focused instanceof HTMLElement) || focused === container || !container.contains(focused)) return;
      held = focused;
      controls = listControls(container);
    };
    const release = () => {
      const left = held;
      // What goes away or is disabled says so only when the page has changed.
      queueMicrotask(() => {
        const isUsable = left?.isConnected && !left.matches(":disabled");
        if (isUsable && left === held && document.activeElement !== left) held = undefined;
      });
    };
    container.addEventListener("focusin", take);
    container.addEventListener("focusout", release);
    take();
    return () => {
      changes.disconnect();
      container.removeEventListener("focusin", take);
      container.removeEventListener("focusout", release);
    };
  }, [containerRef]);
}

/** The next one that is left, else the one before. */
function nearestTabStop(controls: readonly HTMLElement[], gone: HTMLElement): HTMLElement | undefined {
  const at = controls.indexOf(gone);
  return controls.slice(at + 1).find(isTabStop) ?? controls.slice(0, Math.max(0, at)).findLast(isTabStop);
}
