import { asPlainRecord, isPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import type { Guest } from "@ostrel/shell/port";

type Command = Pick<Guest, "command">;

const WORLD_NAME = "ostrel-browser-use";
const JPEG_QUALITY = 80;

/**
 * Runs a function in the guest, beside the page's own scripts: those can neither see nor fake what it reads. The
 * function is sent as text, so it must stand by itself.
 */
export async function runInGuest(
  guest: Command,
  task: (...values: never[]) => unknown,
  ...values: readonly unknown[]
): Promise<unknown> {
  const tree = asPlainRecord(asPlainRecord(await guest.command("Page.getFrameTree"))?.["frameTree"]);
  const frameId = asPlainRecord(tree?.["frame"])?.["id"];
  const world = await guest.command("Page.createIsolatedWorld", { frameId, worldName: WORLD_NAME });
  const answer = await guest.command("Runtime.evaluate", {
    expression: `(${task.toString()})(...${JSON.stringify(values)})`,
    contextId: asPlainRecord(world)?.["executionContextId"],
    returnByValue: true,
    awaitPromise: true,
  });
  if (!isPlainRecord(answer) || answer["exceptionDetails"] !== undefined) throw new Error("browser page can't be read");
  return asPlainRecord(answer["result"])?.["value"];
}

export interface GuestPicture {
  readonly data: string;
  readonly mimeType: "image/jpeg";
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
}

export interface Region {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A picture of the view or of a region of it, made smaller until it fits. */
export async function takePicture(
  guest: Command,
  options: { readonly maxWidth?: number; readonly maxHeight?: number; readonly region?: Region } = {},
): Promise<GuestPicture> {
  const metrics = asPlainRecord(await guest.command("Page.getLayoutMetrics"));
  const viewport = asPlainRecord(metrics?.["cssVisualViewport"]);
  const number = (key: string) => Number(viewport?.[key] ?? 0);
  const region = options.region ?? { x: 0, y: 0, width: number("clientWidth"), height: number("clientHeight") };
  if (region.width < 1 || region.height < 1) throw new Error("browser page has no view");
  const { maxWidth = region.width, maxHeight = region.height } = options;
  const scale = Math.min(1, Math.max(1, maxWidth) / region.width, Math.max(1, maxHeight) / region.height);
  const answer = await guest.command("Page.captureScreenshot", {
    format: "jpeg",
    quality: JPEG_QUALITY,
    // `clip` is measured from the top of the document, `region` from that of the view.
    clip: { ...region, x: region.x + number("pageX"), y: region.y + number("pageY"), scale },
  });
  const data = stringOrEmpty(asPlainRecord(answer)?.["data"]);
  if (data === "") throw new Error("browser page could not be captured");
  return {
    data,
    mimeType: "image/jpeg",
    width: Math.round(region.width * scale),
    height: Math.round(region.height * scale),
    bytes: Buffer.byteLength(data, "base64"),
  };
}
