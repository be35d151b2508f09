import { Minus, Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { getDesktopBridge } from "../../util/bridge";
import { MAX_BROWSER_ZOOM, MIN_BROWSER_ZOOM, nextZoomIn, nextZoomOut } from "./zoom";

export interface BrowserZoomControlsProps {
  readonly browserID: string;
  readonly url: string;
  readonly enabled: boolean;
  /** Called before the page's zoom changes. */
  readonly onChange: () => void;
}

export function BrowserZoomControls({ browserID, url, enabled, onChange }: BrowserZoomControlsProps) {
  const [factor, setFactor] = useState(1);
  const [isBusy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  /** Rises with each question; answers to older ones are dropped. */
  const rounds = useRef(0);
  const zoom = getDesktopBridge()?.browserZoom;

  useEffect(() => {
    rounds.current += 1;
    const mine = rounds.current;
    setBusy(false);
    setFailed(false);
    if (!enabled) return;
    getDesktopBridge()
      ?.browserZoom?.({ browserID, url })
      .then(
        (answer) => mine === rounds.current && setFactor(answer.factor),
        () => mine === rounds.current && setFailed(true),
      );
  }, [browserID, url, enabled]);

  const apply = async (wanted: number) => {
    if (!enabled || isBusy || !zoom) return;
    rounds.current += 1;
    const mine = rounds.current;
    onChange();
    setBusy(true);
    setFailed(false);
    try {
      const answer = await zoom({ browserID, url, factor: wanted });
      if (mine === rounds.current) setFactor(answer.factor);
    } catch {
      if (mine === rounds.current) setFailed(true);
    } finally {
      if (mine === rounds.current) setBusy(false);
    }
  };
  const isBlocked = !enabled || isBusy;
  const reset = translate("wb.browser.zoom.reset");
  return (
    <div className="browser-zoom" role="group" aria-label={translate("wb.browser.zoom.title")}>
      <Button
        tone="quiet"
        size="s"
        icon
        aria-label={translate("wb.browser.zoom.out")}
        disabled={isBlocked || factor <= MIN_BROWSER_ZOOM}
        onClick={() => void apply(nextZoomOut(factor))}
      >
        <Minus className="i i-s" aria-hidden="true" />
      </Button>
      <Button
        tone="quiet"
        size="s"
        aria-label={reset}
        tip={hasFailed ? translate("wb.browser.zoom.failed") : reset}
        disabled={isBlocked}
        onClick={() => void apply(1)}
      >
        {Math.round(factor * 100)}%
      </Button>
      <Button
        tone="quiet"
        size="s"
        icon
        aria-label={translate("wb.browser.zoom.in")}
        disabled={isBlocked || factor >= MAX_BROWSER_ZOOM}
        onClick={() => void apply(nextZoomIn(factor))}
      >
        <Plus className="i i-s" aria-hidden="true" />
      </Button>
      {hasFailed && (
        <span className="sr" role="alert">
          {translate("wb.browser.zoom.failed")}
        </span>
      )}
    </div>
  );
}
