import { expect, onTestFinished, test } from "vitest";
import { findWordsBelow } from "./wordsInView";

test("a reader's place is told by the words in view, not by hidden ones or those that an output has scrolled away", () => {
  const row = document.createElement("article");
  onTestFinished(() => row.remove());
  const output = "passed\n".repeat(99);
  row.innerHTML = `<p>Before</p><p>npm test <i hidden>Open</i></p><div class="activity-payload"><pre style="height:40px;overflow:auto">${output}</pre></div><p>After</p>`;
  document.body.append(row);
  const words = [...row.children].map((each) => findWordsBelow(row, each.getBoundingClientRect().top)?.words.text);
  expect(words).toEqual(["Beforenpm test OpenAfter", "npm test OpenAfter", "After", "After"]);
});
