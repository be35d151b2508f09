import { useLayoutEffect, useRef } from "react";
import { fitBesidePanel, sidePanel } from "../engine/camera";
import type { GalaxyCamera, GalaxyLayout, GalaxyStage, Rect } from "../engine/model";
import type { GalaxyCameraControl } from "./useGalaxyCamera";

export interface BesidePanelOptions {
  readonly layout: GalaxyLayout;
  /** Nothing while a cluster is shown alone. */
  readonly stage: GalaxyStage | undefined;
  readonly obstacles: readonly Rect[];
  readonly isOpen: boolean;
  readonly camera: GalaxyCameraControl;
}

/**
 * All planets stay in their places when the panel of shared knowledge opens over them. So the view goes aside, and comes
 * back when the panel closes, unless it was moved by hand meanwhile.
 */
export function useViewBesidePanel(options: BesidePanelOptions) {
  const { layout, stage, obstacles, isOpen, camera } = options;
  /** How the view stood when the panel opened, and where it went, if it had to. */
  const aside = useRef<{ readonly from: GalaxyCamera; readonly sent: GalaxyCamera; readonly to?: GalaxyCamera }>(
    undefined,
  );
  useLayoutEffect(() => {
    if (!stage) return;
    const panel = isOpen && sidePanel(obstacles, stage);
    // Also after an arrangement, which has shown the whole galaxy again.
    if (panel && (!aside.current || !camera.override())) {
      const view = camera.view();
      const fit = fitBesidePanel(layout, stage, panel, obstacles, view);
      const opened = { from: camera.latestCamera(), sent: camera.sentTo.camera };
      aside.current = fit ? { ...opened, to: { ...fit.camera, zoom: fit.scale / view.fitScale } } : opened;
      if (aside.current.to) camera.setCamera(aside.current.to);
    } else if (!isOpen && aside.current) {
      const { from, sent, to } = aside.current;
      aside.current = undefined;
      if (camera.latestCamera() === to) camera.returnTo(from, sent);
    }
  });
  return {
    /** The camera that is worth keeping. */
    cameraToKeep(): GalaxyCamera {
      const latest = camera.latestCamera();
      return latest === aside.current?.to ? aside.current.from : latest;
    },
    /** Goes to a view as if the panel opened there. */
    show(next: GalaxyCamera): void {
      aside.current = undefined;
      camera.setCamera(next);
    },
  };
}
