import type { BrowserAnnotation } from "@ostrel/protocol/bridge";

const MARGIN_PX = 12;
const CARD_MAX_WIDTH_PX = 300;
const LABEL_ROOM_PX = 26;

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Beside the element: below it where there is room, else above, and always inside the stage. */
export function placeNoteCard(
  stage: Size,
  cardHeight: number,
  rect: Pick<BrowserAnnotation["rect"], "x" | "y" | "height"> = { x: 0.5, y: 0.15, height: 0 },
): { readonly left: number; readonly top: number; readonly width: number } {
  const width = Math.min(CARD_MAX_WIDTH_PX, Math.max(0, stage.width - 2 * MARGIN_PX));
  const left = Math.max(MARGIN_PX, Math.min(rect.x * stage.width, stage.width - width - MARGIN_PX));
  const below = (rect.y + rect.height) * stage.height + MARGIN_PX;
  const above = rect.y * stage.height - cardHeight - MARGIN_PX;
  const fitsBelow = below + cardHeight <= stage.height - MARGIN_PX;
  const top = fitsBelow || above < MARGIN_PX ? below : above;
  return { width, left, top: Math.max(MARGIN_PX, Math.min(top, stage.height - cardHeight - MARGIN_PX)) };
}

/** Near the top of the stage there is no room for the element's name above it. */
export function isLabelBelow(stage: Size | undefined, rect: BrowserAnnotation["rect"]): boolean {
  return rect.y * (stage?.height ?? 0) < LABEL_ROOM_PX;
}
