import { expect, test } from "vitest";
import { testStorage } from "../../../../test/storage";
import { EMPTY_PROJECT_GALAXY } from "../../../state/projectGroups";
import { buildGalaxyOverview } from "../engine/clusters";
import type { GalaxyLayout } from "../engine/model";
import { anchorsFromCheckpoint, applyAnchors, type GalaxyCheckpoint, seatNewcomers } from "./anchoring";
import { balancePaletteLedger } from "./appearance";
import { planStarMove } from "./editing";
import { homeSceneKey } from "./scenes";
import { createGalaxyPlacementStore } from "./store";

const SCENE = homeSceneKey();
const PROJECTS = ["/w/a", "/w/b", "/w/c"].map((id) => ({ id, label: id }));
const layoutOf = (projects: Parameters<typeof buildGalaxyOverview>[0] = PROJECTS) =>
  buildGalaxyOverview(projects, EMPTY_PROJECT_GALAXY, {});
const checkpointOf = (layout: GalaxyLayout): GalaxyCheckpoint => ({
  scene: SCENE,
  anchors: undefined,
  layout,
  naturalLayout: undefined,
  camera: { x: 0, y: 0, zoom: 1 },
  fitScale: 1,
  topology: new Map(),
});
const placeOf = (layout: GalaxyLayout, id: string) => {
  const { x = 0, y = 0 } = layout.nodes.find((node) => node.id === id) ?? {};
  return [Math.round(x), Math.round(y)];
};

test("a planet that was moved stands there again after a start, and the others where they were", () => {
  const storage = testStorage();
  const layout = layoutOf();
  const plan = planStarMove("/w/a", { x: 900, y: 700 }, checkpointOf(layout), null);
  if (!plan.ok) throw new Error(plan.reason);
  expect(createGalaxyPlacementStore(storage).commitScene(plan.anchors, plan.layout)).toEqual({ ok: true });

  const anchors = createGalaxyPlacementStore(storage).readAnchors(SCENE);
  if (!anchors) throw new Error("Nothing was stored");
  const restored = applyAnchors(layoutOf(), anchors, { useMembership: false });
  for (const { id } of PROJECTS) expect(placeOf(restored, id)).toEqual(placeOf(plan.layout, id));
  // A new project doesn't move them.
  const grown = applyAnchors(layoutOf([...PROJECTS, { id: "/w/d", label: "d" }]), anchors, { useMembership: false });
  expect(placeOf(grown, "/w/b")).toEqual(placeOf(restored, "/w/b"));
});

test("a new planet takes a free place, not the one where a known planet stands by now", () => {
  const layout = layoutOf([...PROJECTS, { id: "/w/d", label: "d" }]);
  const [, b = { x: 0, y: 0 }, , d = { x: 0, y: 0 }] = layout.clusters;
  // Somebody has moved b to where d would be laid out.
  const known = layout.clusters.filter(({ id }) => id !== "auto:/w/d").map(({ id, x, y }) => [id, { x, y }] as const);
  const record = { ...anchorsFromCheckpoint(checkpointOf(layout)), centers: new Map([...known, ["auto:/w/b", d]]) };
  const seated = seatNewcomers(layout, record).clusters.find(({ id }) => id === "auto:/w/d");
  expect([seated?.x, seated?.y]).toEqual([b.x, b.y]);
});

test("what can't be stored is refused, and nothing changes", () => {
  const storage = testStorage();
  const store = createGalaxyPlacementStore(storage);
  const plan = planStarMove("/w/a", { x: 900, y: 700 }, checkpointOf(layoutOf()), null);
  if (!plan.ok) throw new Error(plan.reason);
  storage.refuseWrites();
  expect(store.commitScene(plan.anchors, plan.layout)).toMatchObject({ ok: false });
  expect([store.readAnchors(SCENE), store.getPlacementRevision()]).toEqual([undefined, 0]);
});

test("the overview keeps its places, however many clusters were opened since", () => {
  const storage = testStorage();
  const store = createGalaxyPlacementStore(storage);
  const plan = planStarMove("/w/a", { x: 900, y: 700 }, checkpointOf(layoutOf()), null);
  if (!plan.ok) throw new Error(plan.reason);
  store.commitScene(plan.anchors, plan.layout);
  const sceneOf = (index: number) => homeSceneKey(`group:${index}`);
  for (let index = 0; index < 12; index += 1) store.save(sceneOf(index), { ...plan.anchors, scene: sceneOf(index) });
  const restarted = createGalaxyPlacementStore(storage);
  expect(restarted.readAnchors(SCENE)?.nodes.get("/w/a")).toMatchObject({ x: 900, y: 700 });
  expect([3, 4, 11].map((index) => restarted.readAnchors(sceneOf(index)) !== undefined)).toEqual([false, true, true]);
});

test("places of projects that are gone make room for new ones", () => {
  const store = createGalaxyPlacementStore(testStorage());
  store.resolveProjects(PROJECTS, EMPTY_PROJECT_GALAXY);
  const plan = planStarMove("/w/a", { x: 900, y: 700 }, checkpointOf(layoutOf()), null);
  if (!plan.ok) throw new Error(plan.reason);
  const gone = Array.from(
    { length: 1023 },
    (_, index) => [`/gone/${index}`, { x: 0, y: 0, clusterId: "auto:/gone" }] as const,
  );
  const full = { ...plan.anchors, nodes: new Map([...gone, ...plan.anchors.nodes]) };
  expect(store.commitScene(full, plan.layout)).toEqual({ ok: true });
  const kept = [...(store.readAnchors(SCENE)?.nodes.keys() ?? [])];
  expect([kept.length, kept[0], ...kept.slice(-3).toSorted()]).toEqual([1024, "/gone/2", "/w/a", "/w/b", "/w/c"]);
});

test("colours are spread evenly, and a project keeps its own", () => {
  const ids = Array.from({ length: 8 }, (_, index) => `/w/${index}`);
  const ledger = balancePaletteLedger(ids, 4);
  const families = ids.map((id) => ledger.indices.get(id));
  expect([0, 1, 2, 3].map((family) => families.filter((each) => each === family).length)).toEqual([2, 2, 2, 2]);
  const later = balancePaletteLedger([...ids.slice(4), "/w/new"], 4, ledger);
  expect(ids.slice(4).map((id) => later.indices.get(id))).toEqual(families.slice(4));
});
