import { lazy, type ReactNode, Suspense, useEffect, useMemo, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useCover } from "../../ui/writers";
import { LEGACY_OFFICE_EXTENSIONS, MAX_OFFICE_PREVIEW_BASE64_CHARS } from "../../util/fileKinds";
import { fileExtension } from "../../util/paths";
import { base64ToBytes, type DocumentPreviewKind, documentPreviewKind, inspectZipArchive } from "../preview/documents";
import { DocumentPreviewToolbar, type FixedToolbarProps } from "../viewers/DocumentPreviewToolbar";
import { OpenOutsideNotice } from "./OpenOutsideNotice";
import "./office.css";

const PdfDocumentView = lazy(async () => ({ default: (await import("../viewers/PdfDocumentView")).PdfDocumentView }));
const DocxPreview = lazy(() => import("./DocxPreview"));
const XlsxPreview = lazy(() => import("./SheetView"));
const PptxPreview = lazy(() => import("./PptxPreview"));

const KIND_LABELS: Partial<Record<DocumentPreviewKind, string>> = { docx: "DOC", xlsx: "XLS", pptx: "PPT" };

export interface OfficeDocumentPreviewProps {
  readonly name: string;
  readonly mime: string;
  /** Its path, under which the reader's place is kept. */
  readonly file: string;
  readonly base64: string;
  readonly onOpenWithSystem?: (() => void) | undefined;
  readonly onClose?: (() => void) | undefined;
}

function decode(base64: string): Uint8Array<ArrayBuffer> | undefined {
  if (base64.length > MAX_OFFICE_PREVIEW_BASE64_CHARS) return undefined;
  try {
    return base64ToBytes(base64);
  } catch {
    return undefined;
  }
}

/** The frame of a document that isn't text. What could harm the page is refused before any program reads it. */
export default function OfficeDocumentPreview(props: OfficeDocumentPreviewProps) {
  const { name, mime, file, base64, onOpenWithSystem, onClose } = props;
  const [isFullscreen, setFullscreen] = useState(false);
  const kind = documentPreviewKind(name, mime);
  const bytes = useMemo(() => decode(base64), [base64]);
  const isSafe = useMemo(
    () => (kind !== "docx" && kind !== "xlsx") || (bytes !== undefined && inspectZipArchive(bytes).ok),
    [kind, bytes],
  );
  useEffect(() => {
    if (!isFullscreen) return undefined;
    const leave = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      setFullscreen(false);
    };
    window.addEventListener("keydown", leave);
    return () => window.removeEventListener("keydown", leave);
  }, [isFullscreen]);

  const cover = useRef<HTMLDivElement>(null);
  useCover(isFullscreen, cover);

  if (base64.length > MAX_OFFICE_PREVIEW_BASE64_CHARS) {
    return <p className="preview-notice">{translate("preview.tooLarge")}</p>;
  }
  const toolbar: FixedToolbarProps = {
    name,
    kindLabel: KIND_LABELS[kind] ?? "PDF",
    isFullscreen,
    onToggleFullscreen: () => setFullscreen((shown) => !shown),
    onOpenWithSystem,
    onClose,
  };
  const frame = (content: ReactNode) => (
    <div
      ref={cover}
      tabIndex={isFullscreen ? -1 : undefined}
      className="office-frame"
      data-preview-kind={kind}
      data-fullscreen={isFullscreen || undefined}
    >
      {content}
    </div>
  );
  if (LEGACY_OFFICE_EXTENSIONS.has(fileExtension(name))) {
    return frame(
      <>
        <DocumentPreviewToolbar {...toolbar} />
        <OpenOutsideNotice text={translate("preview.office.legacy")} onOpenWithSystem={onOpenWithSystem} />
      </>,
    );
  }
  if (!bytes) return <p className="preview-notice">{translate("preview.office.failed")}</p>;
  if (!isSafe) {
    return frame(
      <>
        <DocumentPreviewToolbar {...toolbar} />
        <p className="preview-notice">{translate("preview.office.resourceLimit")}</p>
      </>,
    );
  }
  return frame(
    <Suspense fallback={<p className="preview-notice">{translate("preview.office.loading")}</p>}>
      {kind === "pdf" && <PdfDocumentView file={file} bytes={bytes} toolbar={toolbar} />}
      {kind === "docx" && <DocxPreview file={file} bytes={bytes} toolbar={toolbar} />}
      {kind === "xlsx" && <XlsxPreview file={file} bytes={bytes} toolbar={toolbar} />}
      {kind === "pptx" && (
        <PptxPreview file={file} bytes={bytes} toolbar={toolbar} onOpenWithSystem={onOpenWithSystem} />
      )}
      {KIND_LABELS[kind] === undefined && kind !== "pdf" && (
        <p className="preview-notice">{translate("preview.unsupportedBinary")}</p>
      )}
    </Suspense>,
  );
}
