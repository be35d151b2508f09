import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "./tokens.css";
import "./base.css";
import { ImageLightbox } from "./ImageLightbox";

const blank = (width: number, height: number) =>
  Object.assign(document.createElement("canvas"), { width, height }).toDataURL();
/** Without a size of its own. */
const drawing = (width: number, height: number) =>
  `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}"/>`;

async function show(src: string, onClose = () => {}) {
  await page.viewport(800, 600);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => root.unmount());
  root.render(<ImageLightbox src={src} name="Picture" onClose={onClose} />);
  const picture = page.getByRole("img", { name: "Picture" });
  await expect.poll(() => picture.element().getBoundingClientRect().width).toBeGreaterThan(100);
  return () => picture.element().getBoundingClientRect();
}

test("a picture of a whole page is wide enough to read, and keys scroll it", async () => {
  const readBox = await show(blank(640, 6000));
  await expect.poll(() => readBox().width).toBe(640);
  await userEvent.keyboard("{PageDown}");
  await expect.poll(() => readBox().top).toBeLessThan(-300);
});

test.each([
  ["wide picture", blank(3000, 300)],
  ["high picture", blank(1000, 2400)],
  ["high drawing", drawing(3, 12)],
])("a %s is seen whole", async (_, src) => {
  const { left, top, right, bottom } = (await show(src))();
  expect([left >= 0, top >= 0, right <= 800, bottom <= 600]).toEqual([true, true, true, true]);
});

test("a drawing without a size of its own is large, and a press beside it closes it", async () => {
  const close = vi.fn();
  const readBox = await show(drawing(9, 9), close);
  const { width, height, left, top } = readBox();
  expect([width > 400, width === height]).toEqual([true, true]);
  document.elementFromPoint(left - 20, top + 20)?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
  expect(close).toHaveBeenCalledOnce();
});
