import { useMemo } from "react";
import { useLocale } from "../i18n/useLocale";
import { relativeTimeLabel } from "../navigation/row/relativeTime";
import type { WorkspaceSummary } from "../session/lifecycle/summaries";
import { projectName } from "../state/workspaces";
import { useSameWhileEqual } from "../ui/useKeyed";
import { hueForLabel } from "../util/hash";
import { pathBaseName } from "../util/paths";
import type { PlanetState } from "./galaxy/view/Glyphs";
import type { GalaxyProject } from "./galaxy/view/projects";
import { findParentWorkspaces } from "./nesting";

const MINUTE_MS = 60_000;

const ACTIVITY: Readonly<Record<WorkspaceSummary["tabState"], PlanetState>> = {
  working: "running",
  attention: "waiting",
  error: "error",
  done: "idle",
  none: "idle",
};

/** What is known of a project's conversations. */
export function projectSessionState(summary: WorkspaceSummary): GalaxyProject["sessionState"] {
  if (summary.hydration === "ready") return "ready";
  if (summary.hydrationError !== undefined) return "error";
  return summary.hydration === "loading" ? "loading" : "unloaded";
}

/** The planets of the galaxy. */
export function useGalaxyProjects(
  directories: readonly string[],
  summaries: readonly WorkspaceSummary[],
  now: Date,
): readonly GalaxyProject[] {
  const locale = useLocale();
  const parents = useMemo(() => findParentWorkspaces(directories), [directories]);
  const minute = Math.floor(now.getTime() / MINUTE_MS) * MINUTE_MS;
  // The ages are words: they follow the language.
  const projects = useMemo(
    () =>
      summaries.map((summary): GalaxyProject => {
        const { directory, latestActivity } = summary;
        return {
          id: directory,
          label: projectName(directory),
          parentId: parents.get(directory),
          sessions: summary.count,
          activityState: ACTIVITY[summary.tabState],
          activityCounts: summary.activityCounts,
          sessionState: projectSessionState(summary),
          busy: summary.busy,
          hue: hueForLabel(pathBaseName(directory)),
          sub: directory,
          last: latestActivity > 0 ? relativeTimeLabel(latestActivity, minute) : undefined,
        };
      }),
    [summaries, parents, minute, locale],
  );
  return useSameWhileEqual(projects);
}
