/** Pictures on the web are fetched only when the user wants to see them. */

export const REMOTE_SOURCE = "data-ostrel-remote-image";

/** Servers whose pictures the user has asked for in this window. */
const wantedHosts = new Set<string>();

const hostOf = (address: string): string => URL.parse(address)?.host ?? "";

const OWN_PLACE = "https://own.invalid";

/** The whole address, if it leads to the web. The browser's own reading tells: "https:/a.org" and "\\a.org" do, too. */
export function remoteAddress(address: string): string | undefined {
  const url = URL.parse(address) ?? URL.parse(address, OWN_PLACE);
  return url && /^https?:$/.test(url.protocol) && url.origin !== OWN_PLACE ? url.href : undefined;
}

/** The server of a picture that waits; nothing for any other element. */
export function waitingImageHost(image: Element): string | undefined {
  const address = image.getAttribute(REMOTE_SOURCE);
  return address === null || image.hasAttribute("src") ? undefined : hostOf(address);
}

/** Loads the pictures below the root that come from servers the user has agreed to. */
export function loadWantedImages(root: ParentNode): void {
  for (const image of root.querySelectorAll<HTMLImageElement>(`img[${REMOTE_SOURCE}]:not([src])`)) {
    const address = image.getAttribute(REMOTE_SOURCE) ?? "";
    if (wantedHosts.has(hostOf(address))) image.src = address;
  }
}

export function showImagesFrom(host: string): void {
  wantedHosts.add(host);
  loadWantedImages(document);
}
