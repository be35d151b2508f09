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
  expect(lastMeaningfulLine("Look here:\n```ts\ngo();\n}\n```")).toBe("go();");
});

test.each([
  [
    `I read v1.2, e.g. its rows. He said "It is done." Then it goes ${"on and ".repeat(200)}on.\nLet me check.`,
    ["I read v1.2", 'He said "It', "Then it goe", "Let me chec"],
  ],
  [
    "先看解析器怎样读取每一行，用户说“有的行会出现两次。”好。然后我再去改索引，并且运行所有的测试。",
    ["先看解析器怎样读取每一", "好。然后我再去改索引，"],
  ],
])("the words of a growing thought stay in their place until the next sentence", (thought, beginnings) => {
  const shown: string[] = [];
  for (let end = 1; end <= thought.length; end += 1) {
    const line = lastMeaningfulLine(thought.slice(0, end));
    if (line.startsWith(shown.at(-1) ?? "")) shown.pop();
    shown.push(line);
  }
  expect(shown.map((line) => line.slice(0, 11))).toEqual(beginnings);
});

test.each([
  ["\u001b[1;31mred\u001b[0m [1m] \u001b[?25l", "red [1m] "],
  ["\u001b]0;title\u0007\u001b]8;;http://a.test\u001b\\link\u001b]8;;\u001b\\\u001b(B", "link"],
  ["10%\r100%\r\ndone\u0007\u0000\tok\r\n", "10%\n100%\ndone\tok\n"],
])("terminal codes go, the text stays: %j", (output, text) => {
  expect(stripAnsi(output)).toBe(text);
});
