import { expect, it } from "vitest";
import { lexOpenWords } from "./openWords";
import { plainMarkdownParser } from "./render";

it.each([
  ["**Step ", "<b>Step</b>"],
  ["Use **`npm te", "Use <b><code>npm te</code></b>"],
  ["**`GROUP BY` and", "<b><code>GROUP BY</code> and</b>"],
  ["**Note:*", "<b>Note:</b>"],
  ["**Name:** ____\n**Da", "<b>Name:</b> ____<br><b>Da</b>"],
  ["**$79** ~~$99 a", "<b>$79</b> <del>$99 a</del>"],
  ["a **b** and **", "a <b>b</b> and"],
  ["**注意**请先**备", "<b>注意</b>请先<b>备</b>"],
  ["`src/*.t", "<code>src/*.t</code>"],
  ["*so it", "<i>so it</i>"],
  ["50%*100% + 50%*49", "50%*100% + 50%*49"],
  ["**a** of 2 * 3 and 2 ** 4", "<b>a</b> of 2 * 3 and 2 ** 4"],
  ["收件人张*、李**。金额=单价*数量", "收件人张*、李**。金额=单价*数量"],
])("%s", (words, html) => {
  const shown = plainMarkdownParser.Parser.parseInline(lexOpenWords(words), plainMarkdownParser.defaults);
  expect(shown.replaceAll(/(<\/?)strong>/g, "$1b>").replaceAll(/(<\/?)em>/g, "$1i>")).toBe(html);
});
