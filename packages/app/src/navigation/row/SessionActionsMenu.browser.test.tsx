import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import { SessionActionsMenu } from "./SessionActionsMenu";

test("the menu stays open when the list changes its order while an answer scrolls", async () => {
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  const show = (titles: readonly string[]) =>
    root.render(
      titles.map((title) => (
        <div key={title}>
          <SessionActionsMenu label={title} onRename={() => {}} />
        </div>
      )),
    );
  show(["Tides", "Gauges"]);
  await expect.poll(() => place.querySelectorAll("button").length).toBe(2);
  const [first] = place.querySelectorAll("button");
  if (first) await userEvent.click(first);
  const isShown = () => document.querySelector("[role='menu']")?.matches(":popover-open");
  await expect.poll(isShown).toBe(true);
  show(["Gauges", "Tides"]);
  await expect.poll(() => [...place.querySelectorAll("button")].indexOf(first as HTMLButtonElement)).toBe(1);
  place.firstElementChild?.dispatchEvent(new Event("scroll"));
  await new Promise(requestAnimationFrame);
  expect(isShown()).toBe(true);
});
