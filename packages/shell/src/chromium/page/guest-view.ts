import type { Point } from "../../port";
import type { FromPage, GuestReport } from "./channel";
import { keyCharacter } from "./shortcuts";

const STYLE = `
:host { position: relative; overflow: clip }
canvas, textarea { position: absolute; inset: 0; width: 100%; height: 100% }
textarea { box-sizing: border-box; overflow: hidden; opacity: 0; border: 0; padding: 0; resize: none; cursor: default; caret-color: transparent }
`;
/** Mouse buttons by their number in `MouseEvent.button`, with the bit of each in `MouseEvent.buttons` */
const BUTTONS = [
  { name: "left", bit: 1 },
  { name: "middle", bit: 4 },
  { name: "right", bit: 2 },
  { name: "back", bit: 8 },
  { name: "forward", bit: 16 },
];
/** Shortcuts that edit, which the browser doesn't run for keys that come from elsewhere. */
const EDITING: Readonly<Record<string, string>> = { a: "selectAll", c: "copy", x: "cut", z: "undo", y: "redo" };

export interface GuestViews {
  /** Tells the host what the page does with an element */
  report(element: number, report: GuestReport): void;
  draw(element: number, picture: string, takenAt: number): Promise<void> | undefined;
  /** A place inside a guest as a place in the page */
  place(element: number | null, at: Point | null): Point | null;
}
interface View {
  element: HTMLElement;
  draw(picture: string, takenAt: number): Promise<void>;
  stop(): void;
}

/** The host's half of each `shell-guest`: it draws the guest's pictures and sends the user's input. */
export function createGuestViews(
  say: (...message: FromPage) => void,
  node: EventTarget,
  isShortcut: (event: KeyboardEvent) => boolean,
): GuestViews {
  const views = new Map<number, View>();
  node.addEventListener("main:element", (event) => {
    if (!(event instanceof FocusEvent) || !(event.relatedTarget instanceof HTMLElement)) return;
    const id = event.detail;
    views.get(id)?.stop();
    views.set(
      id,
      createView(event.relatedTarget, (...report) => say("guest", id, report), isShortcut),
    );
  });
  return {
    report(element, report) {
      if (report[0] === "close") {
        views.get(element)?.stop();
        views.delete(element);
      }
      say("guest", element, report);
    },
    draw: (element, ...picture) => views.get(element)?.draw(...picture),
    place(element, at) {
      const view = element === null ? undefined : views.get(element);
      if (!view || !at) return at;
      const { x, y } = view.element.getBoundingClientRect();
      return { x: x + at.x, y: y + at.y };
    },
  };
}

const roots = new WeakMap<HTMLElement, ShadowRoot>();

