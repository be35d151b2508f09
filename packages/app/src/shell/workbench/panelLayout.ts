import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { WorkbenchLayoutMode } from "../../context-panel/panel/requests";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import type { KeyValueStorage } from "../../util/storage";

const LAYOUT_KEY = "ostrel.layout.v2";
const OLD_LAYOUT_KEY = "ostrel.layout.v1";

const LEAST_WIDTH = 300;
const UTILITY_MAX_WIDTH = 560;
const UTILITY_WIDTH = 380;
const WIDE_MAX_WIDTH = 1800;
const BROWSER_WIDTH = 480;
/** The conversation keeps at least this much beside the workbench. */
const CONVERSATION_WIDTH = 480;

/** The widths that the user gave the workbench, by what it shows. */
export interface PanelLayout {
  readonly version: 2;
  readonly utilityWidth: number;
  readonly previewWidth: number | null;
  readonly browserWidth: number | null;
}

const DEFAULT_LAYOUT: PanelLayout = Object.freeze({
  version: 2,
  utilityWidth: UTILITY_WIDTH,
  previewWidth: null,
  browserWidth: null,
});

const isWidth = (value: unknown, max: number): value is number =>
  typeof value === "number" && value >= LEAST_WIDTH && value <= max;

const isWideWidth = (value: unknown): value is number | null => value === null || isWidth(value, WIDE_MAX_WIDTH);

function parseLayout(record: PlainRecord | undefined): PanelLayout | undefined {
  if (record?.["version"] !== 2) return undefined;
  const { utilityWidth, previewWidth, browserWidth = null } = record;
  if (!isWidth(utilityWidth, UTILITY_MAX_WIDTH) || !isWideWidth(previewWidth) || !isWideWidth(browserWidth)) {
    return undefined;
  }
  return { version: 2, utilityWidth, previewWidth, browserWidth };
}

export function readPanelLayout(storage?: KeyValueStorage): PanelLayout {
  const layout = parseLayout(asPlainRecord(readStoredJson(LAYOUT_KEY, storage)));
  if (layout) return layout;
  const old = asPlainRecord(readStoredJson(OLD_LAYOUT_KEY, storage));
  const width = old?.["version"] === 1 ? old["rightPanelWidth"] : undefined;
  return isWidth(width, UTILITY_MAX_WIDTH) ? { ...DEFAULT_LAYOUT, utilityWidth: width } : DEFAULT_LAYOUT;
}

export function writePanelLayout(layout: PanelLayout, storage?: KeyValueStorage): void {
  const valid = parseLayout({ ...layout });
  if (valid) writeStoredJson(LAYOUT_KEY, valid, storage);
}

export interface WidthBounds {
  readonly min: number;
  readonly max: number;
  readonly defaultWidth: number;
}

export const within = (width: number, { min, max }: { readonly min: number; readonly max: number }): number =>
  Math.max(min, Math.min(max, Math.round(width)));

/** How wide the workbench may be, and is at first, in the room that the columns on the left leave. */
export function workbenchBounds(available: number, mode: WorkbenchLayoutMode): WidthBounds {
  const min = Math.min(LEAST_WIDTH, available);
  const widest = mode === "utility" ? UTILITY_MAX_WIDTH : WIDE_MAX_WIDTH;
  const bounds = { min, max: Math.max(min, Math.min(widest, available - CONVERSATION_WIDTH)) };
  const third = available / 3;
  const wish = {
    utility: UTILITY_WIDTH,
    browser: Math.max(BROWSER_WIDTH, third),
    preview: Math.max(UTILITY_WIDTH, available / 2),
  };
  return { ...bounds, defaultWidth: within(wish[mode], bounds) };
}
