import { multiply, type OrbitPose, onCircle, TAU } from "./ringGeometry";
import { RING_PICTURE } from "./ringPicture";

export type AffineMatrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/** Places the carrier's unit circle in the picture; a growing spin moves the opening clockwise. */
export function planeMatrixForPose({ spin, tilt, bank }: OrbitPose): AffineMatrix {
  if (![spin, tilt, bank].every(Number.isFinite)) throw new RangeError("Perspective pose must be finite");
  const [co, si] = onCircle(spin % TAU);
  return [...multiply(RING_PICTURE.basis, [co, si, -si, co]), ...RING_PICTURE.center];
}
