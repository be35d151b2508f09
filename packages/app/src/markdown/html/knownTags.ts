import type { Tokens } from "marked";
import { StuckTextTokenizer } from "../../thread/models/stuckText";
import { createRawTextStack, htmlPieces } from "./htmlTags";

/**
 * Agents write `Promise<string>` and `<Suspense>` without code marks. A browser would take them for elements that it
 * doesn't know, and show nothing. So only what HTML, SVG and MathML know is a tag; all else is text. And where an answer
 * speaks of "the <title>" or "a <section>", that is a name and no tag either.
 */

const HTML =
  "!doctype a abbr acronym address applet area article aside audio b base basefont bdi bdo bgsound big blink blockquote body br button canvas caption center cite code col colgroup data datalist dd del details dfn dialog dir div dl dt em embed fencedframe fieldset figcaption figure font footer form frame frameset h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe img input ins kbd keygen label legend li link listing main map mark marquee menu menuitem meta meter nav nobr noembed noframes noscript ol optgroup option output p param picture plaintext pre progress q rb rp rt rtc ruby s samp script search section select slot small source span strike strong style sub summary sup svg table tbody td template textarea tfoot th thead time title tr track tt u ul var video wbr xmp";
const SVG =
  "animate animateMotion animateTransform circle clipPath defs desc ellipse feBlend feColorMatrix feComponentTransfer feComposite feConvolveMatrix feDiffuseLighting feDisplacementMap feDistantLight feDropShadow feFlood feFuncA feFuncB feFuncG feFuncR feGaussianBlur feImage feMerge feMergeNode feMorphology feOffset fePointLight feSpecularLighting feSpotLight feTile feTurbulence filter foreignObject g image line linearGradient marker mask metadata mpath path pattern polygon polyline radialGradient rect set stop switch symbol text textPath tspan use view";
const MATHML =
  "math annotation annotation-xml maction merror mfrac mi mmultiscripts mn mo mover mpadded mphantom mprescripts mroot mrow ms mspace msqrt mstyle msub msubsup msup mtable mtd mtext mtr munder munderover none semantics";
/** These would swallow all that follows them. GitHub, too, shows them as text. */
const SWALLOWING = new Set("iframe noembed noframes plaintext script style textarea title xmp".split(" "));
const KNOWN = new Set(`${HTML} ${SVG} ${MATHML}`.split(" ").filter((name) => !SWALLOWING.has(name)));
/**
 * Tags even if nothing in their piece of text closes them: some need no end tag, the others may get it later in the
 * sentence.
 */
const FORMATTING = new Set(
  "a abbr b bdi bdo big br cite code del dfn em font hr i ins kbd mark q s samp small span strike strong sub sup tt u var wbr".split(
    " ",
  ),
);

const MAX_OPEN_TAGS = 100;
const TAG = /<\/?[a-z][^<>]*>/gi;
/** Elements that hold nothing, or end where the next one begins. */
const UNNESTED_TAG =
  /^<\/?(?:a|area|br|col|dd|dt|embed|hr|img|input|li|link|meta|option|p|param|source|t[dhr]|tbody|thead|track|wbr)\b|\/>$/i;

/** HTML is written in small or in capital letters: `<Button>` is a component. */
function isKnownTag(tag: string): boolean {
  const name = /^<\/?(!?[A-Za-z][\w.:-]*)/.exec(tag)?.[1];
  return (
    name === undefined ||
    KNOWN.has(name) ||
    (name === name.toUpperCase() && name.length > 1 && KNOWN.has(name.toLowerCase()))
  );
}

/** A tag without attributes that nothing in its paragraph closes. */
function isElementName(source: string): boolean {
  const name = /^<([a-z][a-z\d]*)>/i.exec(source)?.[1]?.toLowerCase();
  return name !== undefined && !FORMATTING.has(name) && !source.toLowerCase().includes(`</${name}`);
}

export class KnownTagsTokenizer extends StuckTextTokenizer {
  #lexer: unknown;
  #openTags = 0;

  override html(source: string): Tokens.HTML | undefined {
    const token = isKnownTag(source.trimStart()) ? super.html(source) : undefined;
    return token && this.#unlessTooDeep({ ...token, text: withUnknownTagsAsText(token.text) });
  }

  override tag(source: string): Tokens.Tag | undefined {
    return isKnownTag(source) && !isElementName(source) ? this.#unlessTooDeep(super.tag(source)) : undefined;
  }

  /** A model may repeat a tag without end, and the browser can't draw elements that are nested so deep. */
  #unlessTooDeep<T extends Tokens.HTML | Tokens.Tag>(token: T | undefined): T | undefined {
    let open = this.#lexer === this.lexer ? this.#openTags : 0;
    for (const [tag] of token?.text.matchAll(TAG) ?? []) {
      if (UNNESTED_TAG.test(tag)) continue;
      open = Math.max(0, open + (tag.startsWith("</") ? -1 : 1));
      if (open > MAX_OPEN_TAGS) return undefined;
    }
    this.#lexer = this.lexer;
    this.#openTags = open;
    return token;
  }
}

/** For a block of HTML, which the lexer doesn't split into its tags. */
function withUnknownTagsAsText(html: string): string {
  const pieces = [...htmlPieces(html, createRawTextStack())];
  return pieces
    .map(({ kind, text }) => (kind === "tag" && !isKnownTag(text) ? text.replace("<", "&lt;") : text))
    .join("");
}
