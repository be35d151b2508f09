import { singleFlight } from "@ostrel/protocol/async";
import { useEffect, useMemo, useState } from "react";
import { fetchProjectMemory, type ProjectMemoryEntry } from "../knowledge/memory/projectMemory";
import { useRuntime } from "../runtime/provider/hooks";
import type { EngineTransport } from "../runtime/wire/transport";
import { projectName } from "../state/workspaces";
import type { GalaxyConcept } from "./galaxy/view/projects";

const CACHE_MS = 5 * 60_000;
const PARALLEL_LOADS = 3;

/** What is kept of a memory. */
type Carrier = Pick<ProjectMemoryEntry, "key" | "confidence" | "content">;
export type ProjectCarriers = ReadonlyMap<string, readonly Carrier[]>;

const NOTHING: ProjectCarriers = new Map();

/** "convention:tests" is about "tests". */
const conceptLabel = (key: string): string => (key.indexOf(":") > 0 ? key.slice(key.indexOf(":") + 1) : key);

/** One concept for each key, with all projects that know something of it. */
export function collectConcepts(projects: ProjectCarriers): readonly GalaxyConcept[] {
  const concepts = new Map<string, GalaxyConcept>();
  for (const [projectId, carriers] of projects) {
    for (const { key, confidence, content } of carriers) {
      const known = concepts.get(key) ?? { key, label: conceptLabel(key), projectIds: [], confidence: 0, owners: [] };
      const isNew = !known.projectIds.includes(projectId);
      const owner = { projectId, label: projectName(projectId), confidence, content };
      concepts.set(key, {
        ...known,
        confidence: Math.max(known.confidence, confidence),
        projectIds: isNew ? [...known.projectIds, projectId] : known.projectIds,
        owners: isNew ? [...known.owners, owner] : known.owners,
      });
    }
  }
  return [...concepts.values()];
}

const cache = new Map<string, { readonly at: number; readonly carriers: readonly Carrier[] }>();
const once = singleFlight<string, readonly Carrier[]>();

function cachedCarriers(directory: string): readonly Carrier[] | undefined {
  const entry = cache.get(directory);
  return entry && Date.now() - entry.at < CACHE_MS ? entry.carriers : undefined;
}

/** A project whose memory can't be read has no concepts for a while. */
const loadCarriers = (transport: EngineTransport, directory: string) =>
  once(directory, async () => {
    const memory = await fetchProjectMemory(transport, directory).catch(() => undefined);
    const carriers = (memory?.entries ?? []).map(({ key, confidence, content }) => ({ key, confidence, content }));
    cache.set(directory, { at: Date.now(), carriers });
    return carriers;
  });

/** What the projects have in common, as far as their memories are read. */
export function useProjectConcepts(directories: readonly string[]): readonly GalaxyConcept[] {
  const { transport } = useRuntime();
  const [projects, setProjects] = useState(NOTHING);
  const text = JSON.stringify(directories);
  useEffect(() => {
    const wanted: string[] = JSON.parse(text);
    const known = wanted.flatMap((directory) => {
      const carriers = cachedCarriers(directory);
      return carriers ? [[directory, carriers] as const] : [];
    });
    setProjects(known.length > 0 ? new Map(known) : NOTHING);
    const missing = wanted.filter((directory) => !cachedCarriers(directory));
    let isWanted = true;
    const work = async () => {
      for (let next = missing.shift(); isWanted && next !== undefined; next = missing.shift()) {
        const directory = next;
        const carriers = await loadCarriers(transport, directory);
        if (isWanted) setProjects((last) => new Map([...last, [directory, carriers]]));
      }
    };
    for (let worker = 0; worker < PARALLEL_LOADS; worker += 1) void work();
    return () => {
      isWanted = false;
    };
  }, [transport, text]);
  return useMemo(() => collectConcepts(projects), [projects]);
}
