/*
 * Finds places for clusters on a page by a beam search over hashed sample spots. `searchStage`
 * derives one working scale, then takes the placements in turn: it samples spots for each, drops
 * those that hit the brand or an obstacle, and adds the rest to the pictures kept so far wherever
 * they clear the earlier choices. Boxes are in layout units from the hub, while most scores are in
 * screen pixels; the frame's scale and origin join the two. Choice n belongs to placement n
 * throughout. Finally a few good pictures are laid out in full, and the one with the largest
 * fitting scale wins.
 */
import { stageFitScale } from "./camera";
import { clusterExtents, hashToUnit, moveCluster } from "./geometry";
import type { ClusterPlacement } from "./members";
import { type GalaxyLayout, type GalaxyStage, isGroupCluster, PLANET_LABEL_GAP, type Point, type Rect } from "./model";

/** Half extents around a centre, from the hub. */
export interface PlacedBox extends Point {
  readonly rx: number;
  readonly ry: number;
}

/**
 * Spots tried per cluster, before colliding ones are dropped. A step scores up to this many spots
 * for each of the `BEAM_WIDTH` pictures, so the two numbers multiply.
 */
const CANDIDATES = 768;
const BEAM_WIDTH = 32;
const FINALISTS = 4;
const GAP_PX = 16;

/** One possible place of a cluster. */
interface StageCandidate extends PlacedBox {
  readonly id: string;
  /** On the screen. */
  readonly px: number;
  readonly py: number;
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
  /** How near it comes to the page's panels. */
  readonly mass: number;
  /** Seen from the hub. */
  readonly angle: number;
  /** How far it reaches into the edge of the stage. */
  readonly edge: number;
  /** How far it is from the distance to the hub that a hash gives it, so that the clusters don't stand in a ring. */
  readonly organic: number;
}

/**
 * Running totals of a partial picture. Bounds and the sums of centres are in screen pixels.
 * Keeping them means that a further cluster adds only its own terms and those of its pairs.
 */
interface StageStats {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
  readonly x: number;
  readonly y: number;
  readonly separation: number;
  readonly route: number;
  readonly mass: number;
  readonly edge: number;
  readonly organic: number;
}

/**
 * `choices` follows the order of the placements. Many longer pictures share the same candidate
 * objects, so an extension copies the list and leaves the old one alone.
 */
interface StagePartial {
  readonly choices: readonly StageCandidate[];
  readonly stats: StageStats;
  readonly score: number;
}

/**
 * The infinite bounds make the first cluster's own sides win every `min` and `max`; zeros would
 * pull the page's corner into the covered area.
 */
const EMPTY: StagePartial = {
  choices: [],
  score: 0,
  stats: {
    left: Number.POSITIVE_INFINITY,
    right: Number.NEGATIVE_INFINITY,
    top: Number.POSITIVE_INFINITY,
    bottom: Number.NEGATIVE_INFINITY,
    ...{ x: 0, y: 0, separation: 0, route: 0, mass: 0, edge: 0, organic: 0 },
  },
};

/**
 * How each candidate of the next cluster gets on with one that is already placed. Kept, since the search asks again and
 * again.
 */
interface PairCache {
  /**
   * All three arrays are indexed by the position in the candidate list of the current step, so a
   * cache is of no use for another step's list.
   */
  readonly conflicts: Uint8Array;
  readonly separation: Float64Array;
  readonly route: Float64Array;
}

interface StageFrame {
  readonly stage: GalaxyStage;
  readonly scale: number;
  /** The hub on the screen. */
  readonly origin: Point;
  readonly gap: number;
  readonly brand: PlacedBox;
  readonly obstacles: readonly PlacedBox[];
}

function createFrame(placements: readonly ClusterPlacement[], stage: GalaxyStage): StageFrame {
  const { width, height, target, brand } = stage;
  // Full boxes of all clusters, 4 * rx * ry each, are to fill 34% of the stage. On 1000 by 800
  // that is 272000; clusters with 1088000 in total get sqrt(0.25) = 0.5. With no clusters the
  // division gives infinity and the cap of 1.15 applies.
  const area = placements.reduce((sum, { cluster }) => sum + 4 * cluster.rx * cluster.ry, 0);
  const scale = Math.min(1.15, Math.sqrt((width * height * 0.34) / area));
  // `target` is where the centre of the brand lands, not the hub itself. The hub's place follows
  // by taking off the brand's offset from it.
  const origin = { x: target.x - brand.x - brand.width / 2, y: target.y - brand.y - brand.height / 2 };
  const toLayout = (rect: Rect): PlacedBox => ({
    x: (rect.x + rect.width / 2 - origin.x) / scale,
    y: (rect.y + rect.height / 2 - origin.y) / scale,
    rx: rect.width / (2 * scale),
    ry: rect.height / (2 * scale),
  });
  // Everything but `origin` and the stage itself is in layout units here. The brand is given from
  // the hub, so it is first shifted to the screen to go through the same conversion as the
  // obstacles.
  return {
    stage,
    scale,
    origin,
    gap: GAP_PX / scale,
    brand: toLayout({ ...brand, x: origin.x + brand.x, y: origin.y + brand.y }),
    obstacles: stage.obstacles.map(toLayout),
  };
}

