import type { Point } from "../../port";
import type { FromPage, MenuEntry } from "./channel";

const STYLE = `
:host { position: fixed; inset: 0; width: auto; height: auto; margin: 0; padding: 0; border: 0; background: none; overflow: visible; pointer-events: none }
[role=menu] {
  position: absolute; box-sizing: border-box; min-width: 180px; max-width: 420px; max-height: calc(100vh - 8px); overflow: auto;
  padding: 5px; border: 1px solid light-dark(#0002, #fff2); border-radius: 7px; box-shadow: 0 8px 28px #0004; pointer-events: auto;
  background: light-dark(#fff, #2a2b2e); color: light-dark(#1a1c1f, #ececee); font: 13px/1.4 system-ui, sans-serif; cursor: default; user-select: none;
}
[role=menuitem] { display: flex; gap: 8px; align-items: center; padding: 5px 10px; border-radius: 4px; white-space: nowrap }
[role=menuitem] img { width: 16px; height: 16px }
.label { flex: 1; overflow: hidden; text-overflow: ellipsis }
.keys { margin-left: 24px; opacity: .6 }
[role=menuitem][aria-disabled=true] { opacity: .42 }
.active { background: #2c6be0; color: #fff }
[role=separator] { height: 1px; margin: 5px 6px; background: light-dark(#0002, #fff2) }
.spoken { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%) }
@media (forced-colors: active) { .active { forced-color-adjust: none; background: Highlight; color: HighlightText } }
`;
const MARGIN = 4;

export interface PageMenus {
  open(id: number, entries: readonly MenuEntry[], at: Point | null): void;
  close(id: number): void;
  /** A place on the screen in the pixels of this page, each of which is as large there as `scale` tells */
  place(screen: Point, scale: number): Point;
}
interface OpenMenu {
  readonly id: number;
  readonly host: HTMLElement;
  readonly root: ShadowRoot;
  readonly spoken: HTMLElement;
  readonly levels: Level[];
}
interface Level {
  element: HTMLElement;
  entries: readonly MenuEntry[];
  items: (HTMLElement | null)[];
  active: number;
}

/**
 * Draws menus in the page. They hang in a closed shadow root, which the page can't look into, and take the user's keys
 * before the page does. The focus stays where it is, so an editing command finds its field and selection.
 */
