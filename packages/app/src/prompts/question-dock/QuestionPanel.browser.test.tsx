import type { QuestionRecord } from "@ostrel/protocol/engine";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { setLocale } from "../../i18n/translate";
import { createQuestionDraftStore, type QuestionDraft } from "./drafts";
import { QuestionPanel } from "./QuestionPanel";

function mount(...texts: readonly string[]): HTMLElement {
  setLocale("en");
  const request: QuestionRecord = {
    id: "que_1",
    sessionID: "ses_1",
    kind: "ordinary",
    questions: texts.map((question) => ({ header: "", question, options: [{ label: "Yes" }], multiple: true })),
  };
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  const nothing = () => {};
  const actions = {
    onChoose: nothing,
    onConfirm: nothing,
    onSkip: nothing,
    onClose: nothing,
    onRetry: nothing,
    onStop: nothing,
  };
  const draw = (draft: QuestionDraft) =>
    root.render(<QuestionPanel request={request} draft={draft} directory="/work" onChange={draw} {...actions} />);
  draw(createQuestionDraftStore().entry("/work", request).draft);
  return place;
}

test("a long question begins with its first line, also behind one that was read to its end", async () => {
  const lines = (name: string) => Array.from({ length: 20 }, (_, line) => `${name} ${line}`).join("\n");
  mount(lines("one"), lines("two"));

  /** The first and the last line in sight. */
  const linesInSight = () => {
    const text = document.querySelector(".question-text");
    const range = document.createRange();
    if (text) range.selectNodeContents(text);
    const written = [...range.getClientRects()].filter(({ width }) => width > 0);
    const inSight = written.flatMap(({ left, top, height }, line) =>
      document.elementFromPoint(left + 1, top + height / 2) === text ? line : [],
    );
    return [text?.textContent?.slice(0, 3), inSight.at(0), inSight.at(-1)];
  };
  await expect.poll(linesInSight).toEqual(["one", 0, expect.any(Number)]);
  await userEvent.keyboard("{Tab}{End}");
  await expect.poll(linesInSight).toEqual(["one", expect.any(Number), 19]);
  await page.getByRole("button", { name: "Next question" }).first().click();
  await expect.poll(linesInSight).toEqual(["two", 0, expect.any(Number)]);
});

test.each([
  [114, 14],
  [330, 20],
])("in a card of %i px with letters of %i px all buttons are in reach", async (width, size) => {
  const place = mount("Which filter shall the gauges use from now on, and until when?", "And then?");
  place.className = "thread";
  place.style.cssText = `width: ${width}px; --conversation-font-size: ${size}px`;
  await expect.poll(() => place.querySelectorAll(".head button, .actions button").length).toBe(6);
  const { right } = place.getBoundingClientRect();
  const buttons = [...place.querySelectorAll(".head button, .actions button")];
  expect(buttons.filter((button) => button.getBoundingClientRect().right > right)).toEqual([]);
});
