import { arrangeGalaxy } from "./arrangement";
import { fitCameraToViewport, fitGalaxyCamera } from "./camera";
import { gatherOnStage } from "./gathering";
import type { GalaxyCamera, GalaxyLayout, GalaxyLayoutOptions, LabelMetrics, Size, UsageLedger } from "./model";
import { settleGalaxyLayout } from "./settling";

export interface GalaxyArrangeRequest {
  readonly layout: GalaxyLayout;
  /** Of the viewport. */
  readonly size: Size;
  readonly options: GalaxyLayoutOptions;
  readonly usage: UsageLedger;
  readonly now: number;
  readonly fitLabels?: LabelMetrics | undefined;
}

export interface GalaxyArrangeResult {
  readonly layout: GalaxyLayout;
  readonly camera: GalaxyCamera;
  readonly fitScale: number;
}

export type GalaxyArrangeReply = { readonly result: GalaxyArrangeResult } | { readonly error: string };

/** The whole galaxy arranged anew, and the camera that shows it. */
export function runGalaxyArrange(request: GalaxyArrangeRequest): GalaxyArrangeResult {
  const { layout, size, options, usage, now, fitLabels } = request;
  const { stage } = options;
  const arranged = arrangeGalaxy(layout, { ...options, spacing: 1, pairLayouts: undefined, draft: false }, usage, now);
  const result = stage ? gatherOnStage(arranged, stage) : settleGalaxyLayout(arranged, "");
  const labels = fitLabels ?? stage?.labels;
  const { camera, scale } = labels
    ? fitGalaxyCamera(result, stage ?? size, labels, { stage })
    : fitCameraToViewport(result, size);
  return { layout: result, camera, fitScale: scale };
}
