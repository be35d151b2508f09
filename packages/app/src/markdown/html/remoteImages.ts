/** Pictures on the web are fetched only when the user wants to see them. */

export const REMOTE_SOURCE = "data-ostrel-remote-image";

/** Servers whose pictures the user has asked for in this window. */
const wantedHosts = new Set<string>();

const hostOf = (address: string): string => {
  const url = URL.parse(address, "https://localhost");
  return url?.host ?? "";
};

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
