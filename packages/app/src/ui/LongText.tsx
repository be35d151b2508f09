import { memo, type ReactNode } from "react";
import "./LongText.css";

/** Lines that are laid out together. The style sheet counts on it. */
const PIECE_LINES = 400;

function cutLines(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  let lines = 0;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) {
    lines += 1;
    if (lines % PIECE_LINES > 0) continue;
    pieces.push(text.slice(start, at));
    start = at + 1;
  }
  return [...pieces, text.slice(start)];
}

const asText = (piece: string): ReactNode => piece;

/** What stands in a `pre`: of a long text only the pieces near the shown part are laid out. */
export const LongText = memo(function LongText(props: {
  readonly text: string;
  /** Draws some whole lines. */
  readonly renderPiece?: (piece: string) => ReactNode;
}) {
  const { text, renderPiece = asText } = props;
  const pieces = cutLines(text);
  if (pieces.length === 1) return renderPiece(text);
  return pieces.map((piece, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a piece is its place in the text
    <span key={index} className="text-piece">
      {renderPiece(piece)}
      {index < pieces.length - 1 && "\n"}
    </span>
  ));
});
