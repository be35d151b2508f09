import { diffArrays } from "diff";
import type { DiffHunk } from "./engine";

type Lines = readonly string[];

/** Lines of the old text and those of the new one that take their place. The ends aren't part of them. */
interface LineChange {
  readonly oldFrom: number;
  readonly oldTo: number;
  readonly newFrom: number;
  readonly newTo: number;
}

const CONTEXT_LINES = 3;
/** The search takes time by the square of the lines that differ. With more than these, one change stands for all. */
const MAX_SEARCHED_LINES = 400;

/** Marks a last line that has no line break, since it differs from one that has. */
const NO_BREAK = "\n";

/** The hunks between two texts, as in a unified diff. */
export function diffLines(before: string, after: string): DiffHunk[] {
  const [a, b] = [splitLines(before), splitLines(after)];
  const hunks: [LineChange, ...LineChange[]][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const change of findChangedPlaces(a, b).flatMap((place) => searchChanges(a, b, place))) {
    if (change.oldFrom - end <= 2 * CONTEXT_LINES) hunks.at(-1)?.push(change);
    else hunks.push([change]);
    end = change.oldTo;
  }
  return hunks.map((changes) => makeHunk(a, b, changes));
}

function splitLines(text: string): Lines {
  const lines = text.split("\n");
  const rest = lines.pop();
  return rest ? [...lines, rest + NO_BREAK] : lines;
}

function searchChanges(a: Lines, b: Lines, place: LineChange): LineChange[] {
  let { oldFrom, newFrom } = place;
  const [old, next] = [a.slice(oldFrom, place.oldTo), b.slice(newFrom, place.newTo)];
  const isOneSided = old.length === 0 || next.length === 0;
  const found = isOneSided ? undefined : diffArrays(old, next, { maxEditLength: MAX_SEARCHED_LINES });
  return (
    found?.flatMap(({ added, removed, count }) => {
      const start = { oldFrom, newFrom };
      if (!added) oldFrom += count;
      if (!removed) newFrom += count;
      return added || removed ? { ...start, oldTo: oldFrom, newTo: newFrom } : [];
    }) ?? [place]
  );
}

function makeHunk(a: Lines, b: Lines, changes: readonly [LineChange, ...LineChange[]]): DiffHunk {
  const [first] = changes;
  const last = changes.at(-1) ?? first;
  const before = Math.min(CONTEXT_LINES, first.oldFrom);
  const after = Math.min(CONTEXT_LINES, a.length - last.oldTo);
  const lines: string[] = [];
  const add = (prefix: string, part: Lines) => {
    for (const line of part) {
      if (line.endsWith(NO_BREAK)) lines.push(prefix + line.slice(0, -1), "\\ No newline at end of file");
      else lines.push(prefix + line);
    }
  };
  let place = first.oldFrom - before;
  for (const { oldFrom, oldTo, newFrom, newTo } of changes) {
    add(" ", a.slice(place, oldFrom));
    add("-", a.slice(oldFrom, oldTo));
    add("+", b.slice(newFrom, newTo));
    place = oldTo;
  }
  add(" ", a.slice(place, place + after));
  const oldLines = last.oldTo + after - first.oldFrom + before;
  const newLines = last.newTo + after - first.newFrom + before;
  // An empty text has no first line.
  const oldStart = first.oldFrom - before + Math.min(1, oldLines);
  const newStart = first.newFrom - before + Math.min(1, newLines);
  return { oldStart, oldLines, newStart, newLines, lines };
}

/**
 * The places where two texts differ, in their order. Lines that occur once in both texts separate them, so that a
 * search within each place is quick, however long the texts are.
 */
function findChangedPlaces(a: Lines, b: Lines): LineChange[] {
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
