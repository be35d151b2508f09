import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import "./tokens.css";
import "./base.css";
import { ImageLightbox } from "./ImageLightbox";

async function show(width: number, height: number) {
  await page.viewport(800, 600);
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => root.unmount());
  root.render(<ImageLightbox src={canvas.toDataURL()} name="Picture" onClose={() => {}} />);
  const picture = page.getByRole("img", { name: "Picture" });
  await expect.poll(() => picture.element().getBoundingClientRect().width).toBeGreaterThan(100);
  return () => picture.element().getBoundingClientRect();
}

test("a picture of a whole page is wide enough to read, and keys scroll it", async () => {
  const readBox = await show(640, 6000);
  await expect.poll(() => readBox().width).toBe(640);
  await userEvent.keyboard("{PageDown}");
  await expect.poll(() => readBox().top).toBeLessThan(-300);
});

test.each([
  [3000, 300],
  [1000, 2400],
])("a picture of %i × %i is seen whole", async (width, height) => {
  const { left, top, right, bottom } = (await show(width, height))();
  expect([left >= 0, top >= 0, right <= 800, bottom <= 600]).toEqual([true, true, true, true]);
});
