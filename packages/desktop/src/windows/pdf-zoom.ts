import type { Modifier } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";

interface ZoomKeyEvent {
  readonly type: "keyDown" | "keyUp";
  readonly keyCode: string;
  readonly modifiers: readonly Modifier[];
}

/** The zoom shortcut of the platform, as the user would press it. */
export function pdfZoomInputEvents(direction: unknown, platform: string = process.platform): ZoomKeyEvent[] {
  const keyCode = direction === "in" ? "=" : direction === "out" ? "-" : direction === "reset" ? "0" : null;
  if (keyCode === null) throw new TypeError("invalid PDF zoom direction");
  const modifier: Modifier = platform === "darwin" ? "meta" : "control";
  const modifiers: Modifier[] = direction === "in" ? [modifier, "shift"] : [modifier];
  return [
    { type: "keyDown", keyCode, modifiers },
    { type: "keyUp", keyCode, modifiers },
  ];
}

export function zoomPdf({ window }: PageRequest, direction: unknown): true {
  for (const event of pdfZoomInputEvents(direction)) window.page.press(event);
  return true;
}
