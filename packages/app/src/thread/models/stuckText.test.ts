import { Marked } from "marked";
import { expect, test } from "vitest";
import { processorTimeOf } from "../../../test/processorTime";
import { markdownText } from "./markdownText";
import { createMarkdownReader } from "./stuckText";

const TIMES = 3000;
const plain = new Marked();
const markdown = createMarkdownReader();

test.each([
  [">", "x", ""],
  ["- ", "x", ""],
  ["1. > * ", "x", ""],
  ["*a **b ", "x", "** *"],
  ["*a _b ", "x", " b_ a*"],
  ["**", "x", "**"],
  ["~~a ", "x", " a~~"],
])("%j again and again is shown as written, and takes no time", (before, middle, after) => {
  const text = before.repeat(TIMES) + middle + after.repeat(TIMES);
  expect(processorTimeOf(() => expect(markdownText(text)).toBe(text))).toBeLessThan(3000);
  expect(markdown.parse(`${text}\n\nThen **all** is well`, { async: false })).toContain("<strong>all</strong>");
});

test("quotes that go one step deeper with each line leave room for their words", () => {
  const html = markdown.parse(Array.from({ length: 90 }, (_, at) => `${">".repeat(at + 1)} a\n`).join(""));
  expect(String(html).split("<blockquote>")).toHaveLength(13);
  expect(html).toContain(`${"&gt;".repeat(78)} a`);
});

test.each([
  ["deep quotes and lists", `${"> ".repeat(12)}a\n\n${"- ".repeat(12)}a`],
  ["rules in quotes and lists", `> ${"-".repeat(60)}\n> a\n\n- +${"-".repeat(60)}+\n\n> ${"- ".repeat(60)}\n> a`],
  ["many marks", "A line with **bold**, *slanted* and ~~old~~ words\n".repeat(400)],
  ["code without its marks", `${"Call f(*args, **kwargs) in my_own_module, 2 * 3.\n".repeat(200)}\nAnd **this**`],
  ["a log", `${"INFO my_module.a_task_name ended *early* for user_name\n".repeat(900)}\nAnd **this**`],
  ["a mark in a mark", `${"*a **b ".repeat(15)}c${"** *".repeat(15)}`],
])("what people write is read as ever: %s", (_name, text) => {
  expect(markdown.parse(text)).toBe(plain.parse(text));
});

test.each([
  ["3~5天，测试10~15天；~~3~5天~~", "3~5天，测试10~15天；<del>3~5天</del>"],
  ["箱子20*30*40，100*3=300，200*2=400；2**10和3**2", undefined],
  ["金额=单价*数量*折扣率，=D2*E2*F2；138****8000，139****1234", undefined],
  ["单价5元*3，4元*2，5*（3+2）*4", undefined],
  ["单价*数量*折扣率 = 金额，得分 = 权重*指标 + 0.5*奖励，r**2=x**2+y**2；A1*B1*C1", undefined],
  ["匹配*.ts、*.{js,jsx}，COUNT(*)和SUM(*)，src/**/a.ts和lib/**/b.ts，“*”或“*”", undefined],
  [
    "**/* 注释 */**；**/*.ts、**/*.vue 和 src/**/x；**src/**/**b**",
    "<strong>/* 注释 */</strong>；**/*.ts、**/*.vue 和 src/**/x；<strong>src/</strong>/<strong>b</strong>",
  ],
  [
    "(a+b)**2=a**2+2ab，x1**2+x2**2；共USD**3600**，A**3天**，FY25**320万**",
    "(a+b)**2=a**2+2ab，x1**2+x2**2；共USD<strong>3600</strong>，A<strong>3天</strong>，FY25<strong>320万</strong>",
  ],
  ["*约20*30厘米*，*共(1+2)*3个*，第*4*章", "<em>约20*30厘米</em>，<em>共(1+2)*3个</em>，第*4*章"],
  ["**2*3**，*注意*3个，**第1**2章", "<strong>2*3</strong>，<em>注意</em>3个，<strong>第1</strong>2章"],
  [
    "*表2*（单位：元）：5*（3+2），*（可选）*（见下）",
    "<em>表2</em>（单位：元）：5*（3+2），<em>（可选）</em>（见下）",
  ],
  ['"*" or "*", but "**"a"**"', "&quot;*&quot; or &quot;*&quot;, but &quot;<strong>&quot;a&quot;</strong>&quot;"],
  ["单价*数量=金额；(售价-成本)*数量*(1-税率)", undefined],
  ["**收款人李*明、王*芳**把*金额*填好，把*税率*算好", "<strong>收款人李*明、王*芳</strong>把*金额*填好，把*税率*算好"],
  ["据此[^1]\n[^1]: 张三，《方法论》。", undefined],
  ["[原因]: 3000端口占用", undefined],
  ["[原因]: 端口/地址有误，请重试", undefined],
  ["[状态]: OK", undefined],
])("signs that mean themselves are kept: %s", (text, html = text) => {
  expect(markdown.parse(text)).toBe(`<p>${html}</p>\n`);
});

test.each([
  ["设置在C:\\Users\\李雷\\.vscode\\settings.json，共享在\\\\nas\\team\\_new", undefined],
  ["C:\\Li Lei\\.ssh, ~\\.ssh, %TEMP%\\.a, C:\\_a\\_b, src\\_api\\a.ts, src\\app\\[id]\\x.tsx", undefined],
  ["src\\api\\__init__.py, tests\\__init__.py, src\\__tests__\\a.ts", undefined],
  [
    "C:\\\\Users\\\\Li\\\\.ssh, snake\\_case, \\*no marks\\*, 1\\. a, new\\.target",
    "C:\\Users\\Li\\.ssh, snake_case, *no marks*, 1. a, new.target",
  ],
  [
    "把my\\_file.py和\\*args放到C:\\temp里，数列a\\_n是$\\alpha$，换行b\\_c`\\n`",
    "把my_file.py和*args放到C:\\temp里，数列a_n是$\\alpha$，换行b_c<code>\\n</code>",
  ],
])("paths of Windows keep their backslashes, and escaped signs lose them: %s", (text, html = text) => {
  expect(markdown.parse(text)).toBe(`<p>${html}</p>\n`);
});

test.each(["a\\_b", "中文\\n", "a\\.b"])("%s again and again takes no time", (text) => {
  expect(processorTimeOf(() => markdown.parse(text.repeat(40_000)))).toBeLessThan(2000);
});

test.each([
  ["见[报表](账簿/12月 报表（终稿）.xlsx)", "账簿/12月 报表（终稿）.xlsx"],
  ["见[[新] 报表 (1).docx]([新] 报表 (1).docx)", "[新] 报表 (1).docx"],
  ["见[第12行](my notes.markdown:12)，见[表](a.md)", "my notes.markdown:12"],
  ["See [the contract](Doe, Jane.docx)", "Doe, Jane.docx"],
  ["见[设置](C:\\我的 项目 (1)\\.vscode\\a.json)", "C:\\我的 项目 (1)\\.vscode\\a.json"],
  ['见[设置](C:\\Li\\.a "标题")', "C:\\Li\\.a"],
  ["见[b](b\\_c.md)", "b_c.md"],
  ["张三[注](见表 2.3)", undefined],
  ["handlers[0](event, context.state)", undefined],
])("a link to a file may hold blanks: %s", (text, path) => {
  const [, link] = markdown.Lexer.lexInline(text, markdown.defaults);
  expect(link && "href" in link ? decodeURI(link.href) : undefined).toBe(path);
});
