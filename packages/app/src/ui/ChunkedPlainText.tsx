import { memo } from "react";

const CHUNK_LENGTH = 4096;

/** Cuts a long text into pieces, but never inside a character that the reader sees as one. */
function splitLongText(text: string): string[] {
  if (text.length <= CHUNK_LENGTH) return [text];
  const chunks: string[] = [];
  let start = 0;
  for (const { index } of new Intl.Segmenter().segment(text)) {
    if (index - start < CHUNK_LENGTH) continue;
    chunks.push(text.slice(start, index));
    start = index;
  }
  chunks.push(text.slice(start));
  return chunks;
}

/** Plain text; a long one stands in pieces, since the browser lays out one huge text node slowly. */
export const ChunkedPlainText = memo(function ChunkedPlainText({ text }: { text: string }) {
  if (text.length <= CHUNK_LENGTH) return text;
  return splitLongText(text).map((chunk, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a piece is its place in the text
    <span key={index}>{chunk}</span>
  ));
});
