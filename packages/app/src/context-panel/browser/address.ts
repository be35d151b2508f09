import { type MessageDescriptor, makeMessageDescriptor } from "../../i18n/translate";

/** Where words that are no address are looked up. */
export const WEB_SEARCH_HOST = "www.bing.com";

const LOOPBACK = /^(?:localhost|127(?:\.\d{1,3}){3}|\[::1\])(?::\d+)?(?:\/|$)/i;

function parseUrl(text: string): URL | undefined {
  return URL.parse(text) ?? undefined;
}

/** What was typed as the address of a page; nothing for a blank text. Words become a search. */
export function normalizeBrowserAddress(text: string): string {
  const entry = text.trim();
  if (entry === "") return "";
  const url = parseUrl(entry);
  if (url?.protocol === "http:" || url?.protocol === "https:") return url.href;
  if (LOOPBACK.test(entry)) return parseUrl(`http://${entry}`)?.href ?? "";
  const named = !/\s/.test(entry) && entry.includes(".") ? parseUrl(`https://${entry}`) : undefined;
  return named?.href ?? `https://${WEB_SEARCH_HOST}/search?q=${encodeURIComponent(entry)}`;
}

/** The title of a page before it has told its own. */
export function browserTitleOfURL(url: string): string | MessageDescriptor {
  if (url.trim() === "") return "";
  return parseUrl(url)?.hostname || makeMessageDescriptor("wb.browser.title");
}

/** Whether a tab that shows one address already shows another: a place within the page makes no difference. */
export function showsAddress(shownUrl: string, wanted: string): boolean {
  if (wanted === "") return false;
  const shown = normalizeBrowserAddress(shownUrl);
  if (shown === wanted) return true;
  return !wanted.includes("#") && shown.includes("#") && shown.slice(0, shown.indexOf("#")) === wanted;
}
