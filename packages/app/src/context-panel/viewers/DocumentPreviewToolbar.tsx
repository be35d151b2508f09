import { ArrowLeft, ArrowRight, Download, ExternalLink, Maximize2, Minimize2, X, ZoomIn, ZoomOut } from "lucide-react";
import type { ComponentType } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import "./DocumentPreviewToolbar.css";

export interface DocumentPreviewToolbarProps {
  readonly name: string;
  readonly kindLabel?: string | undefined;
  /** From 1. */
  readonly currentPage?: number | undefined;
  readonly pageCount?: number | undefined;
  readonly onPreviousPage?: (() => void) | undefined;
  readonly onNextPage?: (() => void) | undefined;
  /** 1 is 100 %. */
  readonly zoom?: number | undefined;
  readonly onZoomOut?: (() => void) | undefined;
  readonly onZoomIn?: (() => void) | undefined;
  readonly zoomOutDisabled?: boolean | undefined;
  readonly zoomInDisabled?: boolean | undefined;
  readonly isFullscreen: boolean;
  readonly onToggleFullscreen: () => void;
  readonly onOpenWithSystem?: (() => void) | undefined;
  readonly onClose?: (() => void) | undefined;
  readonly onDownload?: (() => void) | undefined;
}

/** What the frame around a document fixes; the document's own view adds pages and zoom. */
export type FixedToolbarProps = Pick<
  DocumentPreviewToolbarProps,
  "name" | "kindLabel" | "isFullscreen" | "onToggleFullscreen" | "onOpenWithSystem" | "onClose"
>;

function ToolButton(props: {
  readonly label: string;
  readonly icon: ComponentType<{ className?: string; "aria-hidden"?: "true" }>;
  readonly disabled?: boolean | undefined;
  readonly onClick?: (() => void) | undefined;
}) {
  const { label, icon: Icon, disabled, onClick } = props;
  return (
    <Button tone="quiet" size="s" icon aria-label={label} tip={label} disabled={disabled} onClick={() => onClick?.()}>
      <Icon className="i i-s" aria-hidden="true" />
    </Button>
  );
}

export function DocumentPreviewToolbar(props: DocumentPreviewToolbarProps) {
  const { name, kindLabel, currentPage, pageCount, zoom, onZoomOut, onZoomIn, isFullscreen } = props;
  const pages = Math.max(1, pageCount ?? 1);
  return (
    <div className="document-toolbar">
      <div className="document-crumbs" title={name}>
        <span className="muted">{translate("wb.preview.files")}</span>
        <span className="muted" aria-hidden="true">
          /
        </span>
        <span className="cut">{name}</span>
        {kindLabel && <span className="document-kind">{kindLabel}</span>}
      </div>
      {currentPage !== undefined && pageCount !== undefined && (
        <div role="group" aria-label={translate("wb.preview.pages")}>
          <ToolButton
            label={translate("wb.preview.previous")}
            icon={ArrowLeft}
            disabled={currentPage <= 1}
            onClick={props.onPreviousPage}
          />
          <span className="num">
            {currentPage}/{pages}
          </span>
          <ToolButton
            label={translate("wb.preview.next")}
            icon={ArrowRight}
            disabled={currentPage >= pages}
            onClick={props.onNextPage}
          />
        </div>
      )}
      {props.onDownload && (
        <ToolButton label={translate("wb.preview.download")} icon={Download} onClick={props.onDownload} />
      )}
      {zoom !== undefined && onZoomOut && onZoomIn && (
        <div role="group" aria-label={translate("wb.preview.zoom")}>
          <ToolButton
            label={translate("wb.preview.zoomOut")}
            icon={ZoomOut}
            disabled={props.zoomOutDisabled}
            onClick={onZoomOut}
          />
          <span className="num">{Math.round(zoom * 100)}%</span>
          <ToolButton
            label={translate("wb.preview.zoomIn")}
            icon={ZoomIn}
            disabled={props.zoomInDisabled}
            onClick={onZoomIn}
          />
        </div>
      )}
      {props.onOpenWithSystem && (
        <ToolButton label={translate("wb.preview.system")} icon={ExternalLink} onClick={props.onOpenWithSystem} />
      )}
      <ToolButton
        label={translate(isFullscreen ? "wb.preview.exitFullscreen" : "wb.preview.fullscreen")}
        icon={isFullscreen ? Minimize2 : Maximize2}
        onClick={props.onToggleFullscreen}
      />
      {props.onClose && <ToolButton label={translate("wb.preview.close")} icon={X} onClick={props.onClose} />}
    </div>
  );
}
