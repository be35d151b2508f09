import { translate } from "../../i18n/translate";

/**
 * A picture with a web address would be fetched as soon as its text is drawn: the author would learn that it is read,
 * and the address can carry away what the text has picked up. So these pictures wait for a click.
 */

export const REMOTE_SOURCE = "data-ostrel-remote-image";
/** Taken off while the picture waits: then its title says what a click does, and it is large enough for one. */
const LATER_ATTRIBUTES = ["title", "style", "width", "height"];
const WAITING = `img[${REMOTE_SOURCE}]:not([src])`;

/** The pictures that the user has asked for, each in its text: a row that comes back into view is drawn anew. */
const wantedImages = new Set<string>();

const OWN_PLACE = "https://own.invalid";

/** The whole address, if it leads to the web. The browser's own reading tells: "https:/a.org" and "\\a.org" do, too. */
export function remoteAddress(address: string): string | undefined {
  const url = URL.parse(address) ?? URL.parse(address, OWN_PLACE);
  return url && /^https?:$/.test(url.protocol) && url.origin !== OWN_PLACE ? url.href : undefined;
}

export function parkImage(image: Element, address: string): void {
  image.setAttribute(REMOTE_SOURCE, address);
  for (const name of LATER_ATTRIBUTES) moveAttribute(image, name, `${REMOTE_SOURCE}-${name}`);
  // The browser shows no alternative text that is set only later.
  image.setAttribute("alt", image.getAttribute("alt") || " ");
}

function moveAttribute(element: Element, from: string, to: string): void {
  const value = element.getAttribute(from);
  element.removeAttribute(from);
  if (value === null) element.removeAttribute(to);
  else element.setAttribute(to, value);
}

const addressOf = (image: Element): string => image.getAttribute(REMOTE_SOURCE) ?? "";
const placeOf = (image: Element, textKey: string): string => `${textKey}\0${addressOf(image)}`;

/** Says at each picture that waits what a click does, and shows those that were asked for in this text. */
export function markWaitingImages(root: Element, textKey: string): void {
  for (const image of root.querySelectorAll<HTMLImageElement>(WAITING)) {
    if (image.alt.trim() === "") image.alt = translate("message.imagePreviewFallback");
    if (wantedImages.has(placeOf(image, textKey))) {
      for (const name of LATER_ATTRIBUTES) moveAttribute(image, `${REMOTE_SOURCE}-${name}`, name);
      image.src = addressOf(image);
    } else {
      image.title = translate("message.showRemoteImage", { host: URL.parse(addressOf(image))?.host ?? "" });
    }
  }
}

/** After a click on a picture that waits: shows all that stand in its text by now. Answers whether there was one. */
export function showWaitingImages(clicked: Element, textKey: string): boolean {
  const image = clicked.closest(WAITING);
  const text = image?.closest(".markdown-progressive") ?? image?.closest(".prose");
  if (!text) return false;
  for (const each of text.querySelectorAll(WAITING)) wantedImages.add(placeOf(each, textKey));
  markWaitingImages(text, textKey);
  return true;
}
