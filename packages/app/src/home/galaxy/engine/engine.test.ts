import { describe, expect, it } from "vitest";
import { processorTimeOf } from "../../../../test/processorTime";
import { EMPTY_PROJECT_GALAXY, type ProjectGalaxyDocument } from "../../../state/projectGroups";
import { runGalaxyArrange } from "./arrange";
import { arrangeGalaxy } from "./arrangement";
import {
  createFrameBatcher,
  fitGalaxyCamera,
  fitGalaxyToStage,
  revealShift,
  wheelZoomFactor,
  zoomCameraAt,
} from "./camera";
import { buildGalaxyOverview, focusClusterShape, groupProjectsIntoClusters } from "./clusters";
import { foldGroups, gatherOnStage } from "./gathering";
import {
  clusterLabelShape,
  fnvToUnit,
  hashToUnit,
  labelHeightsAt,
  nodeLabelBox,
  planetFamilyFor,
  shapesOverlap,
} from "./geometry";
import { hexRingOffsets, projectPlanetRadius } from "./members";
import { type GalaxyLayout, type GalaxyStage, isGroupCluster, type LayoutProject, MIN_FIT_SCALE } from "./model";
import { routeRelationPaths } from "./routing";
import { settleGalaxyLayout } from "./settling";
import { spokeAtHub } from "./spokes";
import { displayGalaxyAt } from "./zoomed";

const project = (id: string, parentId?: string): LayoutProject => ({ id, label: id, parentId });
const GALAXY: ProjectGalaxyDocument = {
  version: 1,
  groups: [
    { id: "tide", name: "Tide services" },
    { id: "empty", name: "Empty" },
  ],
  assignments: { "/w/a": "tide", "/w/b": "tide", "/w/c": "tide", "/w/d": "tide", "/w/e": "tide", "/w/x": "gone" },
};
const PROJECTS = [
  ...["a", "b", "c", "d", "e", "x", "y", "z"].map((name) => project(`/w/${name}`)),
  project("/atlas"),
  project("/atlas/cli", "/atlas"),
  project("/atlas/docs", "/atlas"),
];
const NOW = Date.UTC(2026, 5, 16);
const DAY = 86_400_000;

function overlaps(layout: GalaxyLayout): string[] {
  const found: string[] = [];
  const check = (what: string, shapes: readonly (readonly [string, ReturnType<typeof nodeLabelBox>])[]) => {
    shapes.forEach(([a, shapeA], index) => {
      for (const [b, shapeB] of shapes.slice(index + 1)) {
        if (shapesOverlap(shapeA, shapeB, 0)) found.push(`${what}: ${a} and ${b}`);
      }
    });
  };
  check(
    "planets",
    layout.nodes.map((node) => [node.id, nodeLabelBox(node)]),
  );
  check(
    "clusters",
    layout.clusters.map((cluster) => [cluster.id, clusterLabelShape(layout, cluster, 1)]),
  );
  return found;
}

it("draws seeded numbers from texts", () => {
  expect(fnvToUnit("abc")).toBe(0.10265976446680725);
  expect(hashToUnit("abc")).toBe(0.5401471871882677);
  expect(hashToUnit("")).toBe(1947474976 / 2 ** 32);
  expect(planetFamilyFor("abc")).toBe(3);
});

describe("clusters", () => {
  it("gathers groups and families of directories", () => {
    const seeds = groupProjectsIntoClusters([...PROJECTS, project("/w/a", "/w")], GALAXY);
    expect(seeds.map(({ id, projectIds }) => [id, projectIds.length])).toEqual([
      ["auto:/atlas", 3],
      ["auto:/w/x", 1],
      ["auto:/w/y", 1],
      ["auto:/w/z", 1],
      ["group:empty", 0],
      ["group:tide", 5],
    ]);
  });

  it("breaks a circle of parents at its smallest id", () => {
    const circle = [project("c", "a"), project("a", "b"), project("b", "c"), project("d", "c")];
    expect(groupProjectsIntoClusters(circle, EMPTY_PROJECT_GALAXY)).toEqual([
      { id: "auto:a", label: "a", manual: false, projectIds: ["a", "b", "c", "d"] },
    ]);
  });

  it("lays out an overview in which nothing overlaps", () => {
    const layout = buildGalaxyOverview(PROJECTS, GALAXY, { aspectRatio: 1.3 });
    expect(overlaps(layout)).toEqual([]);
    expect(layout.clusters.find(({ id }) => id === "group:tide")).toMatchObject({ collapsedCount: 1 });
    expect(buildGalaxyOverview([], EMPTY_PROJECT_GALAXY)).toMatchObject({ width: 1000, height: 760, clusters: [] });
  });

  it("shows all members of one cluster", () => {
    const members = Array.from({ length: 40 }, (_, index) => `p${index}`);
    const shape = focusClusterShape({ id: "group:g", label: "g", manual: true, projectIds: members }, 34);
    expect(shape.positions).toHaveLength(40);
    const layout = buildGalaxyOverview(PROJECTS, GALAXY, { focusClusterId: "group:tide" });
    expect(layout.nodes).toHaveLength(5);
    expect(layout.edges).toEqual([]);
  });
});

