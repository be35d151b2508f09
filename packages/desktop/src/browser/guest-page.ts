/**
 * What the host runs inside a guest, in a world of its own. Each function is sent as text, so it uses nothing from
 * outside itself but the document.
 */

export interface PageElement {
  /** Stays the same as long as the element lives. */
  readonly ref: string;
  readonly role: string;
  readonly name: string;
  readonly value?: string;
  readonly disabled?: true;
  readonly checked?: boolean;
  /** Centre, in points of the view; may lie outside it. */
  readonly x: number;
  readonly y: number;
  readonly visible: boolean;
}

export interface PageSnapshot {
  readonly url: string;
  readonly title: string;
  readonly text: string;
  readonly width: number;
  readonly height: number;
  readonly scrollY: number;
  readonly scrollHeight: number;
  readonly elements: readonly PageElement[];
}

export interface ElementDescription {
  readonly title: string;
  readonly tag: string;
  readonly label?: string;
  readonly text?: string;
  readonly selector: string;
  readonly rect: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly viewport: { readonly width: number; readonly height: number };
  readonly privateInput?: true;
}

/** Ends once the document has loaded and nothing in it has scrolled for a moment, or when the time is up. */
export async function untilAtRest(limitMs: number): Promise<void> {
  const QUIET_MS = 100;
  const end = performance.now() + limitMs;
  let hasScrolled = false;
  const note = () => {
    hasScrolled = true;
  };
  addEventListener("scroll", note, true);
  do {
    hasScrolled = false;
    await new Promise((resolve) => setTimeout(resolve, QUIET_MS));
    // A turn of the wheel scrolls only with the next frame. A hidden page draws none, hence the time limit.
    await new Promise((resolve) => {
      requestAnimationFrame(resolve);
      setTimeout(resolve, 5 * QUIET_MS);
    });
  } while ((hasScrolled || document.readyState !== "complete") && performance.now() < end);
  removeEventListener("scroll", note, true);
}

export function describePage(): PageSnapshot {
  const MAX_ELEMENTS = 200;
  const MAX_TEXT = 12_000;
  const oneLine = (text: string | null | undefined, length: number) =>
    (text ?? "").replace(/\s+/g, " ").trim().slice(0, length);
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text is nothing that a reader of the page sees
  const shownText = (element: HTMLElement) => element.innerText;

  const known: unknown = Reflect.get(globalThis, "ostrelElementRefs");
  const refs: WeakMap<Element, string> = known instanceof WeakMap ? known : new WeakMap<Element, string>();
  Reflect.set(globalThis, "ostrelElementRefs", refs);
  const refOf = (element: Element): string => {
    const ref = refs.get(element);
    if (ref) return ref;
    const next = Number(Reflect.get(globalThis, "ostrelLastRef") ?? 0) + 1;
    Reflect.set(globalThis, "ostrelLastRef", next);
    refs.set(element, `e${next}`);
    return `e${next}`;
  };

  const roleOf = (element: Element): string => {
    const role = element.getAttribute("role");
    if (role) return role;
    if (element instanceof HTMLInputElement) return element.type;
    const names: Record<string, string> = { a: "link", summary: "button", textarea: "textbox", select: "combobox" };
    return names[element.localName] ?? (element.hasAttribute("contenteditable") ? "textbox" : "button");
  };
  const nameOf = (element: Element): string => {
    const labels =
      element instanceof HTMLInputElement ||
      element instanceof HTMLTextAreaElement ||
      element instanceof HTMLSelectElement
        ? [...(element.labels ?? [])].map(shownText).join(" ")
        : "";
    const candidates = [
      element.getAttribute("aria-label"),
      labels,
      element instanceof HTMLElement && element.localName !== "select" ? shownText(element) : "",
      element.getAttribute("placeholder"),
      element.getAttribute("title"),
      element.querySelector("img[alt]")?.getAttribute("alt"),
      element.getAttribute("name"),
    ];
    return candidates.map((candidate) => oneLine(candidate, 120)).find((candidate) => candidate !== "") ?? "";
  };
  const stateOf = (element: Element): Partial<PageElement> => {
    if (element instanceof HTMLInputElement) {
      const disabled = element.disabled ? ({ disabled: true } as const) : {};
      if (element.type === "checkbox" || element.type === "radio") return { checked: element.checked, ...disabled };
      return element.type === "password" ? disabled : { value: oneLine(element.value, 200), ...disabled };
    }
    if (element instanceof HTMLTextAreaElement) return { value: oneLine(element.value, 200) };
    if (element instanceof HTMLSelectElement) return { value: oneLine(element.selectedOptions[0]?.text, 200) };
    return element instanceof HTMLButtonElement && element.disabled ? { disabled: true } : {};
  };

  const elements: PageElement[] = [];
  const interactive =
    'a[href],button,input:not([type="hidden"]),select,textarea,summary,[contenteditable=""],[contenteditable="true"],' +
    '[onclick],[tabindex]:not([tabindex="-1"]),[role="button"],[role="link"],[role="tab"],[role="checkbox"],' +
    '[role="radio"],[role="menuitem"],[role="option"],[role="switch"],[role="textbox"],[role="combobox"]';
  for (const element of document.querySelectorAll(interactive)) {
    if (elements.length >= MAX_ELEMENTS) break;
    const { left, top, width, height } = element.getBoundingClientRect();
    if (width === 0 || height === 0 || !element.checkVisibility({ visibilityProperty: true })) continue;
    const x = Math.round(left + width / 2);
    const y = Math.round(top + height / 2);
    const visible = x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;
    elements.push({
      ref: refOf(element),
      role: roleOf(element),
      name: nameOf(element),
      ...stateOf(element),
      x,
      y,
      visible,
    });
  }
  return {
    url: location.href,
    title: document.title,
    text: (document.body ? shownText(document.body) : "").replace(/\n{3,}/g, "\n\n").slice(0, MAX_TEXT),
    width: innerWidth,
    height: innerHeight,
    scrollY: Math.round(scrollY),
    scrollHeight: document.documentElement.scrollHeight,
    elements,
  };
}

