/** A small page of the host's own as an address. `html` is the whole document, every value in it escaped. */
export function dataPage(html: string): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}
