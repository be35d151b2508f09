/**
 * The records of the project galaxy. One layout unit is one pixel at scale 1, y grows downwards. No operation changes a
 * record that it was given, and every "random" value comes from a hash: the same input always gives the same picture.
 */

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Rect extends Point, Size {}

/** A project as the layout sees it. */
export interface LayoutProject {
  /** Its directory. */
  readonly id: string;
  readonly label: string;
  /** The project whose directory holds this one. */
  readonly parentId?: string | undefined;
}

export interface GalaxyHub extends Point {
  readonly r: number;
}

/** The ellipse around a cluster's planets and labels, from the cluster's position. */
export interface ClusterBoundary {
  readonly cx: number;
  readonly cy: number;
  readonly rx: number;
  readonly ry: number;
  /** In degrees. */
  readonly tilt: number;
}

export interface GalaxyCluster extends Point {
  /** "group:" and the group's id, or "auto:" and the id of the family's root. */
  readonly id: string;
  readonly label: string;
  /** Made by the user. */
  readonly manual: boolean;
  readonly projectIds: readonly string[];
  /** Those that are drawn. */
  readonly visibleIds: readonly string[];
  /** Outer half extents. */
  readonly rx: number;
  readonly ry: number;
  readonly collapsedCount: number;
  /** Where the chip stands that counts the members not drawn. */
  readonly entry: Point;
  readonly boundary?: ClusterBoundary | undefined;
}

export interface GalaxyNode extends Point {
  readonly id: string;
  readonly clusterId: string;
  readonly r: number;
  readonly labelWidth: number;
}

export interface GalaxyEdge {
  readonly id: string;
  readonly clusterId: string;
  readonly from: string;
  readonly to: string;
  readonly d: string;
  readonly start: Point;
  readonly end: Point;
  /** Whether the line could be led around everything else: freely, closely or not at all. */
  readonly routing?: "clear" | "tight" | "occluded";
}

export interface GalaxyLayout extends Size {
  readonly hub: GalaxyHub;
  readonly clusters: readonly GalaxyCluster[];
  readonly nodes: readonly GalaxyNode[];
  readonly edges: readonly GalaxyEdge[];
  /** The page has no room for all planets: places are those of large groups that show only some. Whole, they may overlap. */
  readonly isFolded?: boolean | undefined;
}

/** By project: the height of its label at the base font size. */
export type LabelMetrics = ReadonlyMap<string, number>;

/** The layout point in the middle of the viewport, and the zoom as a multiple of the scale at which all fits. */
export interface GalaxyCamera extends Point {
  readonly zoom: number;
}

export interface CameraFit {
  readonly camera: GalaxyCamera;
  readonly scale: number;
}

/** What the page leaves free for the galaxy, in screen pixels. */
export interface GalaxyStage extends Size {
  /** Where the hub belongs. */
  readonly target: Point;
  /** The brand, from the hub's place. */
  readonly brand: Rect;
  readonly obstacles: readonly Rect[];
  readonly labels: LabelMetrics;
}

export type GalaxyStyle = "custom" | "classic";

/** By project: when it was opened. */
export type UsageLedger = ReadonlyMap<string, { readonly last: number }>;
export const NO_USAGE: UsageLedger = new Map();

export interface GalaxyLayoutOptions {
  readonly style?: GalaxyStyle | undefined;
  readonly sizeByOpened?: boolean | undefined;
  readonly centerByOpened?: boolean | undefined;
  /** By cluster of two: the places that its members keep. */
  readonly pairLayouts?: ReadonlyMap<string, readonly (Point & { readonly id: string })[]> | undefined;
  /** 0.8 to 1.4 */
  readonly spacing?: number | undefined;
  readonly aspectRatio?: number | undefined;
  /** Leaves out the long search for the best places on the stage. */
  readonly draft?: boolean | undefined;
  readonly stage?: GalaxyStage | undefined;
}

export const GALAXY_LABEL_WIDTH = 140;
export const PLANET_LABEL_GAP = 8;
export const DEFAULT_LABEL_HEIGHT = 22;
export const COLLAPSED_CHIP_HEIGHT = 30;
export const GALAXY_ASPECT_STRETCH = 1.4;
export const GALAXY_MARGIN = 40;
export const GALAXY_READABLE_SCALE = 0.64;
/** Smaller than this no view opens: names would be cut after a few letters. What finds no room is reached by panning. */
export const MIN_FIT_SCALE = 0.42;
export const GALAXY_HUB_RADIUS = 110;
/** Half extents of what stays free around the hub. */
export const HUB_AREA = { rx: 168, ry: 214 } as const;
/** Where lines leave the hub. */
export const HUB_ELLIPSE = { rx: 128, ry: 174 } as const;

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));
export const roundHundredths = (value: number): number => Math.round(value * 100) / 100;

/** A cluster with a title and an ellipse of its own; the others are single planets. */
export const isGroupCluster = ({ manual, projectIds }: Pick<GalaxyCluster, "manual" | "projectIds">): boolean =>
  manual || projectIds.length > 1;

/** False in a layout of one cluster alone. */
export const isHubShown = ({ clusters, edges }: Pick<GalaxyLayout, "clusters" | "edges">): boolean =>
  clusters.length !== 1 || edges.length > 0;
