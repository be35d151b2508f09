import type { ComponentType } from "react";
import { backboneEdges } from "../engine/clusters";
import type { GalaxyEdge, GalaxyLayout, GalaxyStyle } from "../engine/model";
import { type RelationRouteOptions, routeRelationPaths, withClusterExtents } from "../engine/routing";
import {
  ClassicPlanetGlyph,
  GroupHaloBands,
  type GroupHaloBandsProps,
  PlanetGlyph,
  type PlanetGlyphProps,
} from "./Glyphs";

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
    edges: (layout, options) => routeRelationPaths(withClusterExtents(layout), options),
  },
  classic: {
    className: "galaxy-classic",
    Glyph: ClassicPlanetGlyph,
    edges: (layout) => backboneEdges(withClusterExtents(layout)),
  },
};

export const galaxyStylePresentation = (style: GalaxyStyle): GalaxyStylePresentation => PRESENTATIONS[style];
