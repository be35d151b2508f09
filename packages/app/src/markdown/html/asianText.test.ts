import { expect, it } from "vitest";
import { processorTimeOf } from "../../../test/processorTime";
import { createMarkdownInstance } from "./lexing";

const { parseInline } = createMarkdownInstance();

it.each([
  ["**注意：**请先备份", "<b>注意：</b>请先备份"],
  ["这是**“重点”**内容，*（强调）*。", "这是<b>“重点”</b>内容，<i>（强调）</i>。"],
  ["他说：**“好。”**她笑了", "他说：<b>“好。”</b>她笑了"],
  ["运行**`npm test`**即可，~~旧的（作废）~~新的", "运行<b><code>npm test</code></b>即可，<del>旧的（作废）</del>新的"],
  ["***全部。***然后，**粗，*“斜”*体**", "<i><b>全部。</b></i>然后，<b>粗，<i>“斜”</i>体</b>"],
  ["**마크다운(Markdown)**은 **「強調」**です", "<b>마크다운(Markdown)</b>은 <b>「強調」</b>です"],
  ["不是 ** 标记 **，也不是 2 * 3 * 4，收件人张*、李**。", "不是 ** 标记 **，也不是 2 * 3 * 4，收件人张*、李**。"],
  ["单价*数量=金额；金额*税率=税额，长*宽*高", "单价*数量=金额；金额*税率=税额，长*宽*高"],
  ["孙*（139****0001）、钱*（137****0002）和李**。", "孙*（139****0001）、钱*（137****0002）和李**。"],
  ["按单价*数量收费，按重量*体积退税", "按单价*数量收费，按重量*体积退税"],
  [
    "甲方：______，乙方：___（签字：____元整），**共____**%，即￥____。",
    "甲方：______，乙方：___（签字：____元整），<b>共____</b>%，即￥____。",
  ],
  [
    "pkg/__init__.py:12、__dirname/../__tests__、self.__dict__、__class_getitem__(a) 和 __重点__、__so__. __Note__(a)",
    "pkg/__init__.py:12、__dirname/../__tests__、self.__dict__、__class_getitem__(a) 和 <b>重点</b>、<b>so</b>. <b>Note</b>(a)",
  ],
  ["姓名：李*明、王*芳和欧阳*华；*明、*芳", "姓名：李*明、王*芳和欧阳*华；*明、*芳"],
  ["合计(含税)**3600 = 3 × 1200 元**，*既省钱，又省时*", "合计(含税)<b>3600 = 3 × 1200 元</b>，<i>既省钱，又省时</i>"],
  ["匹配 **/test/**/*.js，**不用**再写", "匹配 **/test/**/*.js，<b>不用</b>再写"],
  ["**Note:**text stays as the standard has it", "**Note:**text stays as the standard has it"],
])("%s", (markdown, html) => {
  const shown = String(parseInline(markdown))
    .replaceAll(/(<\/?)strong>/g, "$1b>")
    .replaceAll(/(<\/?)em>/g, "$1i>");
  expect(shown).toBe(html);
});

it.each([
  ["详见https://a.example/b。后面继续", ["https://a.example/b"]],
  ["（https://a.example/x）和 http://localhost:3000查看效果", ["https://a.example/x", "http://localhost:3000"]],
  [
    "http://localhost:3000/即可，见http://a.example:80/api/ui.html查看 https://a.example/C语言 http://a.example:80/报告1.html",
    [
      "http://localhost:3000/",
      "http://a.example:80/api/ui.html",
      "https://a.example/C语言",
      "http://a.example:80/报告1.html",
    ],
  ],
  [
    "http://localhost:3000,然后登录 http://localhost:3000(前端) http://localhost:3000/login,账号admin",
    ["http://localhost:3000", "http://localhost:3000", "http://localhost:3000/login"],
  ],
  [
    "(http://localhost:5173/)查看 (https://a.example/a_(b)),然后http://localhost:3000/login页面，入口是index.html",
    ["http://localhost:5173/", "https://a.example/a_(b)", "http://localhost:3000/login"],
  ],
  [
    '打开"https://a.example/x"查看 (https://a.example/y)**重点** http://a.example:80/约翰·史密斯.html',
    ["https://a.example/x", "https://a.example/y", "http://a.example:80/约翰·史密斯.html"],
  ],
  [
    '见https://a.example/graph?q=sum(rate(x[5m]))，和https://a.example/graph?q=up{job="node"}+1，"https://a.example/?b=1"等',
    [
      "https://a.example/graph?q=sum(rate(x[5m]))",
      'https://a.example/graph?q=up{job="node"}+1',
      "https://a.example/?b=1",
    ],
  ],
  [
    "https://a.example/wiki/中文_(语言)， www.b.example“引”",
    ["https://a.example/wiki/中文_(语言)", "http://www.b.example"],
  ],
  ["debug@4.3.6, @types/node@22.1.0-rc.1 和 lin@163.com。", ["mailto:lin@163.com"]],
])("finds the addresses in %s", (markdown, addresses) => {
  const links = [...String(parseInline(markdown)).matchAll(/href="([^"]*)"/g)].map(([, address = ""]) => address);
  expect(links.map(decodeURI)).toEqual(addresses);
});

it("takes no time for data full of addresses", () => {
  expect(processorTimeOf(() => parseInline('"http://a.example/x",'.repeat(20_000)))).toBeLessThan(2000);
});
