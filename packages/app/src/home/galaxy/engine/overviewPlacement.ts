import { compareText } from "../../../util/text";
import { clamp, type GalaxyCluster, HUB_ELLIPSE, isGroupCluster, type Point, roundHundredths } from "./model";

type PlacedShape = Pick<GalaxyCluster, "id" | "manual" | "projectIds" | "rx" | "ry">;

export interface OverviewPlacement {
  /** How much wider than high the picture is. */
  readonly stretch: number;
  readonly aspectRatio: number | undefined;
  readonly ringGap: number;
  readonly clusterGap: number;
  /** 0 to 1 for a text. */
  readonly jitter: (text: string) => number;
}

const TITLE_HALF_WIDTH = 110;
const MAX_RELAXED = 8;
const MAX_PASSES = 24;

const weightOf = ({ rx, ry, projectIds }: PlacedShape) => rx * ry + 4000 * projectIds.length;

/** Groups first by weight: the heavy ones get the best slots. */
const byWeight = (a: PlacedShape, b: PlacedShape) =>
  weightOf(b) - weightOf(a) || b.rx - a.rx || b.ry - a.ry || compareText(a.id, b.id);

/** The angle of each cluster, by index. */
function chooseAngles(shapes: readonly PlacedShape[], { stretch, aspectRatio }: OverviewPlacement): readonly number[] {
  const count = shapes.length;
  const isWide = stretch >= 1;
  const groups = shapes.filter(isGroupCluster);
  const isPair = isWide && count === 2 && groups.length === 2;
  const narrowTurn = count % 4 === 0 ? (Math.PI / count) * clamp((1 - stretch) / 0.3, 0, 1) : 0;
  const phase = isPair ? Math.PI / 2 : narrowTurn;
  const slots = shapes.map((_, k) => -Math.PI / 2 + (2 * Math.PI * k) / count + phase);
  const angles = new Map(shapes.map((shape, index) => [shape, slots[index] ?? 0]));

  if (isWide && groups.length > 0) {
    const free = new Set(slots.keys());
    const take = (shape: PlacedShape, slot: number | undefined) => {
      if (slot === undefined) return;
      free.delete(slot);
      angles.set(shape, slots[slot] ?? 0);
    };
    for (const group of groups.toSorted(byWeight)) {
      const [best] = [...free].sort((a, b) => {
        const [angleA = 0, angleB = 0] = [slots[a], slots[b]];
        return Math.abs(Math.sin(angleA)) - Math.abs(Math.sin(angleB)) || Math.cos(angleA) - Math.cos(angleB) || a - b;
      });
      take(group, best);
    }
    for (const shape of shapes) if (!isGroupCluster(shape)) take(shape, [...free][0]);
  } else if (!isWide && shapes.some(({ rx }) => rx > 140)) {
    const upright = slots.toSorted(
      (a, b) => Math.abs(Math.cos(a)) - Math.abs(Math.cos(b)) || Math.cos(a) - Math.cos(b) || a - b,
    );
    shapes.toSorted(byWeight).forEach((shape, index) => {
      angles.set(shape, upright[index] ?? 0);
    });
  }

  // The heaviest group stands left, or on top of a high picture.
  const [principal] = groups.toSorted(byWeight);
  const isTurned = aspectRatio !== undefined && principal && (count === 1 || stretch === 1);
  const side = (aspectRatio ?? 0) > 1 ? -Math.PI : -Math.PI / 2;
  const turn = isTurned ? side - (angles.get(principal) ?? 0) : 0;
  return shapes.map((shape) => (angles.get(shape) ?? 0) + turn);
}

/** Where each cluster stands, from the hub: as near as it may without touching the hub or another one. */
export function placeClustersAroundHub(shapes: readonly PlacedShape[], placement: OverviewPlacement): readonly Point[] {
  const { stretch, ringGap, clusterGap, jitter } = placement;
  const angles = chooseAngles(shapes, placement);
  const rays = shapes.map((shape, index) => {
    const angle = (angles[index] ?? 0) + (jitter(shape.id) - 0.5) * 0.04;
    const variation = 1 + (jitter(`${shape.id}:radius`) - 0.5) * 0.045;
    const ux = Math.cos(angle);
    const uy = Math.sin(angle);
    return { shape, variation, ux, uy, px: variation * ux, py: variation * uy };
  });
  type Ray = (typeof rays)[number];

  /** A cluster's extent along a direction, in a frame without the stretch. */
  const reach = ({ shape }: Ray, ux: number, uy: number) => {
    const title = isGroupCluster(shape)
      ? (Math.abs(ux) * TITLE_HALF_WIDTH) / stretch + Math.abs(uy) * (shape.ry + 30)
      : 0;
    return Math.max(Math.hypot((shape.rx / stretch) * ux, shape.ry * uy), title);
  };
  const needBetween = (a: Ray, b: Ray, dx: number, dy: number) => {
    const distance = Math.hypot(dx, dy) || 1;
    return reach(a, dx / distance, dy / distance) + reach(b, dx / distance, dy / distance) + clusterGap;
  };

  const radii = rays.map((ray) => {
    const hub = Math.hypot((HUB_ELLIPSE.rx / stretch) * ray.ux, HUB_ELLIPSE.ry * ray.uy);
    let radius = (hub + reach(ray, ray.ux, ray.uy) + ringGap) / ray.variation;
    for (const other of rays) {
      if (other === ray || ray.px * other.px + ray.py * other.py <= 0) continue;
      // Far enough out to keep clear of the line from the hub to the other cluster.
      const across = Math.abs(-ray.px * other.uy + ray.py * other.ux);
      if (across > 0) radius = Math.max(radius, (reach(ray, -other.uy, other.ux) + 16) / across);
    }
    return radius;
  });

  let common = Math.max(0, ...radii);
  rays.forEach((a, k) => {
    for (const b of rays.slice(0, k)) {
      const dx = a.px - b.px;
      const dy = a.py - b.py;
      common = Math.max(common, needBetween(a, b, dx, dy) / (Math.hypot(dx, dy) || 1));
    }
  });

  const relaxPass = (): boolean => {
    let isSettled = true;
    rays.forEach((a, k) => {
      rays.slice(0, k).forEach((b, j) => {
        const [ra = 0, rb = 0] = [radii[k], radii[j]];
        const dx = a.px * ra - b.px * rb;
        const dy = a.py * ra - b.py * rb;
        const distance = Math.hypot(dx, dy);
        const need = needBetween(a, b, dx, dy);
        if (distance + 0.01 >= need) return;
        const factor = need / (distance || 1);
        radii[k] = ra * factor;
        radii[j] = rb * factor;
        isSettled = false;
      });
    });
    return isSettled;
  };
  let hasSettled = false;
  for (let pass = 0; rays.length <= MAX_RELAXED && pass < MAX_PASSES && !hasSettled; pass += 1)
    hasSettled = relaxPass();

  return rays.map(({ px, py }, index) => {
    const radius = hasSettled ? (radii[index] ?? common) : common;
    return { x: roundHundredths(px * radius * stretch), y: roundHundredths(py * radius) };
  });
}
