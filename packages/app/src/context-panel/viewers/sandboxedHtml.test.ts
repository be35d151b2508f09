import { expect, test } from "vitest";
import { processorTimeOf } from "../../../test/processorTime";
import { hasExternalHtmlResources } from "./sandboxedHtml";

test.each<[string, boolean]>([
  ['<img alt="" src = "https://example.com/a.png">', true],
  ["<script async\nsrc=//example.com/a.js></script>", true],
  ['<link rel="stylesheet" href=" http://example.com/a.css">', true],
  ["<style>p { background: url( '//example.com/a.png') }</style>", true],
  ["<style>@import 'https://example.com/a.css'</style>", true],
  ['<img src="a.png"><a href="https://example.com">link</a>', false],
  ["<b>data-src</b> https://example.com", false],
])("%s", (html, isExternal) => expect(hasExternalHtmlResources(html)).toBe(isExternal));

test.each(["<a ", "<link ", "<a src=\n ", "<a b src ", "url( ", "@import ", " "])(
  "2 MiB of %j are searched at once",
  (piece) => {
    const html = `<a src=${piece.repeat((2 * 1024 * 1024) / piece.length)}`;
    expect(processorTimeOf(() => hasExternalHtmlResources(html))).toBeLessThan(2000);
  },
);
