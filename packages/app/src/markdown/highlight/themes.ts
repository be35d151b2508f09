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
      rule("keyword", "keyword"),
      rule("declaration", "storage"),
      rule("keyword", "storage.modifier", "keyword.control.import", "keyword.control.export"),
      rule("identifier", "variable", "entity.name.function", "support.function"),
      rule("declaration", "entity.name.type", "support.type", "entity.name.class"),
      rule("literal", "constant", "keyword.operator"),
      rule("string", "string", "constant.other.symbol"),
      rule("string", "punctuation.definition.string"),
      rule("identifier", "variable.other.constant"),
      rule("keyword", "punctuation.definition.template-expression", "punctuation.section.embedded"),
    ],
  };
}

export const sourceLightTheme = sourceTheme("ostrel-source-light", "light", {
  foreground: "#737373",
  background: "#ffffff",
  comment: "#737373",
  keyword: "#db3542",
  declaration: "#8730df",
  string: "#14821e",
  identifier: "#bb5d00",
  literal: "#2072c9",
});

export const sourceDarkTheme = sourceTheme("ostrel-source-dark", "dark", {
  foreground: "#d1d5db",
  background: "#181818",
  comment: "#959ba5",
  keyword: "#fa8791",
  declaration: "#c99cff",
  string: "#a4d884",
  identifier: "#f8bc84",
  literal: "#8cbcff",
});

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

/** The theme of a source file that stands for the page's own one. */
export function previewSyntaxTheme(theme?: string | null): "ostrel-source-light" | "ostrel-source-dark" {
  return theme === "github-dark" ? "ostrel-source-dark" : "ostrel-source-light";
}