/**
 * Boxes collide only when they are too close on both axes. The comparison is strict, so boxes
 * exactly `gap` apart are allowed.
 */
const isConflict = (a: PlacedBox, b: PlacedBox, gap: number) =>
  Math.abs(a.x - b.x) < a.rx + b.rx + gap && Math.abs(a.y - b.y) < a.ry + b.ry + gap;

function stageBox({ cluster, nodes }: ClusterPlacement, scale: number): { readonly rx: number; readonly ry: number } {
  if (isGroupCluster(cluster)) {
    const { rx, ry } = clusterExtents(cluster);
    // Label sizes are in pixels and must be divided by the scale. A label of 20 characters counts
    // as 180 pixels, which at scale 0.5 is a half width of 180 layout units.
    return { rx: Math.max(rx, (7 * cluster.label.length + 40) / (2 * scale)), ry: ry + 30 / scale };
  }
  // The leading 70 and 0 also keep the result finite when there are no nodes, since `Math.max` of
  // nothing is minus infinity.
  return {
    rx: Math.max(70, ...nodes.map(({ labelWidth }) => labelWidth / 2)),
    ry: Math.max(0, ...nodes.map(({ r }) => r)) + PLANET_LABEL_GAP + 28 / scale,
  };
}

function listCandidates(placement: ClusterPlacement, frame: StageFrame): readonly StageCandidate[] {
  const { stage, scale, origin, gap, brand, obstacles } = frame;
  const { width, height, target } = stage;
  const { id } = placement.cluster;
  const size = stageBox(placement, scale);
  const depth = 0.32 + 0.5 * hashToUnit(`depth:${id}`);
  const candidates: StageCandidate[] = [];
  for (let k = 0; k < CANDIDATES; k += 1) {
    // The keys hold only the id and the counter, so a cluster gets the same relative spots on each
    // run, whatever the other clusters are.
    const px = hashToUnit(`stage-x:${id}:${k}`) * width;
    const py = hashToUnit(`stage-y:${id}:${k}`) * height;
    const box = { ...size, x: (px - origin.x) / scale, y: (py - origin.y) / scale };
    // Reaching over the edge of the page is no reason to drop a spot; that only costs score,
    // through `edge`.
    if ([brand, ...obstacles].some((each) => isConflict(box, each, gap))) continue;
    const sides = {
      left: px - size.rx * scale,
      right: px + size.rx * scale,
      top: py - size.ry * scale,
      bottom: py + size.ry * scale,
    };
    // Each obstacle adds 1 when touched and less with distance in pixels: 90 pixels away gives
    // 0.5, 270 gives 0.25. Distance counts from side to side, not between centres.
    const mass = obstacles.reduce((sum, obstacle) => {
      const gx = Math.max(0, Math.abs(box.x - obstacle.x) - box.rx - obstacle.rx);
      const gy = Math.max(0, Math.abs(box.y - obstacle.y) - box.ry - obstacle.ry);
      return sum + 1 / (1 + (Math.hypot(gx, gy) * scale) / 90);
    }, 0);
    // Measured in halves of the shorter side, so that `depth` means the same on pages of any size.
    const distance = Math.hypot(px - target.x, py - target.y) / Math.max(1, Math.min(width, height) / 2);
    // `edge` grows once the nearest side is within 42 pixels: 10 pixels of margin give 32, and 8
    // pixels beyond the page give 50.
    candidates.push({
      ...box,
      ...sides,
      id,
      px,
      py,
      mass,
      angle: Math.atan2(py - target.y, px - target.x),
      edge: Math.max(0, 42 - Math.min(sides.left, width - sides.right, sides.top, height - sides.bottom)),
      organic: Math.abs(distance - depth),
    });
  }
  return candidates;
}

