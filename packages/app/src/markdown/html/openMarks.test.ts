import { expect, test } from "vitest";
import { withoutOpenMarks } from "./openMarks";

test.each([
  ["a [link", "a link"],
  ["a [link](https://exam", "a link"],
  ["a ![picture", "a "],
  ["a\n- [x] ", "a\n"],
  ["a\n\n2", "a\n\n"],
  ["a\n\n| b | c |\n|--", "a\n\n"],
  ["a\n\n| b | c |\n|--|--|\n| d", undefined],
  ["```\n| b | c", undefined],
  ["据此[^1", undefined],
  ["据此[^1]。\n\n[^1]: 张三，《方", undefined],
  ["- a\n\n  - b\n\n    ```js\n    let a;\n\n    const rows = [\n", undefined],
  ["10. ```html\n    a\n\n    <div class=", undefined],
  ["```md\na\n\n    ```\n\n[a", undefined],
  ["- a\n\n    ```js\n    let a;\n    ```\n\n  and [more", "- a\n\n    ```js\n    let a;\n    ```\n\n  and more"],
])("of %j the page shows %j", (text, shown = text) => {
  expect(withoutOpenMarks(text)).toBe(shown);
});
