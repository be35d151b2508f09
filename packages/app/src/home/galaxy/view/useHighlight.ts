import { useCallback, useMemo, useState } from "react";
import { useLatest } from "../../../ui/layers";
import type { GalaxyLayout } from "../engine/model";
import type { GalaxyRelation } from "./GalaxyLines";
import type { GalaxyConcept, GalaxyProject } from "./projects";
import type { GalaxyHover } from "./WorldLayer";

const NO_PROJECTS: readonly string[] = [];
const NO_RELATIVES: readonly GalaxyProject[] = [];

/** What the pointer or the keyboard points at; the keyboard wins. */
function useHover(hasPanMoved: () => boolean) {
  const [pointer, setPointer] = useState<{ readonly project?: string; readonly cluster?: string }>({});
  const [keyboard, setKeyboard] = useState<{ readonly project?: string; readonly cluster?: string }>({});
  const canHover = useLatest(() => !hasPanMoved());
  const hover = useMemo((): GalaxyHover => {
    const set = (byKeyboard: boolean) => (byKeyboard ? setKeyboard : setPointer);
    return {
      project(id, byKeyboard) {
        if (id === undefined) set(byKeyboard)({});
        else if (byKeyboard || canHover.current()) set(byKeyboard)({ project: id });
      },
      cluster: (id, byKeyboard) => set(byKeyboard)(id === undefined ? {} : { cluster: id }),
    };
  }, [canHover]);
  const clear = useCallback(() => {
    setPointer({});
    setKeyboard({});
  }, []);
  const clearKeyboard = useCallback(() => setKeyboard((last) => (last.project || last.cluster ? {} : last)), []);
  return { pointer, keyboard, hover, clear, clearKeyboard };
}

export interface HighlightOptions {
  readonly projects: readonly GalaxyProject[];
  readonly layout: GalaxyLayout;
  readonly concept: GalaxyConcept | undefined;
  readonly hasPanMoved: () => boolean;
}

/** What is lit up: the project or cluster that is pointed at, its relatives, and the projects that share a concept. */
export function useHighlight({ projects, layout, concept, hasPanMoved }: HighlightOptions) {
  const { pointer, keyboard, ...controls } = useHover(hasPanMoved);
  const nodeOf = (id: string | undefined) =>
    id === undefined ? undefined : layout.nodes.find((node) => node.id === id);
  const activeNode = nodeOf(keyboard.project ?? pointer.project);
  const activeProject = activeNode && projects.find(({ id }) => id === activeNode.id);
  const conceptProjects = useMemo(
    () => concept?.projectIds.filter((id) => projects.some((project) => project.id === id)) ?? NO_PROJECTS,
    [concept, projects],
  );
  const relatives = useMemo(
    () =>
      activeProject
        ? projects.filter(({ id, parentId }) => id === activeProject.parentId || parentId === activeProject.id)
        : NO_RELATIVES,
    [projects, activeProject],
  );
  const relations = useMemo((): readonly GalaxyRelation[] => {
    const directory = relatives.map(({ id }) => ({ a: activeProject?.id ?? "", b: id, kind: "directory" as const }));
    const [first, ...others] = conceptProjects.filter((id) => layout.nodes.some((node) => node.id === id));
    return [...directory, ...others.map((b) => ({ a: first ?? "", b, kind: "knowledge" as const }))];
  }, [relatives, activeProject, conceptProjects, layout]);
  return {
    ...controls,
    activeProject,
    activeNode,
    activeCluster: keyboard.cluster ?? nodeOf(keyboard.project)?.clusterId ?? pointer.cluster ?? activeNode?.clusterId,
    conceptProjects,
    relatives,
    relations,
  };
}
