import type { MessageKey } from "../../../i18n/catalogue";
import { translate } from "../../../i18n/translate";
import type { ClusterBoundary, GalaxyCamera, GalaxyStyle, Point } from "../engine/model";

/** A scene is one view of the galaxy with placements of its own: the overview or one cluster, in one style. */
export function homeSceneKey(focusClusterId = "", style: GalaxyStyle = "custom"): string {
  return JSON.stringify(style === "classic" ? ["home", focusClusterId, "classic"] : ["home", focusClusterId]);
}

export interface ClusterPlace {
  readonly rx: number;
  readonly ry: number;
  readonly boundary: ClusterBoundary;
}

interface NodePlace extends Point {
  readonly clusterId: string;
}

/** What is remembered of a scene. */
export interface GalaxyAnchors {
  readonly scene: string;
  readonly hub: Point;
  readonly defaultCamera: GalaxyCamera;
  /** The scale at which everything fits: the camera's zoom refers to it. */
  readonly fitScale: number;
  /** The camera is out of date: the scene is fitted anew. */
  readonly refit?: boolean;
  /** What the camera showed, and in how large a window; it holds as long as that is the same. */
  readonly sight?: string | undefined;
  /** Its places are those of folded groups. They hold as long as the camera does. */
  readonly isFolded?: boolean | undefined;
  readonly centers: ReadonlyMap<string, Point>;
  readonly shapes: ReadonlyMap<string, ClusterPlace>;
  readonly nodes: ReadonlyMap<string, NodePlace>;
  /** By project, until the edit is stored: the cluster into which it was moved. */
  readonly membership: ReadonlyMap<string, string>;
  /** Of older documents: planets that stand alone. */
  readonly detached?: readonly string[];
}

export type PlacementResult = { readonly ok: true } | { readonly ok: false; readonly reason: string };

export const placementFailure = (key: MessageKey): PlacementResult & { readonly ok: false } => ({
  ok: false,
  reason: translate(key),
});

/** From project to the root of the family that it was moved to. Shared by all scenes. */
export type GalaxyTopology = ReadonlyMap<string, string>;

const AUTOMATIC = "auto:";

/** The root of an automatic cluster; nothing for a group of the user. */
export const rootOfCluster = (clusterId: string): string | undefined =>
  clusterId.startsWith(AUTOMATIC) ? clusterId.slice(AUTOMATIC.length) : undefined;

export const isGalaxyPoint = (value: Partial<Point> | undefined): value is Point =>
  Number.isFinite(value?.x) && Number.isFinite(value?.y);

/** The style of a home scene; nothing for other keys. */
export function sceneStyle(key: string): GalaxyStyle | undefined {
  try {
    const scene: unknown = JSON.parse(key);
    if (!Array.isArray(scene) || scene[0] !== "home" || typeof scene[1] !== "string") return undefined;
    if (scene.length === 2) return "custom";
    return scene.length === 3 && scene[2] === "classic" ? "classic" : undefined;
  } catch {
    return undefined;
  }
}
