import { useMemo } from "react";
import { fnv1a32 } from "../../../util/hash";
import type { GalaxyArrangeResult } from "../engine/arrange";
import { fitGalaxyToStage } from "../engine/camera";
import { gatherOnStage } from "../engine/gathering";
import type { CameraFit, GalaxyCamera, GalaxyLayout, GalaxyStage, Point } from "../engine/model";
import { settleGalaxyLayout } from "../engine/settling";
import { anchorsFromCheckpoint, applyAnchors, captureLayout, type GalaxyCheckpoint, seatNewcomers } from "./anchoring";
import { type GalaxyPlan, planGroupMove, planGroupPlacement, planStarMove } from "./editing";
import { isGalaxyPoint, type PlacementResult, placementFailure, sceneStyle } from "./scenes";
import { galaxyPlacements, usePlacementRevision } from "./store";

interface GalaxyView {
  readonly camera: GalaxyCamera;
  readonly fitScale: number;
}

/** A scene with the user's placements, and the ways to change them. Each refuses when the scene is another one now. */
export interface GalaxyPlacementBinding {
  readonly layout: GalaxyLayout;
  /** Whether the scene's own camera still shows what it showed when it was stored. */
  readonly holdsCamera: boolean;
  /** The scene's own camera, if it holds. */
  fitted(fit: CameraFit): CameraFit;
  /** The camera that shows everything, as a zoom of the scene's own. */
  fitCamera(fit: CameraFit): GalaxyCamera;
  checkpoint(view: GalaxyView, displayed: GalaxyLayout): GalaxyCheckpoint;
  previewStar(planetId: string, point: Point, checkpoint: GalaxyCheckpoint, target?: string | null): GalaxyPlan;
  moveStar(planetId: string, point: Point, checkpoint: GalaxyCheckpoint, target?: string | null): PlacementResult;
  moveGroup(reference: string, delta: Point, checkpoint: GalaxyCheckpoint): PlacementResult;
  place(
    reference: string,
    planetId: string,
    point: Point,
    checkpoint: GalaxyCheckpoint,
    members: readonly string[],
  ): PlacementResult;
  /** Stores an arrangement, unless something else was stored since the revision. */
  commitArrange(checkpoint: GalaxyCheckpoint, revision: number, result: GalaxyArrangeResult): PlacementResult;
  saveView(view: GalaxyView): PlacementResult;
  /** Stores the present places of all that was never stored, so that nothing that is opened or added later moves it. */
  keepPlaces(): void;
  /** Another scene may be restored when its cluster has gone with the edit. */
  restore(checkpoint: GalaxyCheckpoint, acrossFocus: boolean, revision: number): PlacementResult;
}

/** Stands for the clusters of a layout and the size of the window in which they are seen. */
export function sightOf({ clusters }: GalaxyLayout, window: string): string {
  const members = clusters.map(({ id, projectIds }) => JSON.stringify([id, projectIds.toSorted()])).sort();
  return `${window}:${fnv1a32(members.join()).toString(36)}`;
}

