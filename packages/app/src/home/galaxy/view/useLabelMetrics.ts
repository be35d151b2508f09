import { useEffect, useState } from "react";
import type { LabelMetrics } from "../engine/model";

const MIN_HEIGHT = 26;
const DEFAULT_FONT_PX = 14;
/** Lines of a label at most, as in the style sheet. */
const LINES = 2;
const LINE_HEIGHT = 1.2;

const readFontSize = (): number => {
  const size = Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--ui-font-size"));
  return Number.isFinite(size) ? size : DEFAULT_FONT_PX;
};

/** How high the planets' labels are at the text size that the user has chosen. */
export function useLabelMetrics(ids: readonly string[]): LabelMetrics {
  const key = JSON.stringify(ids);
  const [fontSize, setFontSize] = useState(readFontSize);
  const [metrics, setMetrics] = useState<{ readonly of: string; readonly labels: LabelMetrics }>();
  useEffect(() => {
    const observer = new MutationObserver(() => setFontSize(readFontSize()));
    observer.observe(document.documentElement, { attributeFilter: ["style", "class", "data-theme"] });
    return () => observer.disconnect();
  }, []);
  const of = `${fontSize}:${key}`;
  if (metrics?.of === of) return metrics.labels;
  const height = Math.max(MIN_HEIGHT, Math.ceil(LINES * LINE_HEIGHT * fontSize));
  const labels = new Map(ids.map((id) => [id, height]));
  setMetrics({ of, labels });
  return labels;
}
