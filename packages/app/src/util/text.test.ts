import { expect, test } from "vitest";
import { formatTaskDuration, lastMeaningfulLine, stripAnsi } from "./text";

test.each([
  [950, "950ms"],
  [1500, "2s"],
  [59_400, "59s"],
  [59_600, "1m 0s"],
  [61_000, "1m 1s"],
  [119_700, "2m 0s"],
  [3_600_000, "60m 0s"],
])("%d ms last %s", (ms, text) => {
  expect(formatTaskDuration(ms)).toBe(text);
});

test("the last line worth showing", () => {
  expect(lastMeaningfulLine("first\n **Look** here \n<!-- note -->\n\n")).toBe("Look here");
  expect(lastMeaningfulLine("<!-- a -->")).toBe("");
  expect(lastMeaningfulLine("x".repeat(2000))).toHaveLength(240);
  const parser = "I read the parser. ".repeat(20);
  expect(lastMeaningfulLine(`${parser}Now v1.2 needs a look at its rows`)).toBe("Now v1.2 needs a look at its rows");
  expect(lastMeaningfulLine(`${parser}It has the fault. Let's do that:`)).toBe("It has the fault. Let's do that:");
  expect(lastMeaningfulLine(`${"先看解析器。".repeat(20)}再改索引，然后运行测试`)).toBe("再改索引，然后运行测试");
});

test.each([
  ["\u001b[1;31mred\u001b[0m [1m] \u001b[?25l", "red [1m] "],
  ["\u001b]0;title\u0007\u001b]8;;http://a.test\u001b\\link\u001b]8;;\u001b\\\u001b(B", "link"],
  ["10%\r100%\r\ndone\u0007\u0000\tok\r\n", "10%\n100%\ndone\tok\n"],
])("terminal codes go, the text stays: %j", (output, text) => {
  expect(stripAnsi(output)).toBe(text);
});
