import { useRef } from "react";
import { openExternalLink } from "../../util/bridge";

const CONTENT_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data: blob:; font-src data: blob:; base-uri 'none'";

const RIGHT_BUTTON = 2;

export interface SealedFrameProps {
  readonly title: string;
  readonly styles: string;
  /** The empty document, to be filled from here. */
  readonly onReady: (sealed: Document) => void;
}

/**
 * A document of its own for content that may come from strangers. There no script runs, nothing is fetched, and styles
 * and names stay apart from the application's. Only this side can reach across.
 */
export function SealedFrame({ title, styles, onReady }: SealedFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const fill = () => {
    const sealed = frame.current?.contentDocument;
    if (!frame.current || !sealed) return;
    passInput(sealed, frame.current);
    for (const type of ["click", "auxclick"] as const) sealed.addEventListener(type, followLink);
    onReady(sealed);
  };
  return (
    <iframe
      ref={frame}
      title={title}
      sandbox="allow-same-origin"
      referrerPolicy="no-referrer"
      srcDoc={`<!doctype html><html lang="${document.documentElement.lang}"><meta http-equiv="Content-Security-Policy" content="${CONTENT_POLICY}"><style>${styles}</style>`}
      onLoad={fill}
    />
  );
}

/**
 * Keys and presses stay in the document's frame. Copies are passed on to the application, for its shortcuts and open
 * menus.
 */
function passInput(sealed: Document, frame: HTMLIFrameElement): void {
  const pass = (event: Event, copy: Event, target: Element = frame) => {
    if (!target.dispatchEvent(copy)) event.preventDefault();
  };
  /** When a key has moved the focus to a field of the application, the browser doesn't type it there. */
  const write = (event: Event, text: string | undefined) => {
    const { ownerDocument } = frame;
    if (!text || event.defaultPrevented || ownerDocument.activeElement === frame) return;
    event.preventDefault();
    ownerDocument.execCommand("insertText", false, text);
  };
  sealed.addEventListener("keydown", (event) => {
    pass(event, new KeyboardEvent(event.type, event));
    if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) write(event, event.key);
  });
  sealed.addEventListener("paste", (event) => {
    // The composer reads what is pasted by itself: lines that the browser inserts get out of order there.
    pass(event, new ClipboardEvent(event.type, event), frame.ownerDocument.activeElement ?? frame);
    write(event, event.clipboardData?.getData("text/plain"));
  });
  sealed.addEventListener("pointerdown", (event) => pass(event, new PointerEvent(event.type, event)));
}

/** Web addresses open outside, links with "#" scroll to their place, and no other link does anything. */
function followLink(event: MouseEvent): void {
  const link = (event.target as Element).closest("a");
  if (!link || event.button === RIGHT_BUTTON) return;
  event.preventDefault();
  const address = link.getAttribute("href")?.trim() ?? "";
  if (address.startsWith("#")) link.ownerDocument.getElementById(address.slice(1))?.scrollIntoView();
  // The host tells by itself when it can't open an address.
  else if (/^https?:/i.test(address)) openExternalLink(address).catch(() => {});
}
