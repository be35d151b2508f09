import { RING_CARRIER } from "./ringCarrier";
import { BRAND_RING_GEOMETRY } from "./ringGeometry";
import { RING_PATHS } from "./ringPaths";

/** What the page needs to draw the ring. The build writes these values out, since deriving them would delay each start. */
export const RING_PICTURE = {
  center: RING_CARRIER.projectedCenter,
  basis: RING_CARRIER.projectedBasis,
  palette: BRAND_RING_GEOMETRY.palette,
  starTexture: BRAND_RING_GEOMETRY.starTexture,
  paths: RING_PATHS,
};
