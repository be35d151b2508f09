import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import { type ProjectUsage, readProjectUsage } from "../../../state/projectUsage";
import { useLatest } from "../../../ui/hooks";
import { localPageStorage } from "../../../util/storage";
import { fitBesidePanels, fitGalaxyCamera, fitGalaxyToStage } from "../engine/camera";
import { foldGroups } from "../engine/gathering";
import type { GalaxyLayout, GalaxyStyle } from "../engine/model";
import { displayGalaxyAt } from "../engine/zoomed";
import type { GalaxyAppearance } from "../placement/appearance";
import { homeSceneKey, type PlacementResult } from "../placement/scenes";
import { sightOf, useGalaxyPlacement } from "../placement/useGalaxyPlacement";
import { galaxyStylePresentation } from "./presentation";
import type { GalaxyProject } from "./projects";
import { useGalaxyCamera } from "./useGalaxyCamera";
import { useGalaxyLayout } from "./useGalaxyLayout";
import { useLabelMetrics } from "./useLabelMetrics";
import { stageOf, useStageMeasurements } from "./useStageMeasurements";
import { useViewBesidePanel } from "./useViewBesidePanel";

function readUsage(): { readonly now: number; readonly ledger: ReadonlyMap<string, ProjectUsage> } {
  const now = Date.now();
  const storage = localPageStorage();
  try {
    return { now, ledger: storage ? readProjectUsage(storage, now) : new Map() };
  } catch {
    // Unreadable: as if nothing had been opened.
    return { now, ledger: new Map() };
  }
}

export interface GalaxySceneOptions {
  readonly rootRef: RefObject<HTMLElement | null>;
  readonly viewportRef: RefObject<HTMLElement | null>;
  readonly projects: readonly GalaxyProject[];
  readonly galaxy: ProjectGalaxyDocument;
  readonly style: GalaxyStyle;
  readonly appearance: GalaxyAppearance;
  readonly focusClusterId: string | undefined;
  /** Whether the panel of shared knowledge is open. */
  readonly hasKnowledge: boolean;
  /** Grows when a project was opened. */
  readonly usageRevision: number;
  readonly isDragging: () => boolean;
  readonly onMoveStart: () => void;
}

/**
 * From projects to the picture. Four layouts follow each other, each made from the one before:
 *
 * 1. The draft (`useGalaxyLayout`) is the engine's own. It changes with projects, groups, appearance and the proportions
 *    of the window, not with what the side rail leaves of it. Of the overview it starts from, only clusters and the list
 *    of lines count; all places are new.
 * 2. The placed one (`useGalaxyPlacement`) has everything where the user put it, or has seen it before: opening a project
 *    doesn't move the others. It changes with each edit. What was never placed in this window is gathered on its page, as
 *    far as there is room.
 * 3. The folded one: where there is no room for all, large groups show four planets. Edits are made to the placed one,
 *    whose places are those of the folded groups then.
 * 4. The displayed one is that as it is read at the view's scale: labels keep their size, so neighbours move apart, and
 *    nothing stands below the page's panels. The lines are drawn for this one.
 *
 * While the view moves or something is dragged, nothing is laid out and no line is routed: only transforms change. The
 * displayed layout follows when the view rests at another scale, and when the view is sent somewhere: panning doesn't move
 * planets out of the panels' way.
 */
