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
      });
      return coloured.replace("<pre", `<pre data-lang="${lang}"`);
    } catch {
      // Its grammar didn't load, or can't cope with this code: it stays plain.
      return block;
    }
  });
}
