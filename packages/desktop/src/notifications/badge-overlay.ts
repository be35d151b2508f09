import type { Page } from "@ostrel/shell/port";

const OVERLAY_SIZE = 32;

/** The taskbar's overlay as a vector picture: a red disc with the count. */
export function taskBadgeOverlayImage(count: number): string {
  const label = count > 99 ? "99+" : String(count);
  const size = [20, 16, 13][label.length - 1] ?? 13;
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${OVERLAY_SIZE}" height="${OVERLAY_SIZE}" viewBox="0 0 32 32">` +
    `<circle cx="16" cy="16" r="14" fill="#ef4444" stroke="#ffffff" stroke-width="2"/>` +
    `<text x="16" y="21" text-anchor="middle" fill="#ffffff" font-weight="700" font-size="${size}" ` +
    `font-family="Segoe UI,Arial,sans-serif">${label}</text></svg>`
  );
}

/** The taskbar takes pixels only, so a page draws the picture. */
export async function drawBadgeOverlay(page: Page, count: number): Promise<string> {
  const source = `data:image/svg+xml;base64,${Buffer.from(taskBadgeOverlayImage(count)).toString("base64")}`;
  const drawn = await page.run(`(async () => {
  const image = new Image();
  image.src = ${JSON.stringify(source)};
  await image.decode();
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = ${OVERLAY_SIZE};
  canvas.getContext("2d").drawImage(image, 0, 0, ${OVERLAY_SIZE}, ${OVERLAY_SIZE});
  return canvas.toDataURL("image/png");
})()`);
  if (typeof drawn !== "string" || !drawn.startsWith("data:image/png;base64,")) throw new Error("badge was not drawn");
  return drawn;
}
