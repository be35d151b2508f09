import { type Links, Renderer } from "marked";
import { copyFormulas } from "../dom/copiedFormulas";
import { createRawTextStack, htmlPieces, scanHtmlTag } from "./htmlTags";
import { createMarkdownInstance, escapeHtmlMarkup, parseWithDefinitions } from "./lexing";
import { createMathExtension } from "./mathExtension";
import { findInlineMath } from "./mathSpans";

/** Markdown with typeset formulas. The typesetter is large, so it comes with the first text that needs it. */

/** TeX to HTML; never fails. */
export type Typesetter = (text: string, displayMode: boolean) => string;

export interface MathRenderer {
  renderDisplayMath(text: string): string;
  renderMarkdown(text: string, links?: Links): string;
}

/** Typeset formulas are a hundred times as long as they were written: a page has no room for more in one paragraph. */
const MAX_TYPESET_CHARS = 3_000_000;

export function createMathMarkdownRenderer(typeset: Typesetter): MathRenderer {
  const rawText = createRawTextStack();
  let typesetChars = 0;
  const plain = createMarkdownInstance();
  const instance = createMarkdownInstance().use(
    createMathExtension(({ raw, text, displayMode }) => {
      if (rawText.isOpen() || typesetChars > MAX_TYPESET_CHARS) return escapeHtmlMarkup(raw);
      const html = typeset(text, displayMode);
      typesetChars += html.length;
      return html;
    }),
    {
      renderer: {
        html({ text }) {
          if (!scanHtmlTag(text, 0)) return text;
          let html = "";
          for (const piece of htmlPieces(text, rawText)) {
            const isPlain = piece.kind === "tag" || rawText.isOpen() || !findInlineMath(piece.text);
            html += isPlain ? piece.text : renderStretch(piece.text);
          }
          return html;
        },
        image(token) {
          // Typeset formulas have no place in an alternative text.
          const tokens = plain.Lexer.lexInline(token.text, plain.defaults);
          return Renderer.prototype.image.call(this, { ...token, tokens });
        },
      },
    },
  );

  /** White space at the ends would turn into line breaks. */
  function renderStretch(text: string): string {
    const [, before = "", content = "", after = ""] = /^(\s*)(.*?)(\s*)$/s.exec(text) ?? [];
    return (
      before +
      instance.Parser.parseInline(instance.Lexer.lexInline(content, instance.defaults), instance.defaults) +
      after
    );
  }

  return {
    renderDisplayMath: (text) => typeset(text, true),
    renderMarkdown(text, links) {
      rawText.clear();
      typesetChars = 0;
      return parseWithDefinitions(instance, text, links);
    },
  };
}

const TYPESETTING = { throwOnError: false, strict: false, errorColor: "var(--danger)" } as const;
/** Money in a formula, as in `2 \times $50` and `3 \times 5$`, would end it. */
const MONEY_SIGN = /(?<!\\)\$/g;
const FONT_PREFIX = "KaTeX";
const FONT_WAIT_MS = 2000;

let renderer: MathRenderer | undefined;
let loading: Promise<MathRenderer> | undefined;

/** The renderer, once it has been loaded. */
export function loadedMathRenderer(): MathRenderer | undefined {
  return renderer;
}

export function loadMathRenderer(): Promise<MathRenderer> {
  loading ??= load().catch((error) => {
    // The next text that needs it tries again.
    loading = undefined;
    throw error;
  });
  return loading;
}

async function load(): Promise<MathRenderer> {
  const [{ default: katex }] = await Promise.all([import("katex"), import("katex/dist/katex.min.css")]);
  await loadFonts();
  globalThis.document?.addEventListener("copy", copyFormulas);
  renderer = createMathMarkdownRenderer((text, displayMode) => {
    const render = (tex: string) => katex.renderToString(tex, { ...TYPESETTING, displayMode });
    try {
      const html = render(text);
      return html.includes("katex-error") ? render(text.replace(MONEY_SIGN, "\\$")) : html;
    } catch {
      // Not an error in the formula but in the typesetter: the source can still be read.
      return `<code>${escapeHtmlMarkup(text)}</code>`;
    }
  });
  return renderer;
}

/** Formulas measured before their fonts are there would jump. */
async function loadFonts(): Promise<void> {
  const fonts = globalThis.document?.fonts;
  if (!fonts) return;
  const faces = [...fonts].filter(({ family }) => family.replace(/["']/g, "").startsWith(FONT_PREFIX));
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, FONT_WAIT_MS);
  });
  await Promise.race([Promise.allSettled(faces.map((face) => face.load())), timeout]);
  clearTimeout(timer);
}

/** Loads what formulas need, so that a conversation's history is typeset at once. Callers ignore a failure. */
export async function preloadMarkdownPresentation(): Promise<void> {
  await loadMathRenderer();
}
