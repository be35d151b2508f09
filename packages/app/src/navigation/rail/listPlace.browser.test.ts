import { expect, it, onTestFinished } from "vitest";
import { bindListPlace } from "./listPlace";

const ROW_PX = 30;

/** A sidebar's list, scrolled like the real one. */
function mountList(titles: readonly string[], opened?: string): HTMLElement {
  const list = document.createElement("div");
  list.style.cssText = "height: 150px; overflow: auto; position: absolute; top: 0";
  for (const title of titles) {
    const row = document.createElement("button");
    row.dataset["sessionId"] = title;
    if (title === opened) row.setAttribute("aria-current", "true");
    row.style.cssText = `display: block; height: ${ROW_PX}px`;
    list.append(row);
  }
  document.body.append(list);
  onTestFinished(() => list.remove());
  return list;
}

it("leaves the opened row under the pointer when the list is mounted anew without a row above it", () => {
  const titles = Array.from({ length: 20 }, (_, index) => `ses_${index}`);
  const topOf = (list: HTMLElement) =>
    list.querySelector<HTMLElement>("[data-session-id='ses_6']")?.getBoundingClientRect().top;
  const places = new Map();
  const first = mountList(titles, "ses_0");
  const leave = bindListPlace(first, places, "");
  first.scrollTop = 4 * ROW_PX;
  leave();
  const second = mountList(titles.slice(1), "ses_6");
  bindListPlace(second, places, "");
  expect([topOf(first), topOf(second)]).toEqual([2 * ROW_PX, 2 * ROW_PX]);
});
