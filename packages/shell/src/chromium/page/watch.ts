import type { FromPage, ThemeReport } from "./channel";

type Say = (...message: FromPage) => void;

const THEME: Readonly<Record<keyof ThemeReport, string>> = {
  dark: "(prefers-color-scheme: dark)",
  highContrast: "(prefers-contrast: more)",
  forcedColors: "(forced-colors: active)",
  reducedTransparency: "(prefers-reduced-transparency: reduce)",
};

/** Tells the host about focus, size, keys, right clicks and wishes for a window. */
export function watchPage(say: Say): void {
  for (const type of ["focus", "blur"])
    addEventListener(type, (event) => event.target === window && say("focus"), true);
  whenUser("contextmenu", (event) => reportMenu(event, say));
  for (const type of ["click", "auxclick"]) whenUser(type, (event) => reportLink(event, say));
  if (window !== top) return;
  const reportSize = () => say("resize", innerWidth, innerHeight);
  addEventListener("resize", reportSize);
  document.addEventListener("visibilitychange", reportSize);
  reportSize();
  for (const [type, name] of [
    ["keydown", "keyDown"],
    ["keyup", "keyUp"],
  ] as const) {
    addEventListener(type, (event) => event.isTrusted && say("key", name, event.key), true);
  }
  const queries = Object.entries(THEME).map(([name, query]) => [name, matchMedia(query)] as const);
  const reportTheme = () => {
    const matches = (name: keyof ThemeReport) => queries.some(([other, query]) => other === name && query.matches);
    say("theme", {
      dark: matches("dark"),
      highContrast: matches("highContrast"),
      forcedColors: matches("forcedColors"),
      reducedTransparency: matches("reducedTransparency"),
    });
  };
  for (const [, query] of queries) query.addEventListener("change", reportTheme);
  reportTheme();
}

/** For what the user does, and no script: runs once the page's own listeners have had the event. */
export function whenUser(type: string, run: (event: Event) => void): void {
  addEventListener(type, (event) => event.isTrusted && afterPage(event, () => run(event)), true);
}

/** Runs after the page's own listeners, unless one of them has called `preventDefault`. */
function afterPage(event: Event, run: () => void): void {
  // Added now, during the capture phase, it stands behind all listeners that the page has on the window.
  const hear = (again: Event) => {
    // The page may send a key on to another element, in the middle of this event.
    if (event.isTrusted && !again.isTrusted) return;
    removeEventListener(event.type, hear);
    if (again === event && !event.defaultPrevented) run();
  };
  addEventListener(event.type, hear);
}

/**
 * The host holds every request for a document, but these documents need none. So the page's wish is cancelled here, and
 * the host loads the address itself if its rules allow it.
 */
export function holdUnrequested(say: Say): void {
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || !event.cancelable || event.downloadRequest !== null || /^(https?|file):/.test(url)) return;
    event.preventDefault();
    say("navigate", url);
  });
  // A window that a script's click opens would hand such an address to another program.
  addEventListener("click", (event) => !event.isTrusted && afterPage(event, () => reportLink(event, say)), true);
}

/**
 * Keeps links from working in an inner frame of the application, which shows a foreign document. By itself Chromium
 * would put an error in its place for a mail link, and fetch a download that is clicked with a key held down.
 */
export function holdLinks(): void {
  for (const type of ["click", "auxclick"]) {
    whenUser(type, (event) => {
      const link = linkOf(event);
      const address = link instanceof SVGAElement ? link.href.baseVal : link?.getAttribute("href");
      if (address && !/^\s*(#|javascript:)/i.test(address)) event.preventDefault();
    });
  }
}

/** Refuses what is dropped outside of a field that takes it: Chromium would open it in a window of its own. */
export function refuseDrops(): void {
  // The "drop" as well: if another element has just come below the mouse, it has had no "dragover" to refuse.
  for (const type of ["dragenter", "dragover", "drop"]) {
    whenUser(type, (event) => {
      if (!(event instanceof DragEvent) || !event.dataTransfer) return;
      const [place] = event.composedPath();
      const has = (kind: string) => event.dataTransfer?.types.includes(kind);
      const isTaker = (fields: string) => place instanceof Element && place.matches(fields);
      if ((has("text/plain") && isTaker(":read-write")) || (has("Files") && isTaker("[type=file]"))) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}

function linkOf(event: Event): HTMLAnchorElement | SVGAElement | HTMLAreaElement | undefined {
  for (const node of event.composedPath()) {
    if (node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement || node instanceof SVGAElement)
      return node;
  }
  return undefined;
}

function addressOf(link: ReturnType<typeof linkOf>): string {
  if (!link) return "";
  return link instanceof SVGAElement ? new URL(link.href.baseVal, document.baseURI).href : link.href;
}

/**
 * Reports a link that would open a window: by its target, by a key held down, or by the middle button. In an inner
 * frame the sandbox may forbid the first, so that is left to Chromium.
 */
function reportLink(event: Event, say: Say): void {
  if (!(event instanceof MouseEvent) || event.button === 2) return;
  const link = linkOf(event);
  const url = addressOf(link);
  if (!link || !url || link.hasAttribute("download")) return;
  const target = link instanceof SVGAElement ? link.target.baseVal : link.target;
  const elsewhere =
    target !== "" && !/^_(self|top|parent)$/i.test(target) && !document.getElementsByName(target).length;
  const asked = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
  if (!asked && (!elsewhere || window !== top)) return;
  event.preventDefault();
  say("open", url);
}

const fieldOf = (target?: EventTarget | null) =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null;

/** What a copy would take: a field has a selection of its own. */
export function selectedText(target: EventTarget | null | undefined = document.activeElement): string {
  const field = fieldOf(target);
  return field ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : String(getSelection() ?? "");
}

function reportMenu(event: Event, say: Say): void {
  if (!(event instanceof MouseEvent)) return;
  event.preventDefault();
  const [target] = event.composedPath();
  const field = fieldOf(target);
  say("menu", {
    x: event.clientX,
    y: event.clientY,
    screen: { x: event.screenX, y: event.screenY },
    link: addressOf(linkOf(event)),
    selection: selectedText(target),
    editable: field ? !field.readOnly && !field.disabled : target instanceof HTMLElement && target.isContentEditable,
    undoable: document.queryCommandEnabled("undo"),
    redoable: document.queryCommandEnabled("redo"),
    selectable: field ? field.value !== "" : document.body?.textContent !== "",
  });
}