it("sizes planets by their last use", () => {
  const usage = new Map([
    ["now", { last: NOW }],
    ["old", { last: NOW - 14 * DAY }],
    ["future", { last: NOW + 1 }],
  ]);
  const r = (id: string, sizeByOpened?: boolean) => projectPlanetRadius(id, usage, NOW, { sizeByOpened }).r;
  expect([r("now"), r("old"), r("future"), r("never"), r("now", false)]).toEqual([32, 25.5, 23, 23, 26]);
  const [centre, second, third] = hexRingOffsets(3, 150, 108);
  expect(centre).toEqual({ x: 0, y: 0 });
  expect(Math.abs(second?.x ?? 0)).toBeGreaterThanOrEqual(150);
  expect(third?.x).toBeCloseTo(-(second?.x ?? 0));
});

describe("arrangement", () => {
  const base = buildGalaxyOverview(PROJECTS, GALAXY, { aspectRatio: 1.3 });
  const stage: GalaxyStage = {
    width: 1150,
    height: 850,
    target: { x: 500, y: 400 },
    brand: { x: -80, y: -80, width: 160, height: 200 },
    obstacles: [{ x: 900, y: 0, width: 250, height: 330 }],
    labels: new Map(),
  };

  it("is the same each time and leaves the given layout alone", () => {
    const before = JSON.stringify(base);
    const first = arrangeGalaxy(base, { aspectRatio: 1.3 }, undefined, NOW);
    expect(arrangeGalaxy(base, { aspectRatio: 1.3 }, undefined, NOW)).toEqual(first);
    expect(JSON.stringify(base)).toBe(before);
    expect(overlaps(first)).toEqual([]);
    expect(first.nodes).toHaveLength(11);
  });

  it("fits the whole galaxy between the page's panels", () => {
    const { layout, fitScale } = runGalaxyArrange({
      layout: base,
      size: stage,
      options: { stage, aspectRatio: stage.width / stage.height },
      usage: new Map(),
      now: NOW,
    });
    expect(fitScale).toBeGreaterThan(0.5);
    expect(fitGalaxyToStage(layout, stage)?.scale).toBe(fitScale);
  });

  it("places everything all the same when the panels cover the page", () => {
    const covered = { ...stage, obstacles: [{ x: -500, y: -500, width: 3000, height: 3000 }] };
    const layout = arrangeGalaxy(base, { stage: covered }, undefined, NOW);
    expect(layout.nodes).toHaveLength(11);
    expect(overlaps(layout)).toEqual([]);
  });

  it.each([60, 300])("lays out %i projects apart, and shows them at a size that can be read", (count) => {
    const many = Array.from({ length: count }, (_, index) => project(`/m/${index}`));
    const overview = buildGalaxyOverview(many, EMPTY_PROJECT_GALAXY, { aspectRatio: 1.3 });
    let layout = overview;
    let scale = 0;
    const took = processorTimeOf(() => {
      layout = arrangeGalaxy(overview, { draft: true, aspectRatio: 1.3 }, undefined, NOW);
      scale = fitGalaxyCamera(layout, stage, stage.labels, { stage }).scale;
    });
    // It was eleven seconds once.
    expect(took).toBeLessThan(4_000);
    expect(scale).toBe(MIN_FIT_SCALE);
    expect(overlaps(layout)).toEqual([]);
  });

  const stageOf = (width: number, height: number): GalaxyStage => ({
    ...{ width, height, labels: new Map(), brand: { x: -94, y: -60, width: 188, height: 204 } },
    target: { x: width / 2, y: height / 2 - 27 },
    obstacles: [
      { x: width - 300, y: -50, width: 280, height: 90 },
      { x: 20, y: height - 54, width: 480, height: 40 },
    ],
  });
  const drawn = (count: number, galaxy = EMPTY_PROJECT_GALAXY) => {
    const many = Array.from({ length: count }, (_, index) => project(`/m/${index}`));
    const overview = buildGalaxyOverview(many, galaxy, { aspectRatio: 1.4 });
    return arrangeGalaxy(overview, { draft: true, aspectRatio: 1.4 }, undefined, NOW);
  };

  it.each([
    [12, 748, 534],
    [40, 748, 534],
    [60, 888, 654],
  ])("shows all of %i projects in a window of %i by %i", (count, width, height) => {
    const small = stageOf(width, height);
    const gathered = gatherOnStage(drawn(count), small);
    expect(fitGalaxyToStage(gathered, small)?.scale).toBeGreaterThanOrEqual(MIN_FIT_SCALE);
    expect(overlaps(gathered)).toEqual([]);
  });

  it("shows four planets of a large group only where the page has no room for all", () => {
    const groups = ["a", "b", "c"].map((id) => ({ id, name: id }));
    const assignments = Object.fromEntries(
      Array.from({ length: 30 }, (_, index) => [`/m/${index}`, "abc"[index % 3] ?? ""]),
    );
    const layout = drawn(40, { version: 1, groups, assignments });
    const counts = (width: number, height: number) => {
      const stage = stageOf(width, height);
      const shown = foldGroups(gatherOnStage(layout, stage));
      expect(overlaps(shown)).toEqual([]);
      expect(fitGalaxyToStage(shown, stage)?.scale).toBeGreaterThanOrEqual(MIN_FIT_SCALE);
      return [shown.nodes.length, ...shown.clusters.filter(isGroupCluster).map((each) => each.collapsedCount)];
    };
    expect(counts(1600, 1000)).toEqual([40, 0, 0, 0]);
    expect(counts(888, 600)).toEqual([22, 6, 6, 6]);
  });

  it("moves a focused planet out from under the panels", () => {
    const panel = { x: 800, y: 0, width: 300, height: 250 };
    const view = { width: 1100, height: 700 };
    const shiftOf = (x: number, y: number) => revealShift({ x, y, width: 90, height: 70 }, view, [panel]);
    expect(shiftOf(300, 300)).toEqual({ x: 0, y: 0 });
    expect(shiftOf(-40, 300)).toEqual({ x: 56, y: 0 });
    expect(shiftOf(820, 100)).toEqual({ x: -126, y: 0 });
    expect(shiftOf(980, 200)).toEqual({ x: 0, y: 66 });
  });

  it("draws a straight line to a planet at the hub, whatever stands beside it", () => {
    const layout = arrangeGalaxy(base, {}, undefined, NOW);
    const { hub } = layout;
    const place = (id: string) =>
      id === "/w/x" ? { x: hub.x + 170, y: hub.y } : id === "/w/y" ? { x: hub.x + 110, y: hub.y - 90 } : {};
    const near: GalaxyLayout = {
      ...layout,
      nodes: layout.nodes.map((node) => ({ ...node, ...place(node.id) })),
      clusters: layout.clusters.map((cluster) => ({ ...cluster, ...place(cluster.id.replace("auto:", "")) })),
    };
    const edge = routeRelationPaths(near).find(({ to }) => to === "/w/x");
    expect(edge?.d).toMatch(/^M \S+ \S+ L \S+ \S+$/);
    expect(edge?.end.x).toBeLessThan(hub.x + 170);
    expect(edge?.end.x).toBeGreaterThan(edge?.start.x ?? 0);
  });

  it.each([20, 60])("draws each of %i lines in one piece, between the hub and its planet", (count) => {
    const layout = gatherOnStage(drawn(count), stageOf(1054, 660));
    const edges = routeRelationPaths(layout, { isQuick: count > 20 });
    expect(edges).toHaveLength(count);
    for (const { d, start, end } of edges) {
      expect(d.match(/M/g)).toHaveLength(1);
      expect(d.startsWith(`M ${start.x} ${start.y} `) && d.endsWith(` ${end.x} ${end.y}`)).toBe(true);
    }
  });

  it("crosses neither the brand's words nor a planet's name with a line, however small they make the rest", () => {
    const hub = { x: 0, y: 0 };
    const brand = { x: -94, y: -60, width: 188, height: 204 };
    const lineTo = (y: number, scale: number) => spokeAtHub(hub, { x: 0, y, r: 30 }, { scale, brand }, 40 / scale);
    for (const scale of [1, 0.6]) {
      expect(lineTo(-200, scale)?.end.y).toBeGreaterThan(-200 + 30 + 40 / scale);
      expect(lineTo(250, scale)?.start.y).toBeGreaterThanOrEqual(Math.min(250, 144 / scale));
    }
  });
});

