import type { HighlighterCore } from "@shikijs/core";
import { decodeHtmlEntities } from "../html/lexing";
import { COLOURING_LIMITS, type CodeLanguage, normalizeCodeLanguage } from "./languages";

/** Colours code in the sanitised HTML of a section, before it reaches the page. */

const CODE_BLOCK = /<pre><code(?: class="language-([^"]*)")?>([\s\S]*?)<\/code><\/pre>/g;

export function hasCodeBlock(html: string): boolean {
  return /<pre><code(?:\s[^>]*)?>[\s\S]*?<\/code><\/pre>/.test(html);
}

/** In the order of their first block. */
export function codeBlockLanguages(html: string): CodeLanguage[] {
  return [...new Set([...html.matchAll(CODE_BLOCK)].map(([, name]) => normalizeCodeLanguage(fenceName(name))))];
}

function fenceName(attribute: string | undefined): string {
  return decodeHtmlEntities(attribute ?? "");
}

/** The themes are made for white and black; on the tinted ground of our code blocks these tones would be too faint. */
const READABLE_TONES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  "github-light": {
    "#d73a49": "#b31d28",
    "#6a737d": "#57606a",
    "#e36209": "#9a4207",
    "#22863a": "#1a682d",
    "#005cc5": "#0550ae",
  },
  "github-dark": { "#6a737d": "#99a3ad", "#f97583": "#ff8e99" },
};

export function highlightCodeBlocksInHtml(highlighter: HighlighterCore, html: string, theme = "github-light"): string {
  return html.replace(CODE_BLOCK, (block, name: string | undefined, body: string) => {
    const lang = normalizeCodeLanguage(fenceName(name));
    try {
      const coloured = highlighter.codeToHtml(decodeHtmlEntities(body), {
        ...COLOURING_LIMITS,
        lang,
        theme,
        // The block's own ground shows, not the theme's.
        rootStyle: false,
        colorReplacements: READABLE_TONES,
      });
      return coloured.replace("<pre", `<pre data-lang="${lang}"`);
    } catch {
      // Its grammar didn't load, or can't cope with this code: it stays plain.
      return block;
    }
  });
}
