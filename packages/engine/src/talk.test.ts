import { expect, test } from "vitest";
import type { Step } from "./steps";
import { closingText, talk } from "./talk";

/** What the first step does, in a word and its main input. */
function outline([step]: Step[]): unknown {
  if (!step) return "nothing";
  if ("tool" in step) return [step.tool, ...Object.values(step.input)];
  return Object.keys(step)[0];
}

test.each([
  ["list", "列出", ["glob", "**"]],
  ["LIST src", "列出 src", ["glob", "**", "src"]],
  ["read a b.txt", "读取a b.txt", ["read", "a b.txt"]],
  ["find 1+1?", "查找 1+1?", ["grep", "1\\+1\\?"]],
  ["write a.txt: x: y", "写入 a.txt：x: y", ["write", "a.txt", "x: y\n"]],
  ["edit a.txt: x -> y", "修改 a.txt：x → y", ["edit", "a.txt", "x", "y"]],
  ["run echo 1 -> 2", "运行 echo 1 -> 2", ["bash", "echo 1 -> 2"]],
  ["watch sleep 1", "后台 sleep 1", ["bash", "sleep 1", true]],
  ["ask", "提问", "ask"],
  ["delegate list", "委派 列出", "task"],
  ["delegate later list", "稍后委派 列出", "task"],
  ["workflow", "工作流", "workflow"],
  ["think", "思考", "think"],
  ["browse example.com", "浏览 example.com", ["ostrel_browser_navigate", "https://example.com"]],
  ["remember style: short", "记住 style：short", ["memories_note", "remember", "style", "short"]],
  ["retry", "重试", "retry"],
  ["show stall", "展示 stall", "emit"],
])("%s, or %s", (english, chinese, wanted) => {
  expect(outline(talk(english))).toEqual(wanted);
  expect(outline(talk(chinese))).toEqual(wanted);
});

test.each([
  ["help", "帮助", /\| `workflow` \| 工作流 \|/],
  ["sample", "示例", /\$\$.*```ts/s],
  ["wait 2", "等待 2", /"wait":2000/],
  ["fail", "失败", /"fail":.*model_unavailable/],
])("%s and %s play the same", (english, chinese, wanted) => {
  expect(JSON.stringify(talk(english))).toMatch(wanted);
  expect(talk(chinese)).toEqual(talk(english));
});

test("a list is ticked off entry by entry", () => {
  const statuses = talk("待办 a；b ;c").flatMap((step) =>
    "tool" in step && Array.isArray(step.input["todos"])
      ? [step.input["todos"].map((todo) => todo.status[0]).join("")]
      : [],
  );
  expect(statuses).toEqual(["ipp", "cip", "cci", "ccc"]);
});

test.each(["listen to me", "read", "think about it", "write no colon", "wait long", "运行", ""])(
  "“%s” means nothing here and gets the hint",
  (text) => expect(talk(text)).toEqual([{ say: expect.stringContaining("`help`") }]),
);

test("each line of a prompt plays, and other text between them doesn't matter", () => {
  expect(talk("Please do this:\nlist\n  think  \nThank you!").map((step) => Object.keys(step)[0])).toEqual([
    "tool",
    "think",
    "say",
  ]);
});

test("the last words say what didn't work", () => {
  expect(
    closingText([{ tool: "bash", title: "x", result: "failed", detail: "\n M no such \x1b[31mfile\x1b[39m\n" }]),
  ).toContain("\n M no such file\n");
  expect(closingText([{ tool: "bash", title: "x", result: "rejected", detail: "use ls" }])).toContain("use ls");
});
