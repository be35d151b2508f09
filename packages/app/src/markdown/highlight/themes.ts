import { createEmitter } from "@ostrel/protocol/collections";
import type { ThemeRegistration } from "@shikijs/core";
import { pageColorScheme } from "../../util/themes";

/** The application's own colours for source files, and which theme goes with the page. */

interface Palette {
  readonly foreground: string;
  readonly background: string;
  readonly comment: string;
  readonly keyword: string;
  readonly declaration: string;
  readonly string: string;
  readonly identifier: string;
  readonly literal: string;
}

function sourceTheme(name: string, type: "light" | "dark", palette: Palette): ThemeRegistration {
  const rule = (color: keyof Palette, ...scope: string[]) => ({ scope, settings: { foreground: palette[color] } });
  return {
    name,
    type,
    colors: { "editor.foreground": palette.foreground, "editor.background": palette.background },
    tokenColors: [
      rule("comment", "comment", "punctuation"),
      rule("keyword", "keyword", "markup.deleted", "punctuation.definition.deleted"),
      rule("declaration", "storage"),
      rule("keyword", "storage.modifier", "keyword.control.import", "keyword.control.export"),
      rule("identifier", "variable", "entity.name.function", "support.function"),
      rule("declaration", "entity.name.type", "support.type", "entity.name.class"),
      rule("literal", "constant", "keyword.operator"),
      rule("string", "string", "constant.other.symbol", "markup.inserted", "punctuation.definition.inserted"),
      rule("string", "punctuation.definition.string"),
      rule("identifier", "variable.other.constant"),
      rule("keyword", "punctuation.definition.template-expression", "punctuation.section.embedded"),
    ],
  };
}

const SOURCE_LIGHT: Palette = {
  foreground: "#737373",
  background: "#ffffff",
  comment: "#737373",
  keyword: "#db3542",
  declaration: "#8730df",
  string: "#14821e",
  identifier: "#ba5c00",
  literal: "#2072c9",
};

/** The same tones, a little darker: they can also be read on code blocks, changed lines and coloured paper. */
const TINTED_LIGHT: Palette = {
  foreground: "#686868",
  background: "#ffffff",
  comment: "#686868",
  keyword: "#c12f3a",
  declaration: "#8730df",
  string: "#12781c",
  identifier: "#a35100",
  literal: "#1d69b9",
};

/** These can be read on every dark ground. */
const SOURCE_DARK: Palette = {
  foreground: "#d1d5db",
  background: "#181818",
  comment: "#959ba5",
  keyword: "#fa8791",
  declaration: "#c99cff",
  string: "#a4d884",
  identifier: "#f8bc84",
  literal: "#8cbcff",
};

/** One look for a language, in answers, diffs and files. */
export const ANSWER_THEMES = [
  sourceTheme("github-light", "light", TINTED_LIGHT),
  sourceTheme("github-dark", "dark", SOURCE_DARK),
];
export const REVIEW_THEMES = [
  sourceTheme("light-plus", "light", TINTED_LIGHT),
  sourceTheme("dark-plus", "dark", SOURCE_DARK),
  sourceTheme("ostrel-source-light", "light", SOURCE_LIGHT),
  sourceTheme("ostrel-source-dark", "dark", SOURCE_DARK),
];

export type PageCodeTheme = "github-light" | "github-dark";

export function highlighterThemeForPage(): PageCodeTheme {
  return `github-${pageColorScheme()}`;
}

const themeChanges = createEmitter();
let observer: MutationObserver | undefined;

/** Calls back when the page gets another theme. One observer serves all code of the page. */
export function subscribeCodeTheme(listener: () => void): () => void {
  const stop = themeChanges.on(listener);
  observer ??= new MutationObserver(() => themeChanges.emit());
  observer.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  return () => {
    stop();
    if (themeChanges.size === 0) observer?.disconnect();
  };
}

/** Themes whose sheets aren't white. */
const TINTED_PAGES: ReadonlySet<string | undefined> = new Set(["cream", "green"]);

/** The theme of a source file on the page's own sheet. */
export function previewSyntaxTheme(): "ostrel-source-light" | "ostrel-source-dark" | "light-plus" {
  if (pageColorScheme() === "dark") return "ostrel-source-dark";
  return TINTED_PAGES.has(document.documentElement.dataset["theme"]) ? "light-plus" : "ostrel-source-light";
}
