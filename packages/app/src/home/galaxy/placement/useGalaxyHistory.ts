import { useCallback, useState } from "react";
import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import type { GalaxyCamera } from "../engine/model";
import type { GalaxyCheckpoint } from "./anchoring";
import { galaxySignature, readStoredGroups, writeStoredGroups } from "./groups";
import { type PlacementResult, sceneStyle } from "./scenes";
import { galaxyPlacements } from "./store";
import type { GalaxyPlacementBinding } from "./useGalaxyPlacement";

const MAX_UNDO = 8;

export interface GalaxyUndoEntry {
  readonly checkpoint: GalaxyCheckpoint;
  readonly before: ProjectGalaxyDocument;
  readonly after: string;
  readonly revision: number;
  readonly kind: "drag" | "arrange";
  readonly dissolvedFocus?: string | undefined;
}

export const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

export function requireOk(result: PlacementResult, fallback: string): void {
  if (!result.ok) throw new Error(result.reason || fallback);
}

export interface GalaxyHistoryOptions {
  readonly scene: string;
  readonly galaxy: ProjectGalaxyDocument;
  readonly placement: GalaxyPlacementBinding;
  readonly focusClusterID: string | undefined;
  readonly restoreFocus: (clusterID: string) => void;
  readonly setCamera: (camera: GalaxyCamera) => void;
}

/** The last edit of each scene, which can be undone as long as nothing else was changed. */
export function useGalaxyHistory(options: GalaxyHistoryOptions) {
  const { scene, focusClusterID } = options;
  const signature = galaxySignature(options.galaxy);
  const [entries, setEntries] = useState<readonly GalaxyUndoEntry[]>([]);
  const forget = useCallback(() => setEntries([]), []);
  const remember = (entry: GalaxyUndoEntry) =>
    setEntries((known) =>
      [...known.filter(({ checkpoint }) => checkpoint.scene !== entry.checkpoint.scene), entry].slice(-MAX_UNDO),
    );

  const candidate = entries.findLast(
    ({ checkpoint, dissolvedFocus, after }) =>
      checkpoint.scene === scene ||
      (dissolvedFocus !== undefined &&
        focusClusterID === undefined &&
        sceneStyle(checkpoint.scene) === sceneStyle(scene) &&
        after === signature),
  );
  const canUndo = candidate?.after === signature && candidate.revision === galaxyPlacements.getTopologyRevision();

  /** Whether there was something to undo. */
  const undo = (): boolean => {
    if (!candidate || !canUndo) return false;
    const { checkpoint, before, after, revision, dissolvedFocus } = candidate;
    const current = readStoredGroups();
    const isCurrent = galaxySignature(current) === after && revision === galaxyPlacements.getTopologyRevision();
    if (!isCurrent) throw new Error("星群已更新，无法撤销旧操作");
    writeStoredGroups(before);
    const acrossFocus = dissolvedFocus !== undefined && checkpoint.scene !== scene;
    const result = options.placement.restore(checkpoint, acrossFocus, galaxyPlacements.getTopologyRevision());
    if (!result.ok) writeStoredGroups(current);
    requireOk(result, "撤销未能保存");
    if (acrossFocus) options.restoreFocus(dissolvedFocus);
    options.setCamera(checkpoint.camera);
    forget();
    return true;
  };

  return { remember, forget, undo, canUndo, kind: candidate?.kind };
}
