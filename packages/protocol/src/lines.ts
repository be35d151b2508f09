export type Lines = readonly string[];

/** Lines of the old text and those of the new one that take their place. The ends aren't part of them. */
export interface LineChange {
  readonly oldFrom: number;
  readonly oldTo: number;
  readonly newFrom: number;
  readonly newTo: number;
}

/**
 * The places where two texts differ, in their order. Lines that occur once in both texts separate them, so that a
 * search within each place is quick, however long the texts are.
 */
export function findChangedPlaces(a: Lines, b: Lines): LineChange[] {
  const all = withoutEqualEnds(a, b, { oldFrom: 0, oldTo: a.length, newFrom: 0, newTo: b.length });
  const places: LineChange[] = [];
  let { oldFrom, newFrom } = all;
  for (const [oldTo, newTo] of [...pairUniqueLines(a, b, all), [all.oldTo, all.newTo] as const]) {
    const place = withoutEqualEnds(a, b, { oldFrom, oldTo, newFrom, newTo });
    if (place.oldFrom < place.oldTo || place.newFrom < place.newTo) places.push(place);
    [oldFrom, newFrom] = [oldTo, newTo];
  }
  return places;
}

function withoutEqualEnds(a: Lines, b: Lines, { oldFrom, oldTo, newFrom, newTo }: LineChange): LineChange {
  const isOver = () => oldFrom === oldTo || newFrom === newTo;
  for (; !isOver() && a[oldFrom] === b[newFrom]; oldFrom += 1) newFrom += 1;
  for (; !isOver() && a[oldTo - 1] === b[newTo - 1]; oldTo -= 1) newTo -= 1;
  return { oldFrom, oldTo, newFrom, newTo };
}

interface LinePair {
  readonly places: readonly [number, number];
  readonly previous: LinePair | undefined;
}

/** Lines that occur once on both sides: as many as come in the same order. */
function pairUniqueLines(a: Lines, b: Lines, { oldFrom, oldTo, newFrom, newTo }: LineChange): LinePair["places"][] {
  const newPlaces = findUniqueLines(b, newFrom, newTo);
  /** For each length the sequence that ends first. */
  const sequences: LinePair[] = [];
  for (const [line, oldPlace] of findUniqueLines(a, oldFrom, oldTo, newPlaces)) {
    const newPlace = newPlaces.get(line) ?? REPEATED;
    if (oldPlace === REPEATED || newPlace === REPEATED) continue;
    let [low, high] = [0, sequences.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((sequences[middle]?.places[1] ?? 0) < newPlace) low = middle + 1;
      else high = middle;
    }
    sequences[low] = { places: [oldPlace, newPlace], previous: sequences[low - 1] };
  }
  const pairs: LinePair["places"][] = [];
  for (let pair = sequences.at(-1); pair; pair = pair.previous) pairs.push(pair.places);
  return pairs.reverse();
}

const REPEATED = -1;

/** The index of each line, or `REPEATED`. Lines that `others` lacks are left out. */
function findUniqueLines(lines: Lines, from: number, to: number, others?: ReadonlyMap<string, number>) {
  const places = new Map<string, number>();
  for (let place = from; place < to; place += 1) {
    const line = lines[place] ?? "";
    if (!others || others.has(line)) places.set(line, places.has(line) ? REPEATED : place);
  }
  return places;
}