function createPairCache(earlier: StageCandidate, next: readonly StageCandidate[], frame: StageFrame): PairCache {
  const cache = {
    conflicts: new Uint8Array(next.length),
    separation: new Float64Array(next.length),
    route: new Float64Array(next.length),
  };
  next.forEach((candidate, index) => {
    cache.conflicts[index] = isConflict(earlier, candidate, frame.gap) ? 1 : 0;
    const turn = Math.abs(earlier.angle - candidate.angle);
    // Angles jump from pi to minus pi on the left, so the shorter way round counts. Directions
    // 0.26 radians apart cost 0.2 squared, or 0.04; from 0.46 on they cost nothing.
    const apart = Math.min(turn, 2 * Math.PI - turn);
    cache.separation[index] = Math.max(0, 0.46 - apart) ** 2;
    // Centres closer than 150 pixels on the screen cost in proportion: 75 pixels give 0.5.
    const distance = frame.scale * Math.hypot(earlier.x - candidate.x, earlier.y - candidate.y);
    cache.route[index] = Math.max(0, 150 - distance) / 150;
  });
  return cache;
}

/** The picture with one more cluster; the lower the score, the better it sits on the stage. */
function scoreStageChoice(
  { stats, choices }: StagePartial,
  candidate: StageCandidate,
  pairs: readonly PairCache[],
  index: number,
  { width, height, target }: GalaxyStage,
): Pick<StagePartial, "stats" | "score"> {
  // Pair costs are added once, when the later of the two clusters comes in. `pairs` must therefore
  // hold one cache for each choice already in the picture.
  let { separation, route } = stats;
  for (const pair of pairs) {
    separation += pair.separation[index] ?? 0;
    route += pair.route[index] ?? 0;
  }
  const next: StageStats = {
    left: Math.min(stats.left, candidate.left),
    right: Math.max(stats.right, candidate.right),
    top: Math.min(stats.top, candidate.top),
    bottom: Math.max(stats.bottom, candidate.bottom),
    x: stats.x + candidate.px,
    y: stats.y + candidate.py,
    separation,
    route,
    mass: stats.mass + candidate.mass,
    edge: stats.edge + candidate.edge,
    organic: stats.organic + candidate.organic,
  };
  const count = choices.length + 1;
  // How far the mean of all centres is from the target, as a share of the page. On a width of
  // 1000, a mean 100 pixels to the side gives 0.1, which adds 21 to the score.
  const spread = Math.hypot(
    (next.x / count - target.x) / Math.max(1, width),
    (next.y / count - target.y) / Math.max(1, height),
  );
  // The share of the page inside the common bounds. It raises the score, so of two otherwise equal
  // pictures the more compact one wins.
  const coverage = ((next.right - next.left) * (next.bottom - next.top)) / Math.max(1, width * height);
  const score =
    210 * spread + 95 * coverage + 90 * separation + 18 * route + 16 * next.mass + 3 * next.edge + 24 * next.organic;
  return { stats: next, score };
}

/** Puts an item behind all that aren't worse; the list keeps its length. */
function insertByScore(list: StagePartial[], item: StagePartial, limit: number): void {
  // The list must already be sorted by rising score. Stepping past equal scores keeps the earlier
  // of two equals in front, and the item popped from an overfull list is the worst.
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((list[middle]?.score ?? 0) <= item.score) low = middle + 1;
    else high = middle;
  }
  list.splice(low, 0, item);
  if (list.length > limit) list.pop();
}

/**
 * A score equal to the last one of a full list is refused, as `insertByScore` would put it at the
 * end and drop it at once.
 */
const isWorthKeeping = (list: readonly StagePartial[], score: number, limit: number) =>
  list.length < limit || score < (list[limit - 1]?.score ?? 0);

/** On which side of the hub each cluster stands: pictures with the same one look alike. */
function signatureOf({ choices }: StagePartial, { target }: GalaxyStage): string {
  return choices
    .map(({ px, py }) => {
      const [dx, dy] = [px - target.x, py - target.y];
      // On a tie between the axes the vertical one decides, and a centre exactly on the target
      // counts as "below".
      if (Math.abs(dx) > Math.abs(dy)) return dx < 0 ? "left" : "right";
      return dy < 0 ? "above" : "below";
    })
    .join(":");
}

/** Keeps the best picture of each kind. */
function offerFinalist(finalists: StagePartial[], partial: StagePartial, stage: GalaxyStage): void {
  const signature = signatureOf(partial, stage);
  const same = finalists.findIndex((each) => signatureOf(each, stage) === signature);
  if (same >= 0) {
    // The worse twin is taken out before the insertion, so that it doesn't take one of the few
    // places from a picture of another kind.
    if ((finalists[same]?.score ?? 0) <= partial.score) return;
    finalists.splice(same, 1);
  }
  insertByScore(finalists, partial, FINALISTS);
}

