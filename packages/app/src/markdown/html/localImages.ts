import { parseHtml } from "../dom/openEnd";
import { REMOTE_SOURCE } from "./remoteImages";

/** The page itself can read no file. So in an answer a picture of the workspace is a link, which opens it. */
export function linkLocalImages(html: string): string {
  if (!html.includes("<img")) return html;
  const content = parseHtml(html);
  for (const image of content.querySelectorAll("img")) {
    const source = image.getAttribute("src");
    if (image.hasAttribute(REMOTE_SOURCE) || /^\s*(?:data|blob):/i.test(source ?? "")) continue;
    const name = image.alt || (source ?? "");
    if (source === null || image.closest("a")) {
      image.replaceWith(name);
      continue;
    }
    const link = document.createElement("a");
    link.setAttribute("href", source);
    link.textContent = name;
    image.replaceWith(link);
  }
  const holder = document.createElement("div");
  holder.append(content);
  return holder.innerHTML;
}
