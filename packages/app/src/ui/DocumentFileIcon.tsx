import { fileIconMarkup, resolveDocumentFileKind } from "../util/fileKinds";
import "./DocumentFileIcon.css";

export interface DocumentFileIconProps {
  name: string;
  mime?: string | undefined;
  className?: string | undefined;
  /** "badge": a small tile. "tree": a flat glyph for lists. "inline": for file names inside text. */
  variant?: "badge" | "tree" | "inline" | undefined;
}

export function DocumentFileIcon({ name, mime, className = "", variant = "badge" }: DocumentFileIconProps) {
  const kind = resolveDocumentFileKind(name, mime);
  return (
    <span
      className={`document-file-icon document-file-icon-${kind} document-file-icon-${variant} ${className}`.trim()}
      data-file-kind={kind}
      data-file-variant={variant}
      aria-hidden="true"
      // biome-ignore lint/security/noDangerouslySetInnerHtml: built from fixed pieces, never from the file's name
      dangerouslySetInnerHTML={{ __html: fileIconMarkup(kind, variant) }}
    />
  );
}