describe("settling", () => {
  const arranged = arrangeGalaxy(buildGalaxyOverview(PROJECTS, GALAXY), {}, undefined, NOW);

  it("moves the hub and the others out of the way of the cluster that was moved", () => {
    const moved = {
      ...arranged,
      clusters: arranged.clusters.map((cluster) =>
        cluster.id === "auto:/w/x" ? { ...cluster, x: arranged.hub.x, y: arranged.hub.y } : cluster,
      ),
      nodes: arranged.nodes.map((node) =>
        node.id === "/w/x" ? { ...node, x: arranged.hub.x, y: arranged.hub.y } : node,
      ),
    };
    const settled = settleGalaxyLayout(moved, "auto:/w/x");
    expect(settled.nodes.find(({ id }) => id === "/w/x")).toMatchObject({ x: arranged.hub.x, y: arranged.hub.y });
    expect(settled.hub).not.toEqual(arranged.hub);
    expect(overlaps(settled)).toEqual([]);
  });
});

describe("camera", () => {
  const layout = arrangeGalaxy(buildGalaxyOverview(PROJECTS, GALAXY), {}, undefined, NOW);

  it("shows everything with readable labels", () => {
    const viewport = { width: 900, height: 560 };
    const { camera, scale } = fitGalaxyCamera(layout, viewport, new Map());
    const displayed = displayGalaxyAt(layout, scale);
    const heights = labelHeightsAt(displayed, scale);
    for (const node of displayed.nodes) {
      const box = nodeLabelBox(node, heights);
      const x = (box.x - camera.x) * scale + viewport.width / 2;
      const y = (box.y - camera.y) * scale + viewport.height / 2;
      expect(x - box.rx * scale).toBeGreaterThanOrEqual(-0.01);
      expect(x + box.rx * scale).toBeLessThanOrEqual(viewport.width + 0.01);
      expect(y - box.ry * scale).toBeGreaterThanOrEqual(-0.01);
      expect(y + box.ry * scale).toBeLessThanOrEqual(viewport.height + 0.01);
    }
    const groups = displayed.clusters.filter(isGroupCluster).map((each) => clusterLabelShape(displayed, each, scale));
    const [a, b] = groups;
    expect(a && b && shapesOverlap(a, b, 0)).toBe(false);
  });

  it("zooms about the pointer and stops at its limits", () => {
    const camera = { x: 10, y: 20, zoom: 1 };
    const near = zoomCameraAt(camera, 0.5, { x: 100, y: 0 }, 2);
    expect((10 + 100 / 0.5 - near.x) * 0.5 * near.zoom).toBeCloseTo(100);
    expect(zoomCameraAt(camera, 0.5, { x: 0, y: 0 }, 99).zoom).toBe(3.2);
    expect(zoomCameraAt(camera, 0.5, { x: 0, y: 0 }, 0.01).zoom).toBe(0.55);
    expect(zoomCameraAt(camera, 0.5, { x: 0, y: 0 }, Number.NaN)).toBe(camera);
    expect(wheelZoomFactor(100, 1, 800)).toBe(Math.exp(-0.9));
  });

  it("delivers only the last camera of a frame", () => {
    const frames: (() => void)[] = [];
    const seen: number[] = [];
    const batcher = createFrameBatcher<number>({
      requestFrame: (callback) => frames.push(callback),
      cancelFrame: (id) => {
        frames[id - 1] = () => {};
      },
      flush: (value) => seen.push(value),
    });
    for (const value of [1, 2, 3]) batcher.push(value);
    frames.shift()?.();
    batcher.push(4);
    batcher.flush();
    frames.shift()?.();
    batcher.push(5);
    batcher.dispose();
    frames.shift()?.();
    expect(seen).toEqual([3, 4]);
  });
});
