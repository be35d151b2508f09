import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import { type GalaxyCamera, type GalaxyLayout, isGroupCluster, type Point } from "../engine/model";
import type { GalaxyCheckpoint } from "./anchoring";
import { planGroupPlacement } from "./editing";
import { assignProject, insideClusterBoundary, nearestPlanetAt, pairIntoGroup } from "./groups";
import type { PlacementResult } from "./scenes";
import type { GalaxyPlacementBinding } from "./useGalaxyPlacement";

/** What the camera shows, in screen pixels of the viewport. */
export interface GalaxyViewState {
  /** Where the layout's corner stands in the viewport. */
  readonly offsetX: number;
  readonly offsetY: number;
  readonly camera: GalaxyCamera;
  readonly scale: number;
  readonly fitScale: number;
  readonly defaultCamera: GalaxyCamera;
}

/** A press on a planet or a cluster, and what comes of it. */
export interface GalaxyDrag {
  readonly pressed: HTMLButtonElement | null;
  readonly pointerID: number;
  /** The planet, or else the cluster. */
  readonly source?: string | undefined;
  readonly group?: string | undefined;
  readonly root: HTMLElement;
  readonly start: Point;
  moved: boolean;
  readonly membership: string;
  readonly checkpoint: GalaxyCheckpoint;
  readonly view: GalaxyViewState;
  readonly viewport: DOMRect;
  readonly elements: readonly { readonly element: HTMLElement | SVGElement; readonly translate: string }[];
}

export interface GalaxyDragFeedback {
  /** A phrase, translated where it is shown. */
  readonly text: string;
  /** The planet with which a group would be made. */
  readonly target?: string | undefined;
  readonly groupID?: string | undefined;
}

/** The edit that a drop comes to: the groups afterwards, and the placement that goes with them. */
interface Drop {
  readonly groups: ProjectGalaxyDocument;
  readonly act: () => PlacementResult;
}

/** Where the dragged planet is seen: it keeps its place under the pointer. */
function planetAt({ checkpoint, view, start, source }: GalaxyDrag, point: Point): Point | undefined {
  const node = checkpoint.layout.nodes.find(({ id }) => id === source);
  return node && { x: node.x + (point.x - start.x) / view.scale, y: node.y + (point.y - start.y) / view.scale };
}

const groupAt = ({ clusters }: GalaxyLayout, point: Point) =>
  clusters.find((cluster) => isGroupCluster(cluster) && insideClusterBoundary(cluster, point));

export function findPress(target: Element): Pick<GalaxyDrag, "source" | "group"> | undefined {
  const planet = target
    .closest('[data-testid="graph-project-open"]')
    ?.closest<HTMLElement>('[data-testid="galaxy-project"]');
  const source = planet?.dataset["node"];
  if (source) return { source };
  const cluster = target.closest<HTMLElement | SVGElement>('[data-testid="galaxy-cluster-open"],[data-free-group]');
  const group = cluster?.dataset["cluster"] ?? cluster?.dataset["freeGroup"];
  return group ? { group } : undefined;
}

export function findElements(root: HTMLElement, { source, group }: Pick<GalaxyDrag, "source" | "group">) {
  const selector = ["galaxy-project", "galaxy-cluster", "galaxy-group-orbit"]
    .map((id) => `[data-testid="${id}"]`)
    .concat(".galaxy-group-hit-regions > ellipse")
    .join(",");
  return [...root.querySelectorAll<HTMLElement | SVGElement>(selector)]
    .filter(({ dataset }) =>
      source ? dataset["node"] === source : dataset["cluster"] === group || dataset["groupId"] === group,
    )
    .map((element) => ({ element, translate: element.style.translate }));
}

/** What letting go here would do, for the label at the pointer. */
export function describeDrop(gesture: GalaxyDrag, point: Point): GalaxyDragFeedback {
  const { checkpoint, view, source } = gesture;
  const at = planetAt(gesture, point);
  if (source === undefined || !at) return { text: "移动星群" };
  const target = nearestPlanetAt(checkpoint.layout, source, at, view.scale);
  const group = groupAt(checkpoint.layout, at);
  if (group) return { text: "", groupID: group.id, target };
  if (target) return { text: "松开建立星群", target };
  const home = checkpoint.layout.nodes.find(({ id }) => id === source)?.clusterId;
  const isLeaving = checkpoint.layout.clusters.some((cluster) => cluster.id === home && isGroupCluster(cluster));
  return { text: isLeaving ? "松开移出星群" : "移动星球" };
}

/** Nothing when the drop changes nothing. */
export function planDrop(
  gesture: GalaxyDrag,
  point: Point,
  groups: ProjectGalaxyDocument,
  { placement, projectIDs }: { readonly placement: GalaxyPlacementBinding; readonly projectIDs: readonly string[] },
): Drop | undefined {
  const { checkpoint, view, start, source, group } = gesture;
  if (source === undefined) {
    const delta = { x: (point.x - start.x) / view.scale, y: (point.y - start.y) / view.scale };
    return group === undefined ? undefined : { groups, act: () => placement.moveGroup(group, delta, checkpoint) };
  }
  const at = planetAt(gesture, point);
  if (!at || Math.hypot(point.x - start.x, point.y - start.y) < 1) return undefined;
  const target = nearestPlanetAt(checkpoint.layout, source, at, view.scale);
  const cluster = groupAt(checkpoint.layout, at);
  if (cluster) {
    if (target && cluster.projectIds.includes(source)) return undefined;
    const next = assignProject(groups, source, cluster.manual ? cluster.id.replace(/^group:/, "") : undefined);
    if (placement.previewStar(source, at, checkpoint, cluster.id).ok) {
      return { groups: next, act: () => placement.moveStar(source, at, checkpoint, cluster.id) };
    }
    const members = [...new Set([...cluster.projectIds, source])];
    const plan = planGroupPlacement(cluster.id, source, at, checkpoint, members);
    if (!plan.ok) throw new Error(plan.reason || "无法完成归组");
    return { groups: next, act: () => placement.place(cluster.id, source, at, checkpoint, members) };
  }
  const paired = target && pairIntoGroup(groups, projectIDs, source, target);
  if (paired) {
    const id = paired.assignments[source];
    const members = Object.keys(paired.assignments).filter((project) => paired.assignments[project] === id);
    return { groups: paired, act: () => placement.place(`group:${id}`, source, at, checkpoint, members) };
  }
  const freed = assignProject(groups, source, undefined);
  return { groups: freed, act: () => placement.moveStar(source, at, checkpoint, null) };
}
