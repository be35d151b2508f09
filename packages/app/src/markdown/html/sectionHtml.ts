import { piecesOfSection } from "../sections/split";
import { createHtmlCache } from "./htmlCache";
import { normalizeBlockquoteDisplayMath, segmentsContainMath, splitBareDisplayMathBlocks } from "./math";
import type { MathRenderer } from "./mathRenderer";
import { renderSectionsHtml } from "./render";

/** Longer sections are neither cached nor coloured. */
export const MAX_COLOURED_CHARS = 16_384;

const interactiveCache = createHtmlCache();
const documentCache = createHtmlCache();
const inertCache = createHtmlCache();

export interface SectionSource {
  readonly text: string;
  /** Definition lines of other sections that this one refers to. */
  readonly referenceDefinitions?: string | undefined;
  readonly inert: boolean;
  readonly fetchesFromWeb?: boolean | undefined;
}

export interface SectionHtml {
  /** Sanitised, not coloured yet. */
  readonly html: string;
  readonly length: number;
  /** It shows a fallback until the typesetter is there. */
  readonly lacksMath: boolean;
}

/** The HTML of a section that no longer grows. */
export function buildSectionHtml(source: SectionSource, renderer: MathRenderer | undefined): SectionHtml {
  const { text, referenceDefinitions } = source;
  if (referenceDefinitions || text.includes("]:")) return buildPieceHtml(source, renderer);
  const pieces = piecesOfSection(text).map((piece) => buildPieceHtml({ ...source, text: piece }, renderer));
  return {
    html: pieces.map(({ html }) => html).join(""),
    length: pieces.reduce((sum, { length }) => sum + length, 0),
    lacksMath: pieces.some(({ lacksMath }) => lacksMath),
  };
}

function buildPieceHtml(source: SectionSource, renderer: MathRenderer | undefined): SectionHtml {
  const { text, referenceDefinitions, inert, fetchesFromWeb } = source;
  const whole = referenceDefinitions ? `${text}\n\n${referenceDefinitions}` : text;
  const normalised = normalizeBlockquoteDisplayMath(whole);
  const cache = inert ? inertCache : fetchesFromWeb ? documentCache : interactiveCache;
  const cached = cache.get(normalised);
  if (cached !== undefined) return { html: cached, length: normalised.length, lacksMath: false };
  const segments = splitBareDisplayMathBlocks(normalised);
  const needsMath = segmentsContainMath(segments);
  const lacksMath = needsMath && !renderer;
  const html = renderSectionsHtml(segments, needsMath ? renderer : undefined, inert, fetchesFromWeb);
  if (normalised.length <= MAX_COLOURED_CHARS && !lacksMath) cache.set(normalised, html);
  return { html, length: normalised.length, lacksMath };
}
