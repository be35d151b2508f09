import { createRoot } from "react-dom/client";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { setLocale } from "../../i18n/translate";
import { SpecChatCard } from "./SpecChatCard";

beforeEach(() => {
  setLocale("en");
});

test.each(["gauge", "smooth-the-gauge-readings-by-time-x7k2", "a".repeat(100)])(
  "the state of a change can be read beside the name %s",
  async (slug) => {
    const place = document.createElement("div");
    place.style.width = "380px";
    document.body.append(place);
    const root = createRoot(place);
    onTestFinished(() => {
      root.unmount();
      place.remove();
    });
    root.render(
      <SpecChatCard
        slug={slug}
        phase="propose"
        tasks={{ total: 4, done: 1 }}
        errors={3}
        failed={false}
        onOpen={() => {}}
      />,
    );
    const state = page.getByText("Draft proposal · 1/4 checked off · 3 issues to fix");
    await expect.element(state).toBeVisible();
    const { scrollWidth, clientWidth } = state.element();
    expect(scrollWidth).toBeLessThanOrEqual(clientWidth);
    const card = page.getByTestId("spec-card").element().getBoundingClientRect();
    expect(state.element().getBoundingClientRect().right).toBeLessThan(card.right);
  },
);
