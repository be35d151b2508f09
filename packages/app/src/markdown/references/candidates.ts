import { isFileLikeReferenceIn } from "../../thread/models/references";
import { MAX_REFERENCE_CANDIDATES, namedFile, relativeWorkspaceReferenceCandidates } from "./mentions";

/** Which file mentions of a section are looked up. */

/** Code, formulas and the part that still streams: nothing in them is a reference. */
export const UNREFERENCED = "pre, .katex, .shiki, [data-highlighted], .markdown-progressive-tail";

/** What stands alone in bold or in a cell may be a file's name, also with signs that end it in running text. */
export function findNamesAlone(root: ParentNode): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>("strong, td")].filter(({ textContent }) =>
    /\.\w+\s*$/.test(textContent),
  );
}

/** A link, code, a path or the ending of a file. Most texts have none, and needn't be parsed. */
const MAY_MENTION = /<(?:a|code)[ >]|[^<]\/|\\|\.[a-z\d]/i;

export function renderedWorkspaceReferenceCandidates(html: string, directory?: string): string[] {
  if (!globalThis.document || !MAY_MENTION.test(html)) return [];
  const template = document.createElement("template");
  template.innerHTML = html;
  const { content } = template;
  const found = new Set<string>();
  const add = (text: string) => {
    if (found.size < MAX_REFERENCE_CANDIDATES) found.add(text);
  };
  const addFileLike = (text: string) => {
    const mention = namedFile(text, directory);
    if (isFileLikeReferenceIn(directory, mention)) add(mention);
  };
  const removeAll = (selector: string) => {
    for (const element of content.querySelectorAll(selector)) element.remove();
  };

  removeAll(`${UNREFERENCED}, script, style, textarea`);
  for (const link of content.querySelectorAll("a[href]")) addFileLike(link.getAttribute("href") ?? "");
  removeAll("a, button, [data-file-reference]");
  for (const code of content.querySelectorAll("code")) {
    addFileLike(code.textContent);
    code.remove();
  }
  removeAll("img");
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node && found.size < MAX_REFERENCE_CANDIDATES; node = walker.nextNode()) {
    for (const mention of relativeWorkspaceReferenceCandidates(node.nodeValue ?? "", directory)) add(mention);
  }
  for (const name of findNamesAlone(content)) addFileLike(name.textContent);
  return [...found];
}
