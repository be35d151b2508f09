import { useMemo } from "react";
import { translate } from "../../i18n/translate";
import { base64ToBytes } from "../preview/documents";
import type { ReadingOwner } from "../preview/records";
import { PdfDocumentView } from "./PdfDocumentView";

export interface PdfFilePreviewProps {
  /** In base64. */
  readonly content: string;
  readonly title: string;
  /** Its absolute path. */
  readonly file: string;
  readonly expanded: boolean;
  readonly onRestore: () => void;
  readonly readingOwner?: ReadingOwner | undefined;
  readonly onOpenWithSystem?: (() => void) | undefined;
}

function decode(content: string): Uint8Array<ArrayBuffer> | undefined {
  try {
    return base64ToBytes(content);
  } catch {
    return undefined;
  }
}

export default function PdfFilePreview(props: PdfFilePreviewProps) {
  const { content, title, file, expanded, onRestore, readingOwner, onOpenWithSystem } = props;
  const bytes = useMemo(() => decode(content), [content]);
  if (!bytes) return <p className="preview-notice">{translate("preview.loadFailed")}</p>;
  return (
    <PdfDocumentView
      file={file}
      bytes={bytes}
      readingOwner={readingOwner && { ...readingOwner, file }}
      toolbar={{
        name: title,
        kindLabel: "PDF",
        isFullscreen: expanded,
        onToggleFullscreen: onRestore,
        onOpenWithSystem,
      }}
    />
  );
}