/**
 * Finds a place for every cluster, so that the whole galaxy is as large and as well spread as the page allows. Nothing
 * when the page has no room for all.
 */
export function searchStage(
  layout: GalaxyLayout,
  placements: readonly ClusterPlacement[],
  stage: GalaxyStage,
): ReadonlyMap<string, PlacedBox> | undefined {
  const frame = createFrame(placements, stage);
  const finalists: StagePartial[] = [];
  let beam: StagePartial[] = [EMPTY];
  for (const [step, placement] of placements.entries()) {
    const isLast = step === placements.length - 1;
    const candidates = listCandidates(placement, frame);
    const caches = new Map<StageCandidate, PairCache>();
    // Pictures in the beam often share earlier choices, and these are the same objects, so
    // identity serves as the key. The map is made anew for each cluster because its indices refer
    // to `candidates`.
    const cacheOf = (earlier: StageCandidate) => {
      const known = caches.get(earlier) ?? createPairCache(earlier, candidates, frame);
      caches.set(earlier, known);
      return known;
    };
    const next: StagePartial[] = [];
    for (const partial of beam) {
      const pairs = partial.choices.map(cacheOf);
      candidates.forEach((candidate, index) => {
        if (pairs.some(({ conflicts }) => conflicts[index] === 1)) return;
        const scored = scoreStageChoice(partial, candidate, pairs, index, stage);
        const isKept = isWorthKeeping(next, scored.score, BEAM_WIDTH);
        // Finalists are gathered apart from the beam, because 32 good pictures may all be of one
        // kind and crowd out the others.
        const isFinalist = isLast && isWorthKeeping(finalists, scored.score, FINALISTS);
        if (!isKept && !isFinalist) return;
        const extended = { ...scored, choices: [...partial.choices, candidate] };
        if (isKept) insertByScore(next, extended, BEAM_WIDTH);
        if (isFinalist) offerFinalist(finalists, extended, stage);
      });
    }
    // No kept picture could take this cluster. The search doesn't go back to earlier clusters, so
    // it ends here.
    if (next.length === 0) return undefined;
    beam = next;
  }
  const best = chooseLargest(layout, placements, beam, finalists, stage);
  return best && new Map(best.choices.map((choice) => [choice.id, choice]));
}

/** Of the best pictures, the one that can be shown largest. */
function chooseLargest(
  layout: GalaxyLayout,
  placements: readonly ClusterPlacement[],
  beam: readonly StagePartial[],
  finalists: readonly StagePartial[],
  stage: GalaxyStage,
): StagePartial | undefined {
  const bySignature = new Map<string, StagePartial>();
  for (const partial of [...beam, ...finalists].sort((a, b) => a.score - b.score)) {
    const signature = signatureOf(partial, stage);
    if (!bySignature.has(signature)) bySignature.set(signature, partial);
  }
  // A picture can come from both lists; the set holds it once, which spares a second layout.
  const picks = new Set([...beam.slice(0, FINALISTS), ...[...bySignature.values()].slice(0, FINALISTS)]);
  let best = beam[0];
  let bestScale = 0;
  for (const pick of picks) {
    const scale = stageFitScale(layoutOf(layout, placements, pick), stage);
    // A later pick must be larger by more than rounding noise, otherwise the earlier one stays. If
    // no pick has a usable scale, the best score wins.
    if (scale <= bestScale + 0.000001) continue;
    best = pick;
    bestScale = scale;
  }
  return best;
}

function layoutOf(
  layout: GalaxyLayout,
  placements: readonly ClusterPlacement[],
  { choices }: StagePartial,
): GalaxyLayout {
  const placed = placements.map(({ cluster, nodes }, index) => {
    const choice = choices[index];
    const extents = clusterExtents(cluster);
    // A displacement, not a place: it carries the centre of the cluster's extents to the chosen
    // spot, and the nodes move by the same amount.
    const at = {
      x: layout.hub.x + (choice?.x ?? 0) - extents.x,
      y: layout.hub.y + (choice?.y ?? 0) - extents.y,
    };
    return {
      cluster: moveCluster(cluster, at),
      nodes: nodes.map((node) => ({ ...node, x: node.x + at.x, y: node.y + at.y })),
    };
  });
  return {
    ...layout,
    clusters: placed.map(({ cluster }) => cluster),
    nodes: placed.flatMap(({ nodes }) => nodes),
  };
}
