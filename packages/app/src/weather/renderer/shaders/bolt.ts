/*
 * Builds the shaders that draw a lightning bolt as a chain of instanced quads. The segments of
 * `BOLT_PATHS` are written into the vertex shader as a constant array, and each instance number
 * picks a segment and one of its pieces. Neighbouring pieces compute the same end points, since
 * the shifts depend only on position, piece number and `uEventSeed`. The fragment shader then
 * turns each quad into a glowing line with round ends.
 */
import { BOLT_PATHS } from "../lightning";
import { HASH, HEAD, QUAD } from "./common";

/**
 * Makes every number a float literal in GLSL: 1 becomes "1.0", while 0.25 stays as it is.
 */
const decimal = (value: number) => (Number.isInteger(value) ? value.toFixed(1) : String(value));
/**
 * The order matters: the shader finds a segment by its place in this flat list, and each one must
 * hold the four numbers of a `vec4`.
 */
const SEGMENTS = BOLT_PATHS.flat().map((segment) => `vec4(${segment.map(decimal).join(", ")})`);
/**
 * Every shape needs exactly this many segments: shape 1, segment 3 is read at 1 * 20 + 3 = 23. The
 * shader also takes segments from 10 on as branches, grouped by fixed numbers in `branchProgress`.
 */
const SEGMENTS_A_SHAPE = 20;
/**
 * Tied to the steps of 0.25 in the shader. Instance 47 is segment 11, piece 3, which runs from
 * 0.75 to 1.
 */
const PIECES_A_SEGMENT = 4;

/**
 * With more than these 80 instances, the segment number would run on into the next shape.
 */
export const BOLT_INSTANCES = SEGMENTS_A_SHAPE * PIECES_A_SEGMENT;

/** `vChannel` is the place in a piece of the bolt, from its middle: across and along, in CSS pixels. */
export const BOLT_VERTEX = `${HEAD}${HASH}${QUAD}
const vec4 SEGMENTS[${SEGMENTS.length}] = vec4[${SEGMENTS.length}](
  ${SEGMENTS.join(",\n  ")}
);
uniform vec2 uSize;
uniform vec4 uBolt;
uniform float uOpacity, uShape, uAge;
uniform uint uEventSeed;
out vec2 vChannel;
flat out float vHalfLength;
out float vIntensity;

// The same point moves the same way wherever it is used: so the bolt stays in one piece.
vec2 sharedNode(vec2 p) {
  ivec2 g = ivec2(round((p + 1.0) * 10000.0));
  uint key = hashUint32(uint(g.x) + uint(g.y) * 17011u + uEventSeed);
  vec2 shift = vec2((hashUnit(key + 1u) - 0.5) * 0.045, (hashUnit(key + 2u) - 0.5) * 0.018);
  return p + shift * smoothstep(0.0, 0.10, p.y);
}
vec2 subdivision(vec4 segment, uint j, uint q) {
  float t = float(q) * 0.25;
  vec2 a = sharedNode(segment.xy), b = sharedNode(segment.zw), way = b - a;
  vec2 normal = normalize(vec2(-way.y, way.x));
  float jag = (hashUnit(uEventSeed + 157u * j + 1103u * q) - 0.5) * 0.40;
  return mix(a, b, t) + normal * length(way) * jag * sin(3.141592653589793 * t);
}
float branchProgress(uint j, float p) {
  if (j < 13u) return (float(j - 10u) + p) / 3.0;
  if (j < 15u) return (float(j - 13u) + p) / 2.0;
  if (j < 17u) return (float(j - 15u) + p) / 2.0;
  if (j < 19u) return (float(j - 17u) + p) / 2.0;
  return p;
}
void main() {
  vec2 corner = quadCorner(), local = corner * 2.0 - 1.0;
  uint j = uint(gl_InstanceID) / ${PIECES_A_SEGMENT}u, k = uint(gl_InstanceID) % ${PIECES_A_SEGMENT}u;
  vec4 segment = SEGMENTS[int(clamp(uShape, 0.0, 2.0)) * ${SEGMENTS_A_SHAPE} + int(j)];
  vec2 p0 = (uBolt.xy + subdivision(segment, j, k) * uBolt.zw) * uSize;
  vec2 p1 = (uBolt.xy + subdivision(segment, j, k + 1u) * uBolt.zw) * uSize;
  vec2 direction = normalize(p1 - p0), normal = vec2(-direction.y, direction.x);
  bool isBranch = j >= 10u;
  float progress = (float(k) + corner.y) * 0.25;
  float taper = isBranch
    ? mix(1.0, 0.16, pow(branchProgress(j, progress), 1.3))
    : mix(1.0, 0.62, mix(segment.y, segment.w, progress));
  float halfWidth = (isBranch ? 2.1 : 3.2) * mix(0.55, 1.0, sqrt(taper));
  vHalfLength = length(p1 - p0) * 0.5;
  vChannel = vec2(local.x * halfWidth, local.y * (vHalfLength + halfWidth));
  gl_Position = clipOf(((p0 + p1) * 0.5 + normal * vChannel.x + direction * vChannel.y) / uSize);
  float decay = isBranch ? exp(-max(0.0, uAge - 0.055) * 1.6) : 1.0;
  vIntensity = uOpacity * (isBranch ? 0.46 : 0.95) * taper * decay;
}
`;

/**
 * Measures the distance to the piece's middle line, not to its end points alone, so the ends come
 * out round and cover the joints. The core is solid up to 0.30 CSS pixels, with a faint halo
 * around it that has fallen to about 0.11 at a distance of 1. The colour is multiplied by its
 * alpha.
 */
export const BOLT_FRAGMENT = `${HEAD}
in vec2 vChannel;
flat in float vHalfLength;
in float vIntensity;
out vec4 color;
void main() {
  float d = length(vec2(vChannel.x, max(0.0, abs(vChannel.y) - vHalfLength)));
  float aa = max(0.20, 0.55 * fwidth(d));
  float core = 1.0 - smoothstep(0.30, 0.30 + aa, d);
  float a = clamp((core + 0.25 * exp(-0.85 * d * d)) * vIntensity, 0.0, 1.0);
  color = vec4(vec3(0.76, 0.84, 1.0) * a, a);
}
`;
