import type { BrowserAnnotation } from "@ostrel/protocol/bridge";
import { Crosshair, ImageOff, X } from "lucide-react";
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { draftBrowserAnnotation } from "../../composer/files/workspaceFiles";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { type ElementSize, useElementSize, useLatest } from "../../ui/hooks";
import { focusedElement, isComposingKey } from "../../ui/layers";
import { Spinner } from "../../ui/StateMark";
import { getDesktopBridge } from "../../util/bridge";
import { isLabelBelow, placeNoteCard } from "./annotationLayout";
import "./annotation.css";

export interface BrowserAnnotationLayerProps {
  readonly browserID: string;
  readonly sessionID: string;
  readonly url: string;
  readonly onPicked: () => void;
  readonly onResized: () => void;
  readonly onClose: () => void;
  readonly onAdded: () => void;
}

const HOVER_DELAY_MS = 70;
const HOVER_RETRY_MS = 80;
const MAX_NOTE_CHARS = 4000;
const CARD_HEIGHT_PX = 260;
const CARD_PADDING_PX = 10;

interface Place {
  /** Fractions of the layer. */
  readonly x: number;
  readonly y: number;
}

/** Covers the page while the user points at what should change there. */
export function BrowserAnnotationLayer(props: BrowserAnnotationLayerProps) {
  const { browserID, sessionID, url, onPicked, onResized, onClose, onAdded } = props;
  const layer = useRef<HTMLDivElement>(null);
  const picker = useRef<HTMLButtonElement>(null);
  const stage = useElementSize(layer);
  const [selected, setSelected] = useState<BrowserAnnotation>();
  const [note, setNote] = useState("");
  const [error, setError] = useState<MessageKey>();
  const [isCapturing, setCapturing] = useState(false);
  const rounds = useRef(0);
  const { hovered, hover, holdHover, stopHover } = useHoverPreview(browserID, url);
  const latestClose = useLatest(onClose);
  const latestResized = useLatest(onResized);
  const { directory } = useRuntimeBoot();

  // Afterwards the focus goes back to what had it before: a field, or the button that opened this.
  useLayoutEffect(() => {
    const opener = focusedElement();
    const shown = layer.current;
    return () => {
      if (shown?.contains(document.activeElement)) opener?.focus({ preventScroll: true });
    };
  }, []);

  useEffect(() => {
    picker.current?.focus({ preventScroll: true });
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || isComposingKey(event)) return;
      if (layer.current?.closest("[inert]")) return; // behind another tab
      const { activeElement: focus } = document;
      if (focus?.matches(":read-write") && !layer.current?.contains(focus)) return; // meant for another field
      event.preventDefault();
      event.stopPropagation();
      latestClose.current();
    };
    window.addEventListener("keydown", onKeyDown, { capture: true });
    return () => {
      rounds.current += 1;
      window.removeEventListener("keydown", onKeyDown, { capture: true });
    };
  }, [latestClose]);

  // In another size the page is laid out anew, and the places are wrong.
  const firstSize = useRef(stage);
  firstSize.current ??= stage;
  const hasResized = firstSize.current !== stage && stage !== undefined;
  useEffect(() => {
    if (hasResized) latestResized.current();
  }, [hasResized, latestResized]);

  const pick = async (place: Place) => {
    const annotate = getDesktopBridge()?.browserAnnotate;
    if (isCapturing || selected || !annotate) return;
    holdHover();
    rounds.current += 1;
    const mine = rounds.current;
    setCapturing(true);
    setError(undefined);
    try {
      const annotation = await annotate({ browserID, url, ...place });
      if (mine !== rounds.current) return;
      setSelected(annotation);
      onPicked();
    } catch {
      if (mine === rounds.current) setError("wb.browser.annotation.pickFailed");
    } finally {
      if (mine === rounds.current) {
        setCapturing(false);
        stopHover();
      }
    }
  };
  const reselect = () => {
    rounds.current += 1;
    setSelected(undefined);
    setError(undefined);
    setCapturing(false);
    picker.current?.focus({ preventScroll: true });
  };
  const add = () => {
    if (!selected || note.trim() === "" || isCapturing) return;
    if (draftBrowserAnnotation(directory, sessionID, selected, note)) onAdded();
    else setError("wb.browser.annotation.draftFailed");
  };
  const placeOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Place | undefined => {
    const box = layer.current?.getBoundingClientRect();
    if (!box || box.width === 0 || box.height === 0) return undefined;
    return { x: (clientX - box.left) / box.width, y: (clientY - box.top) / box.height };
  };

  const outlined = selected ?? hovered;
  return (
    <div
      ref={layer}
      className="annotation-layer"
      onPointerMove={(event: PointerEvent) => {
        const place = placeOf(event);
        if (place && !selected && !isCapturing) hover(place);
      }}
      onPointerLeave={() => {
        if (!selected && !isCapturing) stopHover();
      }}
    >
      <button
        ref={picker}
        type="button"
        className="annotation-picker"
        aria-label={translate("wb.browser.annotation.pick")}
        onClick={(event) => {
          // A key press has no position: it picks what stands in the middle.
          const place = event.detail === 0 ? { x: 0.5, y: 0.5 } : placeOf(event);
          if (place) void pick(place);
        }}
      />
      {outlined && <ElementOutline annotation={outlined} isBelow={isLabelBelow(stage, outlined.rect)} />}
      {!selected && (
        <div className="annotation-hint">
          {isCapturing ? <Spinner /> : <Crosshair className="i i-s" aria-hidden="true" />}
          <span>{translate(isCapturing ? "wb.browser.annotation.capturing" : "wb.browser.annotation.pick")}</span>
          <Button size="s" aria-label={translate("wb.browser.annotation.cancel")} onClick={onClose}>
            <kbd>Esc</kbd>
          </Button>
        </div>
      )}
      {(selected || error) && stage && (
        <NoteCard stage={stage} rect={selected?.rect} onSubmit={add}>
          <header>
            <strong className="grow">{translate("wb.browser.annotation.note")}</strong>
            <Button tone="quiet" size="s" icon aria-label={translate("wb.browser.annotation.cancel")} onClick={onClose}>
              <X className="i i-s" aria-hidden="true" />
            </Button>
          </header>
          {selected && (
            <>
              <SelectedElement annotation={selected} onReselect={reselect} />
              <textarea
                className="field"
                rows={3}
                maxLength={MAX_NOTE_CHARS}
                aria-label={translate("wb.browser.annotation.note")}
                placeholder={translate("wb.browser.annotation.placeholder")}
                value={note}
                // biome-ignore lint/a11y/noAutofocus: the user has just picked what he wants to write about
                autoFocus
                onChange={(event) => setNote(event.currentTarget.value)}
                onKeyDown={(event: KeyboardEvent) => {
                  const isSubmit = event.key === "Enter" && (event.metaKey || event.ctrlKey);
                  if (!isSubmit || isComposingKey(event.nativeEvent)) return;
                  event.preventDefault();
                  add();
                }}
              />
              <footer>
                <small className="grow muted">{translate("wb.browser.annotation.submitHint")}</small>
                <Button
                  type="submit"
                  tone="primary"
                  size="s"
                  tip={translate("wb.browser.annotation.shortcut")}
                  disabled={note.trim() === "" || isCapturing}
                >
                  {translate("wb.browser.annotation.add")}
                </Button>
              </footer>
            </>
          )}
          {error && (
            <p className="annotation-error" role="alert">
              {translate(error)}
            </p>
          )}
        </NoteCard>
      )}
    </div>
  );
}

