import { type KeyboardEvent, memo, type PointerEvent } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Splitter } from "../../ui/Splitter";
import "./rails.css";

export interface SidebarSplitterProps {
  readonly width: number;
  readonly min: number;
  readonly max: number;
  readonly resizing: boolean;
  readonly home: boolean;
  readonly onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  readonly onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  readonly onReset: () => void;
}

/** The grip at the right edge of the left column. */
export const SidebarSplitter = memo(function SidebarSplitter(props: SidebarSplitterProps) {
  const { width, min, max, resizing, home, onPointerDown, onKeyDown, onReset } = props;
  useLocale();
  return (
    <>
      {resizing && <div className="resize-guard" data-testid="left-resize-guard" aria-hidden="true" />}
      <Splitter
        label={translate(home ? "ws.resizeHome" : "layout.resizeLeft")}
        title={translate(home ? "ws.resizeHomeHint" : "layout.resizeLeftHint")}
        data-testid="left-panel-splitter"
        className="left-splitter"
        aria-controls={home ? "global-rail" : "ostrel-sidebar"}
        aria-valuetext={`${width}px`}
        value={width}
        min={min}
        max={max}
        resizing={resizing}
        onPointerDown={onPointerDown}
        onKeyDown={onKeyDown}
        onReset={onReset}
      />
    </>
  );
});