function createView(
  element: HTMLElement,
  tell: (...report: GuestReport) => void,
  isShortcut: (event: KeyboardEvent) => boolean,
): View {
  // An element that was moved within its page is set up again, but can have only one shadow root.
  const root = roots.get(element) ?? element.attachShadow({ mode: "closed", delegatesFocus: true });
  roots.set(element, root);
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  root.adoptedStyleSheets = [sheet];
  const canvas = document.createElement("canvas");
  // Gets what an input method writes and what is pasted. Its own text is never seen.
  const field = document.createElement("textarea");
  const name = () => field.setAttribute("aria-label", element.getAttribute("aria-label") ?? "");
  name();
  const names = new MutationObserver(name);
  names.observe(element, { attributeFilter: ["aria-label"] });
  root.replaceChildren(canvas, field);
  const context = canvas.getContext("2d");
  let shownAt = 0;

  const stopped = new AbortController();
  const tellSize = () => {
    const pixels = (length: number) => Math.round(length * devicePixelRatio);
    tell("size", pixels(element.clientWidth), pixels(element.clientHeight), devicePixelRatio);
  };
  const sizes = new ResizeObserver(tellSize);
  sizes.observe(element);
  /** Tells the size again on another display or after zooming, where it has another number of pixels. */
  function watchDisplay(): void {
    tellSize();
    const display = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
    display.addEventListener("change", watchDisplay, { once: true, signal: stopped.signal });
  }
  watchDisplay();

  const modifiers = (event: MouseEvent | KeyboardEvent) =>
    Number(event.altKey) | (Number(event.ctrlKey) << 1) | (Number(event.metaKey) << 2) | (Number(event.shiftKey) << 3);
  const listen = <K extends keyof HTMLElementEventMap>(type: K, take: (event: HTMLElementEventMap[K]) => void) =>
    field.addEventListener(type, (event) => event.isTrusted && take(event), { passive: false });

  const mouse = (type: "mousePressed" | "mouseReleased" | "mouseMoved") => (event: MouseEvent) => {
    const button = type === "mouseMoved" ? BUTTONS.find(({ bit }) => event.buttons & bit) : BUTTONS[event.button];
    tell("mouse", {
      type,
      x: event.offsetX,
      y: event.offsetY,
      button: button?.name ?? "none",
      buttons: event.buttons,
      clickCount: event.detail || (type === "mouseMoved" ? 0 : 1),
      modifiers: modifiers(event),
    });
    if (type === "mouseMoved") return;
    event.preventDefault();
    // An input method shows its list beside the caret: most likely the user will write where the click was.
    if (type === "mousePressed") field.style.padding = `${event.offsetY}px 0 0 ${event.offsetX}px`;
    field.focus({ preventScroll: true });
  };
  listen("mousedown", mouse("mousePressed"));
  listen("mouseup", mouse("mouseReleased"));
  listen("mousemove", mouse("mouseMoved"));
  // Told with a place outside, the guest closes what it shows under the mouse.
  listen("mouseleave", mouse("mouseMoved"));
  // What is dragged beyond the edge is let go there.
  listen("pointerdown", ({ pointerId }) => field.setPointerCapture(pointerId));
  listen("contextmenu", (event) => event.preventDefault());
  listen("wheel", (event) => {
    event.preventDefault();
    const { offsetX: x, offsetY: y, deltaX, deltaY } = event;
    tell("mouse", { type: "mouseWheel", x, y, deltaX, deltaY, modifiers: modifiers(event) });
  });

  const key = (type: "keyDown" | "keyUp") => (event: KeyboardEvent) => {
    // An input method is at work, or the application wants the key.
    if (event.isComposing || event.keyCode === 229 || isShortcut(event)) return;
    const shortcut = event.ctrlKey || event.metaKey;
    const name = keyCharacter(event).toLowerCase();
    if (shortcut && name === "v") return; // the paste follows
    event.stopPropagation();
    if (shortcut && /^[-+=0]$/.test(name)) return; // the browser zooms the window
    event.preventDefault();
    const command =
      shortcut && type === "keyDown" ? (event.shiftKey && name === "z" ? "redo" : EDITING[name]) : undefined;
    if (command === "copy" || command === "cut") tell("edit", command);
    const text =
      type === "keyUp" || shortcut ? "" : event.key === "Enter" ? "\r" : event.key.length === 1 ? event.key : "";
    tell("key", {
      type: type === "keyDown" && !text ? "rawKeyDown" : type,
      key: event.key,
      code: event.code,
      windowsVirtualKeyCode: event.keyCode,
      modifiers: modifiers(event),
      ...(text && { text }),
      ...(command && command !== "copy" && command !== "cut" && { commands: [command] }),
    });
  };
  listen("keydown", key("keyDown"));
  listen("keyup", key("keyUp"));
  listen("compositionupdate", (event) => tell("compose", event.data));
  // `isTrusted` isn't checked: it is false for Chromium's own event, and no script of the page reaches this field.
  field.addEventListener("compositionend", (event) => {
    tell("insert", event.data);
    field.value = "";
  });
  listen("input", (event) => {
    // Text without a key and without a composition: an emoji picker, dictation, a handwriting pad.
    if (event instanceof InputEvent && event.isComposing) return;
    if (field.value) tell("insert", field.value);
    field.value = "";
  });
  listen("paste", (event) => {
    event.preventDefault();
    tell("insert", event.clipboardData?.getData("text/plain") ?? "");
  });
  listen("focus", () => tell("focus", true));
  listen("blur", () => tell("focus", false));

  return {
    element,
    stop() {
      sizes.disconnect();
      stopped.abort();
      names.disconnect();
    },
    async draw(picture, takenAt) {
      const bytes = Uint8Array.from(atob(picture), (sign) => sign.charCodeAt(0));
      const image = await createImageBitmap(new Blob([bytes], { type: "image/jpeg" }));
      // Encoded and decoded side by side, a small picture overtakes a larger one that was taken before it.
      if (takenAt < shownAt) return image.close();
      shownAt = takenAt;
      if (canvas.width !== image.width || canvas.height !== image.height) {
        canvas.width = image.width;
        canvas.height = image.height;
      }
      // Stretched by less than a pixel, the picture would be blurred. Layout rounds lengths down, hence the small rest.
      canvas.style.width = `${image.width / devicePixelRatio + 0.001}px`;
      canvas.style.height = `${image.height / devicePixelRatio + 0.001}px`;
      context?.drawImage(image, 0, 0);
      image.close();
    },
  };
}
