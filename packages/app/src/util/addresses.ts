import { ASIAN } from "./text";

/**
 * A web address in running text, which may go on right behind it: in copied addresses Asian signs are encoded. It doesn't
 * run across the middle of a Markdown link, whose text is often an address too.
 */
const ADDRESS = new RegExp(String.raw`https?://(?:(?!\]\()[^\s<>"'\x60“”‘’…—${ASIAN}\p{ExtPict}])+`, "giu");

/** The web addresses in a text, each with where it begins. */
export function findAddresses(text: string): { readonly start: number; readonly address: string }[] {
  return Array.from(text.matchAll(ADDRESS), ({ 0: run, index }) => ({ start: index, address: trimMarks(run) }));
}

const OPENING: Readonly<Record<string, string>> = { ")": "(", "]": "[", "}": "{" };

/** The address without the marks of the sentence around it. A bracket that was opened in it belongs to it. */
function trimMarks(address: string): string {
  const count = (sign = "") => address.split(sign).length;
  const unopened = new Map(Object.entries(OPENING).map(([close, open]) => [close, count(close) - count(open)]));
  let end = address.length;
  for (; end > 0; end -= 1) {
    const last = address.charAt(end - 1);
    const left = unopened.get(last);
    if (left === undefined ? !",.;:!?*([{".includes(last) : left <= 0) break;
    if (left !== undefined) unopened.set(last, left - 1);
  }
  return address.slice(0, end);
}
