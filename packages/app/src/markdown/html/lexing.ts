import { type Links, type Marked, type MarkedOptions, Renderer, type Token, type TokensList } from "marked";
import { createMarkdownReader } from "../../thread/models/stuckText";
import { AsianTextTokenizer } from "./asianText";

/** What all Markdown of the pages has in common: GitHub's dialect, and a line break is a line break. */
const DIALECT = { gfm: true, breaks: true } as const;

/** The first letter outside of code is Arabic, Hebrew or the like. */
const FROM_THE_RIGHT = /^(?:`[^`]*`|[^\p{L}`])*[\u0590-\u08ff]/u;

export function createMarkdownInstance(): Marked {
  return createMarkdownReader(new AsianTextTokenizer())
    .setOptions(DIALECT)
    .use({
      renderer: {
        list(token) {
          const html = Renderer.prototype.list.call(this, token);
          return FROM_THE_RIGHT.test(token.items[0]?.text ?? "") ? html.replace(/^<[ou]l/, '$& dir="rtl"') : html;
        },
      },
    });
}

const lexer = createMarkdownInstance();

/** Plain tokens, without math. */
export function lexMarkdown(text: string): TokensList {
  return lexer.lexer(text);
}

/** The definitions that a lexer was given from outside, for extensions that have to see the text as it does. */
const carriedDefinitions = new WeakMap<object, Links>();

export function carriedDefinitionsOf(lexer: object): Links | undefined {
  return carriedDefinitions.get(lexer);
}

const BaseLexer = lexer.Lexer;

/** Resolves reference links against a given set. The text's own definitions are part of it already. */
class CarryingLexer extends BaseLexer {
  readonly #links: Links;
  #areLinksSet = false;

  constructor(options: MarkedOptions, links: Links) {
    super(options);
    this.#links = links;
    carriedDefinitions.set(this, links);
  }

  override inlineTokens(src: string, tokens?: Token[]): Token[] {
    // All blocks are known by now, so nothing writes to the set any more.
    if (!this.#areLinksSet) {
      this.#areLinksSet = true;
      this.tokens.links = { ...this.#links };
    }
    return super.inlineTokens(src, tokens);
  }
}

export function lexWithDefinitions(instance: Marked, text: string, links?: Links): TokensList {
  return links ? new CarryingLexer(instance.defaults, links).lex(text) : instance.lexer(text);
}

export function parseWithDefinitions(instance: Marked, text: string, links?: Links): string {
  return instance.parser(lexWithDefinitions(instance, text, links));
}

export function escapeHtmlMarkup(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

const NAMED_ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', "#39": "'" };

export function decodeHtmlEntities(html: string): string {
  if (!html.includes("&")) return html;
  if (globalThis.document) {
    const area = document.createElement("textarea");
    area.innerHTML = html;
    return area.value;
  }
  return html.replace(/&(amp|lt|gt|quot|#39|#\d+|#x[\da-f]+);/gi, (whole, name: string) => {
    const named = NAMED_ENTITIES[name.toLowerCase()];
    if (named !== undefined || !name.startsWith("#")) return named ?? whole;
    const code = /^#x/i.test(name) ? Number.parseInt(name.slice(2), 16) : Number.parseInt(name.slice(1), 10);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
