import type { PptxViewer } from "@aiden0z/pptx-renderer";
import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useIsVisible, useLatest } from "../../ui/hooks";
import { DocumentPreviewToolbar, type FixedToolbarProps } from "../viewers/DocumentPreviewToolbar";
import { DOCUMENT_PLACES } from "../viewers/keptPlace";
import { zoomBy } from "../viewers/zoom";
import type { DocumentStatus } from "./DocxPreview";
import { openDeck } from "./deck";
import { OpenOutsideNotice } from "./OpenOutsideNotice";
import "./office.css";

const ZOOM = { min: 0.7, max: 1.6, step: 0.1 };
const THUMBNAIL_PX = 112;

export interface PptxPreviewProps {
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly toolbar: FixedToolbarProps;
  readonly onOpenWithSystem?: (() => void) | undefined;
}

/** Slides one at a time, with small pictures of all of them beside. */
export default function PptxPreview({ file, bytes, toolbar, onOpenWithSystem }: PptxPreviewProps) {
  const stage = useRef<HTMLDivElement>(null);
  const [viewer, setViewer] = useState<PptxViewer>();
  const [status, setStatus] = useState<DocumentStatus>("loading");
  const [slide, setSlide] = useState(() => DOCUMENT_PLACES.get(file) ?? 0);
  const latestSlide = useLatest(slide);
  const [zoom, setZoom] = useState(1);

  useEffect(() => {
    const container = stage.current;
    if (!container) return undefined;
    setStatus("loading");
    setViewer(undefined);
    const controller = new AbortController();
    const { signal } = controller;
    let opened: PptxViewer | undefined;
    const onSlideChange = (index: number) => !signal.aborted && setSlide(index);
    openDeck(bytes, container, { signal, first: latestSlide.current, onSlideChange }).then(
      (deck) => {
        if (signal.aborted) return deck.destroy();
        opened = deck;
        setViewer(deck);
        setStatus("ready");
      },
      () => !signal.aborted && setStatus("failed"),
    );
    return () => {
      controller.abort();
      opened?.destroy();
    };
  }, [bytes, latestSlide]);

  useEffect(() => DOCUMENT_PLACES.set(file, slide), [file, slide]);

  useEffect(() => {
    // The size on show stays when the renderer can't follow.
    viewer?.setZoom(Math.round(zoom * 100)).catch(() => {});
  }, [viewer, zoom]);

  const count = Math.max(1, viewer?.slideCount ?? 1);
  const goTo = (wanted: number) => {
    const index = Math.min(count - 1, Math.max(0, wanted));
    setSlide(index);
    viewer?.goToSlide(index, { behavior: "smooth" }).catch(() => {});
  };
  return (
    <div className="office-view">
      {status === "ready" && (
        <DocumentPreviewToolbar
          {...toolbar}
          currentPage={slide + 1}
          pageCount={count}
          onPreviousPage={() => goTo(slide - 1)}
          onNextPage={() => goTo(slide + 1)}
          zoom={zoom}
          zoomOutDisabled={zoom <= ZOOM.min}
          zoomInDisabled={zoom >= ZOOM.max}
          onZoomOut={() => setZoom((factor) => zoomBy(factor, -1, ZOOM))}
          onZoomIn={() => setZoom((factor) => zoomBy(factor, 1, ZOOM))}
        />
      )}
      {status === "loading" && <p className="preview-notice">{translate("preview.office.loading")}</p>}
      {status === "failed" && (
        <OpenOutsideNotice text={translate("preview.office.pptxUnavailable")} onOpenWithSystem={onOpenWithSystem} />
      )}
      <div className="pptx-reader" data-ready={status === "ready"}>
        {viewer && (
          <nav className="pptx-thumbnails" aria-label={translate("wb.preview.slides")}>
            {Array.from({ length: count }, (_, index) => (
              <SlideThumbnail
                // biome-ignore lint/suspicious/noArrayIndexKey: a slide is its place
                key={index}
                viewer={viewer}
                index={index}
                active={index === slide}
                onOpen={() => goTo(index)}
              />
            ))}
          </nav>
        )}
        <div className="pptx-stage" data-theme="white">
          <div ref={stage} />
        </div>
      </div>
    </div>
  );
}

interface SlideThumbnailProps {
  readonly viewer: PptxViewer;
  /** From 0. */
  readonly index: number;
  readonly active: boolean;
  readonly onOpen: () => void;
}

/** Drawn only while it is on show: each holds a whole slide, with its charts. */
function SlideThumbnail({ viewer, index, active, onOpen }: SlideThumbnailProps) {
  const picture = useRef<HTMLSpanElement>(null);
  const isVisible = useIsVisible(picture);
  useEffect(() => {
    if (!picture.current || !isVisible) return undefined;
    try {
      const handle = viewer.renderThumbnailToContainer(index, picture.current, { width: THUMBNAIL_PX });
      return () => handle?.dispose();
    } catch {
      // Without a picture, the button still has the slide's number.
      return undefined;
    }
  }, [viewer, index, isVisible]);
  return (
    <button
      type="button"
      aria-label={translate("wb.preview.viewPage", { page: index + 1 })}
      aria-current={active ? "page" : undefined}
      onClick={onOpen}
    >
      <span className="num" aria-hidden="true">
        {index + 1}
      </span>
      <span
        ref={picture}
        className="pptx-picture"
        data-theme="white"
        aria-hidden="true"
        inert
        style={{ aspectRatio: viewer.slideWidth / viewer.slideHeight }}
      />
    </button>
  );
}
