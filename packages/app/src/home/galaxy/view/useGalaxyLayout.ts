import { useMemo } from "react";
import { translate } from "../../../i18n/translate";
import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import { useKeyed } from "../../../ui/useKeyed";
import { arrangeGalaxy } from "../engine/arrangement";
import { buildGalaxyOverview, groupProjectsIntoClusters } from "../engine/clusters";
import {
  GALAXY_HUB_RADIUS,
  type GalaxyLayout,
  type GalaxyLayoutOptions,
  isGroupCluster,
  type LayoutProject,
  type Size,
  type UsageLedger,
} from "../engine/model";
import {
  HALO_FAMILY_COUNT,
  HALO_PALETTE_KEY,
  PLANET_FAMILY_COUNT,
  PLANET_PALETTE_KEY,
  usePaletteLedger,
} from "../placement/appearance";
import { galaxyPlacements, usePlacementRevision } from "../placement/store";

const NOTHING: GalaxyLayout = {
  width: 0,
  height: 0,
  hub: { x: 0, y: 0, r: GALAXY_HUB_RADIUS },
  clusters: [],
  nodes: [],
  edges: [],
};

export interface GalaxyLayoutInput {
  readonly projects: readonly LayoutProject[];
  readonly galaxy: ProjectGalaxyDocument;
  readonly focusClusterId: string | undefined;
  /** Its proportions decide those of the layout. */
  readonly aspect: Size;
  readonly options: GalaxyLayoutOptions;
  readonly usage: UsageLedger;
  readonly usageTime: number;
}

/** The galaxy as the engine lays it out, before the user's placements; and the colours of its parts. */
export function useGalaxyLayout(input: GalaxyLayoutInput) {
  const { projects, galaxy, focusClusterId, aspect, options, usage, usageTime } = input;
  const revision = usePlacementRevision();
  const isEmpty = projects.length === 0;
  // Only these fields matter to the layout: labels and activity change often.
  const topology = JSON.stringify(
    projects.map(({ id, parentId = null }) => [id, parentId]).sort(([a], [b]) => String(a).localeCompare(String(b))),
  );
  const resolved = useKeyed([topology, galaxy, revision], () => galaxyPlacements.resolveProjects(projects, galaxy));
  const groupIds = useMemo(
    () =>
      groupProjectsIntoClusters(resolved, galaxy)
        .filter(isGroupCluster)
        .map(({ id }) => id),
    [resolved, galaxy],
  );
  const ids = useMemo(() => resolved.map(({ id }) => id), [resolved]);
  const planetFamilies = usePaletteLedger(ids, PLANET_FAMILY_COUNT, PLANET_PALETTE_KEY);
  const haloFamilies = usePaletteLedger(groupIds, HALO_FAMILY_COUNT, HALO_PALETTE_KEY);

  const aspectRatio = aspect.width > 0 && aspect.height > 0 ? aspect.width / aspect.height : undefined;
  const layout = useMemo((): GalaxyLayout => {
    // Whatever is laid out before the page was measured would be laid out again at once.
    if (aspectRatio === undefined) return NOTHING;
    const starter = { id: "@starter", label: translate("home.galaxy.starter") };
    const overview = buildGalaxyOverview(isEmpty ? [starter] : resolved, galaxy, {
      focusClusterId,
      cap: 4,
      aspectRatio,
    });
    return arrangeGalaxy(overview, { ...options, draft: true, aspectRatio }, usage, usageTime);
  }, [isEmpty, resolved, galaxy, focusClusterId, aspectRatio, options, usage, usageTime]);
  return { layout, topology, planetFamilies, haloFamilies, aspectRatio };
}
