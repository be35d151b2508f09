/** Where links like "#usage" lead within their text: to an element of that name, or to the heading that says it. */
export function findAnchor(link: Element, href: string): Element | undefined {
  const text = link.closest(".markdown-progressive") ?? link.closest(".prose");
  const name = decodeAnchor(href.slice(1));
  if (!text || name === "") return undefined;
  const named = [...text.querySelectorAll("[id], a[name]")].find(
    (element) => element.id === name || element.getAttribute("name") === name,
  );
  if (named) return named;
  const counts = new Map<string, number>();
  return [...text.querySelectorAll("h1, h2, h3, h4, h5, h6")].find((heading) => {
    const slug = headingSlug(heading.textContent);
    const earlier = counts.get(slug) ?? 0;
    counts.set(slug, earlier + 1);
    return name.toLowerCase() === (earlier === 0 ? slug : `${slug}-${earlier}`);
  });
}

/** Pictures, the addresses of links, and tags that begin a line, which the drawn text doesn't show. */
const NOT_SHOWN = /!\[[^\]\n]*\]|(?<=\])(?:\([^)\n]*\)|\[[^\]\n]*\])|^ {0,3}(?:<[\w!-]+ [^>\n]*>)+/gm;
const PLAIN_WORDS = /[\p{L}\p{N}]+(?: [\p{L}\p{N}]+)*/gu;

/** Where a line of the source stands in the drawn text: its longest piece without marks is found there, too. */
export function findLine(text: Element, source: string, line: number): Element | undefined {
  const shown = text.textContent;
  const lines = source.replace(NOT_SHOWN, "|").split("\n").slice(0, line);
  const findWords = (each = "") =>
    each
      .match(PLAIN_WORDS)
      ?.sort((a, b) => b.length - a.length)
      .find((words) => shown.includes(words));
  // Above an empty line, or one that isn't shown, stands the nearest that is.
  const last = lines.findLastIndex(findWords);
  const words = findWords(lines[last]);
  if (!words) return undefined;
  const earlier = lines.slice(0, last).join("\n").split(words).length - 1;
  const parts = shown.split(words);
  let rest = parts.slice(0, Math.min(earlier + 1, parts.length - 1)).join(words).length;
  const walker = document.createTreeWalker(text, NodeFilter.SHOW_TEXT);
  while (rest >= 0 && walker.nextNode()) rest -= walker.currentNode.textContent?.length ?? 0;
  const found = walker.currentNode.parentElement ?? undefined;
  return found?.closest(".katex") ?? found;
}

function decodeAnchor(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // The text isn't encoded.
    return text;
  }
}

/** As GitHub names headings, which is how tables of contents are written. */
function headingSlug(heading: string): string {
  return heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_ -]/gu, "")
    .replaceAll(" ", "-");
}