/** The innermost element at a point, given as fractions of the view. */
export function describeElementAt(x: number, y: number): ElementDescription | null {
  const oneLine = (text: string | null | undefined, length: number) =>
    (text ?? "").replace(/\s+/g, " ").trim().slice(0, length);
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text is nothing that a reader of the page sees
  const shownText = (element: HTMLElement) => element.innerText;
  const clientX = Math.min(x * innerWidth, innerWidth - 1);
  const clientY = Math.min(y * innerHeight, innerHeight - 1);
  let element = document.elementFromPoint(clientX, clientY);
  for (let depth = 0; depth < 20; depth += 1) {
    const inner = element?.shadowRoot?.elementFromPoint(clientX, clientY);
    if (!inner || inner === element) break;
    element = inner;
  }
  if (!element) return null;

  const selectorOf = (target: Element): string => {
    const steps: string[] = [];
    for (let node: Element | null = target; node && steps.length < 12; node = node.parentElement) {
      const root = node.getRootNode();
      const isUnique =
        (root instanceof Document || root instanceof ShadowRoot) &&
        node.id !== "" &&
        root.querySelectorAll(`#${CSS.escape(node.id)}`).length === 1;
      if (isUnique) {
        steps.unshift(`#${CSS.escape(node.id)}`);
        break;
      }
      const { localName } = node;
      const alike = [...(node.parentElement?.children ?? [])].filter((other) => other.localName === localName);
      steps.unshift(alike.length > 1 ? `${localName}:nth-of-type(${alike.indexOf(node) + 1})` : localName);
    }
    return steps.join(" > ");
  };

  // What the user has typed into fields is left out.
  const typing =
    'input:not([type="button"],[type="submit"],[type="reset"],[type="checkbox"],[type="radio"],[type="image"],[type="hidden"]),' +
    'textarea,[contenteditable=""],[contenteditable="true"],[contenteditable="plaintext-only"]';
  const isFilled = (field: Element) =>
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
      ? field.value !== ""
      : (field.textContent ?? "").trim() !== "";
  const privateInput = element.closest(typing) !== null || [...element.querySelectorAll(typing)].some(isFilled);

  const { left, top, width, height } = element.getBoundingClientRect();
  const label = oneLine(
    element.getAttribute("aria-label") ??
      element.getAttribute("alt") ??
      element.getAttribute("title") ??
      element.getAttribute("placeholder"),
    200,
  );
  const text = privateInput || !(element instanceof HTMLElement) ? "" : oneLine(shownText(element), 400);
  return {
    title: document.title,
    tag: element.localName,
    ...(label ? { label } : {}),
    ...(text ? { text } : {}),
    selector: selectorOf(element),
    rect: { x: left / innerWidth, y: top / innerHeight, width: width / innerWidth, height: height / innerHeight },
    viewport: { width: innerWidth, height: innerHeight },
    ...(privateInput ? { privateInput } : {}),
  };
}