interface NoteCardProps {
  readonly stage: ElementSize;
  readonly rect: BrowserAnnotation["rect"] | undefined;
  readonly onSubmit: () => void;
  readonly children: ReactNode;
}

/** The card is measured, since its height depends on its texts and their size. */
function NoteCard({ stage, rect, onSubmit, children }: NoteCardProps) {
  const card = useRef<HTMLFormElement>(null);
  const size = useElementSize(card);
  const height = size ? size.height + 2 * CARD_PADDING_PX : CARD_HEIGHT_PX;
  return (
    <form
      ref={card}
      className="annotation-card"
      style={placeNoteCard(stage, height, rect)}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </form>
  );
}

function ElementOutline({ annotation, isBelow }: { readonly annotation: BrowserAnnotation; isBelow: boolean }) {
  const { rect, tag } = annotation;
  const percent = (share: number) => `${share * 100}%`;
  return (
    <div
      className="annotation-outline"
      data-label={isBelow ? "below" : "above"}
      style={{ left: percent(rect.x), top: percent(rect.y), width: percent(rect.width), height: percent(rect.height) }}
    >
      <span>{tag}</span>
    </div>
  );
}

function SelectedElement(props: { readonly annotation: BrowserAnnotation; readonly onReselect: () => void }) {
  const { screenshot, label, text, tag, selector, privateInput } = props.annotation;
  return (
    <>
      <div className="annotation-element">
        {screenshot ? (
          <img src={screenshot.dataURL} alt={translate("wb.browser.annotation.screenshot")} />
        ) : (
          <ImageOff className="i" aria-hidden="true" />
        )}
        <div className="grow">
          <b className="cut" title={label || text}>
            {label || text || tag}
          </b>
          <small className="cut" title={selector}>
            {selector}
          </small>
        </div>
        <Button size="s" onClick={props.onReselect}>
          {translate("wb.browser.annotation.reselect")}
        </Button>
      </div>
      {privateInput && <small className="muted">{translate("wb.browser.annotation.privateInput")}</small>}
    </>
  );
}

/** The element under the pointer. The host is asked for one place at a time, and then only for the latest. */
function useHoverPreview(browserID: string, url: string) {
  const [hovered, setHovered] = useState<BrowserAnnotation>();
  const round = useRef(0);
  const isAsking = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(
    () => () => {
      round.current += 1;
      clearTimeout(timer.current);
    },
    [],
  );

  const ask = async (place: Place, mine: number) => {
    if (mine !== round.current) return;
    if (isAsking.current) {
      timer.current = setTimeout(() => void ask(place, mine), HOVER_RETRY_MS);
      return;
    }
    isAsking.current = true;
    let found: BrowserAnnotation | undefined;
    try {
      found = await getDesktopBridge()?.browserAnnotate?.({ browserID, url, ...place, preview: true });
    } catch {
      // There is no element, or the page has changed.
    }
    isAsking.current = false;
    if (mine === round.current) setHovered(found);
  };
  const holdHover = () => {
    clearTimeout(timer.current);
    round.current += 1;
  };
  return {
    hovered,
    hover(place: Place) {
      holdHover();
      const mine = round.current;
      timer.current = setTimeout(() => void ask(place, mine), HOVER_DELAY_MS);
    },
    /** Stops asking for the element under the pointer; the outline stays where it is. */
    holdHover,
    stopHover() {
      holdHover();
      setHovered(undefined);
    },
  };
}