export function useGalaxyPlacement(
  layout: GalaxyLayout,
  scene: string,
  window: string,
  stages: readonly GalaxyStage[],
  enabled: boolean,
): GalaxyPlacementBinding {
  const revision = usePlacementRevision();
  const anchors = enabled ? galaxyPlacements.readAnchors(scene) : undefined;
  // `revision` rises when something was placed.
  const known = useMemo(
    () => (anchors ? applyAnchors(seatNewcomers(layout, anchors), anchors, { useMembership: false }) : layout),
    [layout, anchors, revision],
  );
  const own = anchors && !anchors.refit && anchors.sight === sightOf(known, window) ? anchors : undefined;
  const isOwn = own !== undefined;
  const isFolded = own?.isFolded === true;
  const kept = useMemo(() => {
    if (isFolded) return { ...known, isFolded };
    return anchors ? settleGalaxyLayout(known, "", anchors.nodes) : known;
  }, [known, anchors, isFolded]);
  // What the user has placed in a window of this size stays there, even if it is out of sight.
  const placed = useMemo(
    () => (isOwn || stages.length === 0 ? kept : gatherOnStage(kept, ...stages)),
    [isOwn, kept, stages],
  );
  return useMemo((): GalaxyPlacementBinding => {
    const shownIn = (shown: GalaxyLayout) => ({ sight: sightOf(shown, window), isFolded: shown.isFolded });
    const isCurrent = (checkpoint: GalaxyCheckpoint) => enabled && checkpoint.scene === scene;
    const commit = (checkpoint: GalaxyCheckpoint, plan: () => GalaxyPlan): PlacementResult => {
      if (!isCurrent(checkpoint)) return placementFailure("shell.sceneChanged");
      const result = plan();
      if (!result.ok) return result;
      return galaxyPlacements.commitScene({ ...result.anchors, ...shownIn(result.layout) }, result.layout);
    };
    return {
      layout: placed,
      holdsCamera: own !== undefined,
      fitted: (fit) => (own ? { camera: own.defaultCamera, scale: own.fitScale } : fit),
      fitCamera: ({ camera, scale }) => ({ ...camera, zoom: (camera.zoom * scale) / (own?.fitScale ?? scale) }),
      checkpoint: ({ camera, fitScale }, displayed) => ({
        scene,
        anchors,
        layout: displayed,
        naturalLayout: displayed === placed ? undefined : placed,
        camera,
        fitScale,
        topology: new Map(galaxyPlacements.readTopology()),
      }),
      previewStar: (planetId, point, checkpoint, target) =>
        isCurrent(checkpoint)
          ? planStarMove(planetId, point, checkpoint, target)
          : placementFailure("shell.sceneChanged"),
      moveStar: (planetId, point, checkpoint, target) =>
        commit(checkpoint, () => planStarMove(planetId, point, checkpoint, target)),
      moveGroup: (reference, delta, checkpoint) =>
        commit(checkpoint, () => planGroupMove(reference, delta, checkpoint)),
      place: (reference, planetId, point, checkpoint, members) =>
        commit(checkpoint, () => planGroupPlacement(reference, planetId, point, checkpoint, members)),
      commitArrange(checkpoint, startRevision, { layout: arranged, camera, fitScale }) {
        const isUnchanged =
          galaxyPlacements.getPlacementRevision() === startRevision &&
          galaxyPlacements.readAnchors(scene) === checkpoint.anchors;
        if (!isCurrent(checkpoint) || !isUnchanged) return placementFailure("shell.sceneChanged");
        const record = captureLayout(anchorsFromCheckpoint(checkpoint), arranged);
        // Without room for all of it, it is gathered on the page like any other.
        const hasRoom = stages.slice(0, 1).every((stage) => fitGalaxyToStage(arranged, stage));
        const shown = hasRoom ? { defaultCamera: camera, fitScale, ...shownIn(arranged) } : { refit: true };
        return galaxyPlacements.commitScene({ ...record, ...shown }, arranged);
      },
      saveView({ camera, fitScale }) {
        const isValid =
          isGalaxyPoint(camera) && [camera.zoom, fitScale].every((each) => Number.isFinite(each) && each > 0);
        if (!isValid) return placementFailure("shell.cameraInvalid");
        if (!enabled) return { ok: true };
        const topology = galaxyPlacements.readTopology();
        const record = anchorsFromCheckpoint({ scene, anchors, layout: placed, camera, fitScale, topology });
        return galaxyPlacements.save(scene, { ...record, ...shownIn(placed) });
      },
      keepPlaces() {
        const isKept = kept.nodes.every(({ id, clusterId }) => anchors?.nodes.get(id)?.clusterId === clusterId);
        if (!enabled || isKept) return;
        const record = anchorsFromCheckpoint({
          scene,
          anchors,
          layout: kept,
          camera: { x: kept.hub.x, y: kept.hub.y, zoom: 1 },
          fitScale: 1,
          topology: galaxyPlacements.readTopology(),
        });
        // Without room in the store they are laid out anew the next time.
        galaxyPlacements.save(scene, { ...record, refit: true });
      },
      restore(checkpoint, acrossFocus, startRevision) {
        if (galaxyPlacements.getTopologyRevision() !== startRevision) return placementFailure("shell.undoChanged");
        const isReachable =
          checkpoint.scene === scene || (acrossFocus && sceneStyle(checkpoint.scene) === sceneStyle(scene));
        if (!isReachable) return placementFailure("shell.sceneChanged");
        return galaxyPlacements.save(checkpoint.scene, checkpoint.anchors, checkpoint.topology);
      },
    };
  }, [anchors, own, enabled, scene, kept, placed, stages, window]);
}
