import type { ComponentType } from "react";
import type { GalaxyEdge, GalaxyLayout, GalaxyStyle } from "../engine/model";
import { type RelationRouteOptions, routeRelationPaths, withClusterExtents } from "../engine/routing";
import { backboneEdges } from "../engine/spokes";
import {
  ClassicPlanetGlyph,
  GroupHaloBands,
  type GroupHaloBandsProps,
  PlanetGlyph,
  type PlanetGlyphProps,
} from "./Glyphs";

/** With more clusters than this, ways round their corners take longer to find than a frame, and tell nothing any more. */
const MAX_ROUTED = 20;

/** How a galaxy is drawn. */
export interface GalaxyStylePresentation {
  readonly className: string;
  readonly Glyph: ComponentType<PlanetGlyphProps>;
  readonly Groups?: ComponentType<GroupHaloBandsProps>;
  readonly edges: (layout: GalaxyLayout, options: RelationRouteOptions) => readonly GalaxyEdge[];
}

const PRESENTATIONS: Readonly<Record<GalaxyStyle, GalaxyStylePresentation>> = {
  custom: {
    className: "galaxy-planet-style",
    Glyph: PlanetGlyph,
    Groups: GroupHaloBands,
    edges: (layout, options) =>
      routeRelationPaths(withClusterExtents(layout), { ...options, isQuick: layout.clusters.length > MAX_ROUTED }),
  },
  classic: {
    className: "galaxy-classic",
    Glyph: ClassicPlanetGlyph,
    edges: (layout, options) => backboneEdges(withClusterExtents(layout), options),
  },
};

export const galaxyStylePresentation = (style: GalaxyStyle): GalaxyStylePresentation => PRESENTATIONS[style];