export function createPageMenus(say: (...message: FromPage) => void): PageMenus {
  let pointer: Point = { x: MARGIN, y: MARGIN };
  /** A place in the page, and the same on the screen */
  let known = { x: 0, y: 0, screenX, screenY: screenY + outerHeight - innerHeight, ratio: devicePixelRatio };
  let open: OpenMenu | null = null;

  function finish(item: number | null): void {
    if (!open) return;
    const { id, host } = open;
    open = null;
    host.remove();
    say("chosen", id, item);
  }

  function drawLevel(entries: readonly MenuEntry[], at: Point, beside?: DOMRect): void {
    if (!open) return;
    const depth = open.levels.length;
    const element = document.createElement("div");
    element.setAttribute("role", "menu");
    const items = entries.map((entry, index) => {
      const item = document.createElement("div");
      element.append(item);
      if (entry.separator) {
        item.setAttribute("role", "separator");
        return null;
      }
      item.setAttribute("role", "menuitem");
      item.setAttribute("aria-disabled", String(!entry.enabled));
      if (entry.icon) {
        const icon = document.createElement("img");
        icon.src = entry.icon;
        icon.alt = "";
        item.append(icon);
      }
      const label = document.createElement("span");
      label.className = "label";
      label.textContent = entry.label;
      const keys = document.createElement("span");
      keys.className = "keys";
      keys.textContent = entry.entries.length > 0 ? "›" : entry.keys;
      item.append(label, keys);
      // A menu that opens under a resting pointer must not follow it.
      item.addEventListener("pointermove", ({ isTrusted, movementX, movementY }) => {
        if (isTrusted && (movementX !== 0 || movementY !== 0)) activate(depth, index, true);
      });
      // Not by `pointerup`: after a tap the click would follow, and press what lies below the closed menu.
      item.addEventListener("click", (event) => event.isTrusted && choose(depth, index));
      return item;
    });
    open.root.append(element);
    open.levels.push({ element, entries, items, active: -1 });
    const { width, height } = element.getBoundingClientRect();
    const right = beside && at.x + width > innerWidth - MARGIN ? beside.left - width : at.x;
    element.style.left = `${Math.max(MARGIN, Math.min(right, innerWidth - width - MARGIN))}px`;
    element.style.top = `${Math.max(MARGIN, Math.min(at.y, innerHeight - height - MARGIN))}px`;
  }

  function dropLevels(from: number): void {
    for (const level of open?.levels.splice(from) ?? []) level.element.remove();
  }

  function activate(depth: number, index: number, openSubmenu: boolean): void {
    const level = open?.levels[depth];
    if (!open || !level || level.active === index) return;
    dropLevels(depth + 1);
    level.items[level.active]?.classList.remove("active");
    level.active = index;
    const item = level.items[index];
    item?.classList.add("active");
    item?.scrollIntoView({ block: "nearest" });
    open.spoken.textContent = level.entries[index]?.label ?? "";
    if (openSubmenu) enter(depth, false);
  }

  function enter(depth: number, takeFirst: boolean): void {
    const level = open?.levels[depth];
    const entry = level?.entries[level.active];
    const beside = level?.items[level.active]?.getBoundingClientRect();
    if (!entry?.enabled || entry.entries.length === 0 || !beside) return;
    if (open?.levels.length === depth + 1) drawLevel(entry.entries, { x: beside.right, y: beside.top - 6 }, beside);
    if (takeFirst) move(depth + 1, 1);
  }

  function choose(depth: number, index: number): void {
    const entry = open?.levels[depth]?.entries[index];
    if (!entry?.enabled || entry.separator) return;
    if (entry.entries.length === 0) finish(entry.id);
    else {
      activate(depth, index, true);
      enter(depth, false);
    }
  }

  /** To the next item that can be chosen, round the ends. */
  function move(depth: number, step: 1 | -1, from?: number): void {
    const level = open?.levels[depth];
    if (!level) return;
    const count = level.entries.length;
    let index = from ?? (level.active < 0 && step < 0 ? count : level.active);
    for (let tries = 0; tries < count; tries += 1) {
      index = (index + step + count) % count;
      const entry = level.entries[index];
      if (entry && !entry.separator && entry.enabled) {
        activate(depth, index, false);
        return;
      }
    }
  }

  function press(key: string): void {
    if (!open) return;
    const depth = open.levels.length - 1;
    const level = open.levels[depth];
    if (key === "ArrowDown") move(depth, 1);
    else if (key === "ArrowUp") move(depth, -1);
    else if (key === "Home") move(depth, 1, -1);
    else if (key === "End") move(depth, -1, level?.entries.length ?? 0);
    else if (key === "ArrowRight") enter(depth, true);
    else if (key === "ArrowLeft" && depth > 0) dropLevels(depth);
    else if (key === "Enter" || key === " ") {
      if (level?.entries[level.active]?.entries.length) enter(depth, true);
      else choose(depth, level?.active ?? -1);
    } else if (key === "Escape") {
      if (depth > 0) dropLevels(depth);
      else finish(null);
    } else if (key === "Tab" || key === "F10") finish(null);
  }

  // Registered before every listener of the page, so an open menu keeps the keys to itself.
  for (const type of ["keydown", "keyup", "keypress"]) {
    addEventListener(
      type,
      (event) => {
        if (!open || !event.isTrusted || !(event instanceof KeyboardEvent)) return;
        event.stopImmediatePropagation();
        event.preventDefault();
        if (type === "keydown") press(event.key);
      },
      true,
    );
  }
  const follow = ({ isTrusted, clientX: x, clientY: y, screenX, screenY }: PointerEvent) => {
    // An untrusted event is the application's copy of a press inside a frame, with the place in that frame.
    if (!isTrusted) return;
    pointer = { x, y };
    known = { x, y, screenX, screenY, ratio: devicePixelRatio };
  };
  for (const type of ["pointermove", "pointerdown"] as const)
    addEventListener(type, follow, { capture: true, passive: true });
  for (const type of ["pointerdown", "mousedown", "mouseup", "contextmenu", "wheel"]) {
    addEventListener(
      type,
      (event) => {
        if (event.target !== open?.host) {
          // A press elsewhere closes the menu, and also does what it does without one.
          if (type !== "mouseup") finish(null);
          return;
        }
        // The page would take a press in the menu for one beside its own menus, and close them.
        event.stopImmediatePropagation();
        // It would also take the focus from the field that the chosen command is for.
        if (type === "mousedown" || type === "contextmenu") event.preventDefault();
      },
      true,
    );
  }
  addEventListener("blur", (event) => event.target === window && finish(null));
  addEventListener("resize", () => finish(null));

  return {
    open(id, entries, at) {
      finish(null);
      const host = document.createElement("div");
      host.popover = "manual";
      const root = host.attachShadow({ mode: "closed" });
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(STYLE);
      root.adoptedStyleSheets = [sheet];
      const spoken = document.createElement("div");
      spoken.className = "spoken";
      spoken.setAttribute("aria-live", "assertive");
      root.append(spoken);
      // The menu is added to the topmost modal dialog, if there is one: elements outside of it get no events.
      const dialogs = document.querySelectorAll("dialog:modal");
      (dialogs[dialogs.length - 1] ?? document.body ?? document.documentElement).append(host);
      host.showPopover();
      open = { id, host, root, spoken, levels: [] };
      drawLevel(entries, at ?? pointer);
    },
    close(id) {
      if (open?.id === id) finish(null);
    },
    place({ x, y }, scale) {
      // Corrects the remembered place if the page has been zoomed since.
      const past = known.ratio / devicePixelRatio;
      return { x: known.x * past + (x - known.screenX) / scale, y: known.y * past + (y - known.screenY) / scale };
    },
  };
}