export function useGalaxyScene(options: GalaxySceneOptions) {
  const { rootRef, viewportRef, projects, galaxy, style, appearance, focusClusterId, usageRevision } = options;
  const isEmpty = projects.length === 0;
  // `usageRevision` rises when a project was opened.
  const usage = useMemo(readUsage, [usageRevision]);
  const measured = useStageMeasurements(rootRef, viewportRef, focusClusterId, options.hasKnowledge);
  const { viewport: size, obstacles } = measured;
  const labels = useLabelMetrics(projects.map(({ id }) => id));
  const isOverview = focusClusterId === undefined;
  const stage = useMemo(() => (isOverview ? stageOf(measured, labels) : undefined), [measured, labels, isOverview]);
  const { lasting } = measured;
  const lastingStages = useMemo(
    () => (isOverview ? [lasting.open, lasting.closed].flatMap((room) => stageOf(room, labels) ?? []) : []),
    [lasting, labels, isOverview],
  );
  const layoutOptions = useMemo(() => ({ ...appearance, style }), [appearance, style]);
  const draft = useGalaxyLayout({
    projects,
    galaxy,
    focusClusterId,
    aspect: lasting.open.frame,
    options: layoutOptions,
    usage: usage.ledger,
    usageTime: usage.now,
  });
  const scene = homeSceneKey(focusClusterId, style);
  const placement = useGalaxyPlacement(draft.layout, scene, measured.window, lastingStages, !isEmpty);
  const { layout: placed } = placement;
  const folded = useMemo(() => foldGroups(placed), [placed]);
  const fit = useMemo(
    () => (stage ? fitGalaxyCamera(folded, size, labels, { stage }) : fitBesidePanels(folded, size, labels, obstacles)),
    [folded, size, labels, stage, obstacles],
  );
  const camera = useGalaxyCamera({
    viewportRef,
    size,
    fitted: placement.fitted(fit),
    obstacles,
    isDragging: options.isDragging,
    onMoveStart: options.onMoveStart,
  });

  const { restScale, sentTo } = camera;
  const { x, y } = sentTo.camera;
  const last = useRef<{ readonly folded: GalaxyLayout; readonly displayed: GalaxyLayout }>(undefined);
  const displayed = useMemo(() => {
    // If not all planets find room, those below the panels would be pushed onto others. They stay there, and are
    // reached by panning.
    const panels = stage && fitGalaxyToStage(folded, stage) ? stage.obstacles : [];
    const covered = panels.map((rect) => ({
      x: (rect.x - size.width / 2) / restScale + x,
      y: (rect.y - size.height / 2) / restScale + y,
      width: rect.width / restScale,
      height: rect.height / restScale,
    }));
    const next = displayGalaxyAt(folded, restScale, labels, stage?.brand, covered);
    const known = last.current?.folded === folded ? last.current.displayed : undefined;
    const same = known && isSamePicture(known, next) ? known : next;
    last.current = { folded, displayed: same };
    return same;
  }, [folded, restScale, x, y, labels, stage, size]);
  const edges = useMemo(
    () => galaxyStylePresentation(style).edges(displayed, { scale: restScale, brand: stage?.brand, labels }),
    [displayed, restScale, style, stage?.brand, labels],
  );

  // A camera holds for what it showed: other clusters or another window are seen whole first.
  const sight = useMemo(
    () => (measured.window ? sightOf(placed, measured.window) : undefined),
    [placed, measured.window],
  );
  const [sights] = useState(() => new Map<string, string>());
  const { setCamera } = camera;
  useLayoutEffect(() => {
    if (sight === undefined) return;
    const known = sights.get(scene);
    sights.set(scene, sight);
    if (known !== undefined && known !== sight && !placement.holdsCamera) setCamera(undefined);
  }, [sights, scene, sight, placement, setCamera]);

  const isOpen = options.hasKnowledge;
  const besidePanel = useViewBesidePanel({ layout: folded, stage, obstacles, isOpen, camera });

  const saveView = (): PlacementResult => {
    if (size.width === 0 || measured.frame.width === 0) return { ok: true };
    if (camera.override()) {
      return placement.saveView({ camera: besidePanel.cameraToKeep(), fitScale: camera.view().fitScale });
    }
    placement.keepPlaces();
    return { ok: true };
  };
  const latestSave = useLatest(saveView);
  useEffect(() => {
    const save = () => latestSave.current();
    window.addEventListener("pagehide", save);
    return () => {
      window.removeEventListener("pagehide", save);
      save();
    };
  }, [latestSave]);

  return {
    ...draft,
    scene,
    usage,
    measured,
    labels,
    placement,
    camera,
    displayed,
    edges,
    saveView,
    showAll: () => besidePanel.show(placement.fitCamera(fit)),
    /** What an arrangement of this page depends on. */
    arrangeOptions: { ...layoutOptions, aspectRatio: size.width / size.height, stage: lastingStages[0] },
  };
}

export type GalaxyScene = ReturnType<typeof useGalaxyScene>;

/** Whether two displays of one placed layout put everything in the same places. */
function isSamePicture(a: GalaxyLayout, b: GalaxyLayout): boolean {
  const isSame = (one: { readonly x: number; readonly y: number }, other: typeof one | undefined) =>
    one.x === other?.x && one.y === other.y;
  return (
    a.nodes.every((node, index) => isSame(node, b.nodes[index])) &&
    a.clusters.every((cluster, index) => {
      const other = b.clusters[index];
      return isSame(cluster, other) && cluster.rx === other?.rx && cluster.ry === other.ry;
    })
  );
}
