import createDOMPurify, { type Config, type DOMPurify } from "dompurify";
import { isFileLikeReference, parseAbsoluteFileReference } from "../../thread/models/references";
import { once } from "../../util/once";
import { parkImage, remoteAddress } from "./remoteImages";

/**
 * Two sanitisers stand between Markdown and the page. The interactive one keeps ordinary HTML and the link forms that
 * lead to workspace files; the inert one keeps plain structure and formulas only.
 */

/** A file of the engine's own file system, or a local one: exactly one slash more than the scheme needs, no query. */
const LOCAL_FILE_HREF = /^(?:sandbox:\/|file:\/\/\/)(?!\/)[^?#\u0000-\u001f\u007f]+$/i;
/** What stands before the path in "file:///work/a.ts#L12". Only a path can have a line. */
const SCHEME_BEFORE_LINE = /^file:\/\/(?:\/(?=[a-z]:\/)|(?=\/[^/]))(?=[^?#]+#L\d)/i;
/** "main.ts:42" would count as an address of the scheme "main.ts". */
const NAME_WITH_LINE = /^[\w.-]+:\d+(?::\d+)?$/;

/** Classes that the typesetter's style sheet knows. Any other class would borrow the look of the application. */
const MATH_CLASSES: ReadonlySet<string> = new Set(
  "textbf textit textrm textsf texttt mathnormal mathit mathrm mathbf boldsymbol amsrm mathbb textbb mathcal mathfrak textfrak mathboldfrak textboldfrak mathtt mathscr textscr mathsf mathboldsf textboldsf mathsfit mathitsf textitsf mainrm vlist-t vlist-r vlist pstrut vlist-t2 vlist-s msupsub mfrac frac-line overline-line underline-line mspace llap rlap clap sqrt reset-size1 reset-size2 reset-size3 reset-size4 reset-size5 reset-size6 reset-size7 reset-size8 reset-size9 reset-size10 reset-size11 size1 size2 size3 size4 size5 size6 size7 size8 size9 size10 size11 fontsize-ensurer delimsizing mult delim-size1 delim-size4 nulldelimiter delimcenter op-symbol small-op large-op op-limits accent-body accent-full mtable vertical-separator arraycolsep col-align-c col-align-l col-align-r svg-align hide-tail halfarrow-left halfarrow-right brace-left brace-center brace-right x-arrow-pad cd-arrow-pad x-arrow mover munder boxpad fbox fcolorbox cancel-pad cancel-lap angl anglpad reflectbox eqn-num mml-eqn-num mtr-glue cd-vert-arrow cd-label-left cd-label-right leqno fleqn".split(
    " ",
  ),
);
const KEPT_CLASS = /^(?:language-|katex(?:-|$))/;

/** Styles that fetch something, or may do so in an escaped spelling. Names with "#" are defined in the text itself. */
const LOADING_STYLE = /url\s*\((?!\s*["']?#)|image-set|\\/i;
/** Styles that lay an element over the application. */
const COVERING_STYLE = /fixed|absolute|sticky/i;
/** Styles that a drawing may carry as attributes. */
const DRAWING_STYLES = /^(?:clip-path|cursor|fill|filter|marker(?:-\w+)?|mask|stroke)$/;

const INTERACTIVE: Config = {
  FORBID_TAGS: ["style", "form", "dialog"],
  // The first ones open or fake a layer above the application. A label acts on any field of the page.
  FORBID_ATTR: "popover popovertarget popovertargetaction command commandfor aria-modal for autoplay".split(" "),
  // The application reads its own marks off its elements: quoted ones could hide or fake them.
  ALLOW_DATA_ATTR: false,
  // The TeX source of a formula: without its element it would stay behind as stray text.
  ADD_TAGS: ["semantics", "annotation"],
};

function isWindowsWorkspaceHref(href: string): boolean {
  const path = parseAbsoluteFileReference(href)?.absolutePath;
  return path !== undefined && /^[A-Za-z]:[/\\]/.test(path);
}

function createInteractiveSanitiser(fetchesFromWeb: boolean): DOMPurify {
  const purify = createDOMPurify(window);
  purify.addHook("uponSanitizeAttribute", (element, event) => {
    const name = event.attrName.toLowerCase();
    const value = event.attrValue;
    // Only links: a drawing fetches its pictures at once, and on Windows a path can lead to another machine.
    if (name === "href" && value !== "" && element.localName === "a") {
      const isNameWithLine = NAME_WITH_LINE.test(value) && isFileLikeReference(value);
      event.attrValue = isNameWithLine ? `./${value}` : value.replace(SCHEME_BEFORE_LINE, "");
      if (LOCAL_FILE_HREF.test(value) || isWindowsWorkspaceHref(event.attrValue)) event.forceKeepAttr = true;
    } else if (name === "class") {
      event.attrValue = keptClasses(value);
      event.keepAttr = event.attrValue !== "";
    } else if (name === "style") {
      event.keepAttr = !LOADING_STYLE.test(value) && !COVERING_STYLE.test(value);
    } else if (DRAWING_STYLES.test(name) && LOADING_STYLE.test(value)) {
      event.keepAttr = false;
    }
  });
  purify.addHook("afterSanitizeAttributes", fetchesFromWeb ? completeRemoteSources : parkRemoteSources);
  // Set once: handed over with each text, it would be read each time.
  purify.setConfig(INTERACTIVE);
  return purify;
}

const waitingSanitiser = once(() => createInteractiveSanitiser(false));
const fetchingSanitiser = once(() => createInteractiveSanitiser(true));

const LOADED_ATTRIBUTES = ["src", "poster", "background", "href", "xlink:href"];

function remoteSourcesOf(element: Element): readonly (readonly [name: string, address: string])[] {
  if (element.localName === "a" || element.localName === "area") return [];
  return LOADED_ATTRIBUTES.flatMap((name) => {
    const value = element.getAttribute(name);
    const address = value ? remoteAddress(value) : undefined;
    return address === undefined ? [] : [[name, address] as const];
  });
}

/** Nothing is fetched; a picture waits for a click. */
function parkRemoteSources(element: Element): void {
  element.removeAttribute("srcset");
  for (const [name, address] of remoteSourcesOf(element)) {
    element.removeAttribute(name);
    if (element.localName === "img" && name === "src") parkImage(element, address);
  }
}

/** On a page that was loaded from a file, "//a.org/b.png" would mean a file, too. */
function completeRemoteSources(element: Element): void {
  for (const [name, address] of remoteSourcesOf(element)) element.setAttribute(name, address);
}

function keptClasses(value: string): string {
  const isKept = (name: string) => KEPT_CLASS.test(name) || MATH_CLASSES.has(name);
  return value.split(/\s+/).filter(isKept).join(" ");
}

/** Whole tags that can do no harm in any order: bare formatting, and what Markdown itself makes with attributes. */
const HARMLESS_TAGS = [
  "/?(?:p|br|hr|h[1-6]|strong|em|del|code|pre|ul|ol|li|blockquote|table|thead|tbody|tr|th|td|a)",
  "/?(?:div|span|details|summary|b|i|kbd|sub|sup)",
  'code class="language-[\\w+#.-]*"',
  't[hd] align="(?:left|center|right)"',
  'ol start="\\d+"',
  '[ou]l dir="rtl"',
  'input (?:checked="" )?disabled="" type="checkbox"',
  'a href="https?://[^"<>]*"',
];
const NOTABLE_TAG = new RegExp(`<(?!(?:${HARMLESS_TAGS.join("|")})>)`);

/**
 * Most texts hold only harmless tags and needn't be sanitised. They are drawn many times a second, or a long history at
 * once.
 */
export function sanitizeMarkdownHtml(html: string, fetchesFromWeb = false): string {
  if (!NOTABLE_TAG.test(html)) return html;
  return (fetchesFromWeb ? fetchingSanitiser() : waitingSanitiser()).sanitize(html);
}

const INERT: Config = {
  ALLOWED_TAGS:
    "p br hr div span h1 h2 h3 h4 h5 h6 strong em b i s del u blockquote pre code ul ol li table thead tbody tfoot tr th td caption sub sup kbd samp var dl dt dd math semantics annotation mrow mi mn mo mtext mspace mstyle mfrac msqrt mroot msup msub msubsup mover munder munderover mtable mtr mtd menclose mpadded mphantom none mprescripts mmultiscripts #text".split(
      " ",
    ),
  ALLOWED_ATTR:
    "class title colspan rowspan scope start reversed type display xmlns mathvariant mathsize mathcolor mathbackground accent accentunder linethickness stretchy symmetric fence separator lspace rspace minsize maxsize width height depth voffset columnalign columnspacing rowspacing rowalign columnspan encoding dir".split(
      " ",
    ),
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};

let inert: DOMPurify | undefined;

function inertSanitiser(): DOMPurify {
  if (inert) return inert;
  const purify = createDOMPurify(window);
  purify.addHook("uponSanitizeElement", (node) => {
    const text = inertTextOf(node);
    if (text !== "") node.parentNode?.insertBefore(node.ownerDocument?.createTextNode(text) ?? new Text(text), node);
  });
  inert = purify;
  return purify;
}

/** The text that stands in for an image or a task's box. */
function inertTextOf(node: Node): string {
  if (node instanceof Element) {
    const name = node.localName;
    if (name === "img") return node.getAttribute("alt") ?? "";
    if (name === "input" && node.getAttribute("type")?.toLowerCase() === "checkbox") {
      return node.hasAttribute("checked") ? "[x] " : "[ ] ";
    }
  }
  return "";
}

export function sanitizeInertMarkdownHtml(html: string): string {
  const fragment = inertSanitiser().sanitize(html, { ...INERT, RETURN_DOM_FRAGMENT: true });
  if (!fragment) return "";
  for (const formula of fragment.querySelectorAll(".katex")) {
    const source = formula.querySelector("math");
    if (source) formula.replaceWith(source);
  }
  for (const element of fragment.querySelectorAll("[class]")) element.removeAttribute("class");
  const template = document.createElement("template");
  template.content.append(fragment);
  return template.innerHTML;
}
