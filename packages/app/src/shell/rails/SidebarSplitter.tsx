import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Splitter } from "../../ui/Splitter";
import type { SidebarWidth } from "./sidebarWidth";
import "./rails.css";

/** The grip at the right edge of the left column. */
export function SidebarSplitter({ column, home }: { readonly column: SidebarWidth; readonly home: boolean }) {
  const { width, bounds, resizing, onChange, onCancel, onReset } = column;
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
        min={bounds.min}
        max={bounds.max}
        resizing={resizing}
        onChange={onChange}
        onCancel={onCancel}
        onReset={onReset}
      />
    </>
  );
}
