import { expect, test } from "vitest";
import { parseUserTextLinks } from "./userTextLinks";

const outline = (text: string) =>
  parseUserTextLinks(text).map((segment) => (segment.kind === "text" ? segment.text : `<${segment.label}>`));

test.each([
  ["see https://a.org/x.", ["see ", "<https://a.org/x>", "."]],
  ["(https://a.org/x_(y))", ["(", "<https://a.org/x_(y)>", ")"]],
  ["xhttps://a.org", ["xhttps://a.org"]],
  ["https://me:secret@a.org", ["https://me:secret@a.org"]],
  ["看https://a.org，好", ["看", "<https://a.org>", "，好"]],
  ["（https://a.org/x）和http://b.org/in页面", ["（", "<https://a.org/x>", "）和", "<http://b.org/in>", "页面"]],
  ["https://github.com/ada/tide.git", ["<ada/tide>"]],
  ["https://github.com/ada/tide?tab=1", ["<https://github.com/ada/tide?tab=1>"]],
  ["", [""]],
])("%s", (text, expected) => expect(outline(text)).toEqual(expected));
