import { expect, onTestFinished, test } from "vitest";
import { findWordsBelow } from "./wordsInView";

test("below a long output the reader's place is told by the words in view, not by what has scrolled out of its window", () => {
  const row = document.createElement("article");
  onTestFinished(() => row.remove());
  const output = "passed\n".repeat(99);
  row.innerHTML = `<p>Before</p><div class="activity-payload"><pre style="height:40px;overflow:auto">${output}</pre></div><p>After</p>`;
  document.body.append(row);
  const edge = row.lastElementChild?.getBoundingClientRect().top ?? 0;
  expect(findWordsBelow(row, edge)?.words.text).toBe("After");
});
