import { expect, it, onTestFinished } from "vitest";
import { bindListPlace } from "./listPlace";

const ROW_PX = 30;

/** A sidebar's list, scrolled like the real one. */
function mountList(titles: readonly string[]): HTMLElement {
  const list = document.createElement("div");
  list.style.cssText = "height: 150px; overflow: auto; position: absolute; top: 0";
  for (const title of titles) {
    const row = document.createElement("button");
    row.dataset["sessionId"] = title;
    row.style.cssText = `display: block; height: ${ROW_PX}px`;
    list.append(row);
  }
  document.body.append(list);
  onTestFinished(() => list.remove());
  return list;
}

it("leaves the opened row under the pointer when the list is mounted anew without a row above it", async () => {
  const titles = Array.from({ length: 20 }, (_, index) => `ses_${index}`);
  const opened = (list: HTMLElement) => list.querySelector("[data-session-id='ses_6']");
  const topOf = (list: HTMLElement) => opened(list)?.getBoundingClientRect().top;
  const places = new Map();
  const first = mountList(titles);
  const leave = bindListPlace(first, places, "");
  first.scrollTop = 4 * ROW_PX;
  leave();
  const second = mountList(titles.slice(1));
  bindListPlace(second, places, "");
  opened(second)?.setAttribute("aria-current", "true");
  await Promise.resolve();
  expect([topOf(first), topOf(second)]).toEqual([2 * ROW_PX, 2 * ROW_PX]);
});

it("shows the conversation that was chosen elsewhere", async () => {
  const titles = Array.from({ length: 20 }, (_, index) => `ses_${index}`);
  const places = new Map();
  bindListPlace(mountList(titles), places, "")();
  const list = mountList(titles);
  bindListPlace(list, places, "");
  const opened = list.querySelector("[data-session-id='ses_15']");
  opened?.setAttribute("aria-current", "true");
  await Promise.resolve();
  expect(opened?.getBoundingClientRect().top).toBe(75);
});
