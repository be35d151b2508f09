import type { PlanetState } from "./Glyphs";

/** A project as the home view knows it. */
export interface GalaxyProject {
  /** Its directory. */
  readonly id: string;
  readonly label: string;
  readonly parentId?: string | undefined;
  readonly sessions: number;
  readonly sessionState: "ready" | "loading" | "error" | "unloaded";
  readonly busy: number;
  readonly activityState?: PlanetState | undefined;
  readonly activityCounts?: { readonly running: number; readonly waiting: number; readonly failed: number } | undefined;
  readonly hue: number;
  readonly sub: string;
  /** When something last happened, in words. */
  readonly last?: string | undefined;
}

/** Something that the memories of projects have in common. */
export interface GalaxyConcept {
  readonly key: string;
  readonly label: string;
  readonly projectIds: readonly string[];
  /** 0 to 1 */
  readonly confidence: number;
  readonly owners: readonly {
    readonly projectId: string;
    readonly label: string;
    readonly confidence?: number;
    readonly content: string;
  }[];
}

export const isProjectRunning = ({ activityState, busy }: GalaxyProject): boolean =>
  activityState ? activityState === "running" : busy > 0;

/** The projects whose directory holds this one, or lies in it. */
export const relativesOf = (
  projects: ReadonlyMap<string, GalaxyProject>,
  project: GalaxyProject,
): readonly GalaxyProject[] =>
  [...projects.values()].filter(({ id, parentId }) => id === project.parentId || parentId === project.id);
