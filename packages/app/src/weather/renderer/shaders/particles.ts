/*
 * Draws rain and snow as instanced quads. The vertex shaders hash the instance number into a depth
 * that drives size, speed and opacity together, so near particles are larger, faster and brighter.
 * Each fall wraps over a span taller than the view, which keeps the jump back to the top out of
 * sight. The fragment shaders cut the streak or flake out of the quad and give premultiplied
 * colour.
 */
import { HASH, HEAD, QUAD } from "./common";

// Where each drop and flake is follows from its number, the seed and the time: nothing is stored.

const GUST = `
float weatherGust(float t) { return 0.014 * sin(0.19 * t + 0.7) + 0.012 * sin(0.071 * t); }
float weatherGustIntegral(float t) {
  return 0.014 / 0.19 * (cos(0.7) - cos(0.19 * t + 0.7)) + 0.012 / 0.071 * (1.0 - cos(0.071 * t));
}
`;

/**
 * With a view 800 high and a streak 20 long, the span is 880: an age of 2000 is generation 2 with
 * progress 240, so y is 200. `weatherGustIntegral` must stay the integral of `weatherGust`, since
 * its difference over the lifetime is the way the gusts have carried the streak. Speeds must be
 * above 0 because the lifetime divides by them. In the detailed form 62% of the streaks are far,
 * 30% in between and 8% near.
 */
export const RAIN_VERTEX = `${HEAD}${HASH}${QUAD}${GUST}
uniform vec2 uSize, uSpeed, uLength;
uniform float uTime, uDensity, uDrift, uDetail;
uniform uint uSeed;
out vec2 vLocal;
out float vOpacity;
void main() {
  vec2 local = quadCorner() * 2.0 - 1.0;
  uint id = uint(gl_InstanceID) + uSeed;
  float W = uSize.x, H = uSize.y, t = uTime;
  float a = hashUnit(7u * id + 1u), b = hashUnit(7u * id + 2u), depth = hashUnit(7u * id + 3u);
  float x, y, len, width, alpha, slant;
  if (uDetail < 0.5) {
    float speed = mix(uSpeed.x, uSpeed.y, depth);
    len = mix(uLength.x, uLength.y, depth * depth);
    y = mod(b * (H + 2.0 * len) + t * speed, H + 2.0 * len) - len;
    x = mod(a * W + t * speed * uDrift + 100.0 * W, W);
    width = mix(0.35, 0.7, depth);
    alpha = mix(0.10, 0.32, depth);
    slant = uDrift;
  } else {
    // Most rain lies far away; a few near streaks show the scale.
    float w = hashUnit(7u * id + 4u);
    float distance = depth < 0.62 ? mix(0.0, 0.24, w) : depth < 0.92 ? mix(0.34, 0.65, w) : mix(0.78, 1.0, w);
    float speed = mix(uSpeed.x, uSpeed.y, distance);
    len = mix(uLength.x, uLength.y, distance * distance) * mix(0.7, 1.2, hashUnit(7u * id + 5u));
    width = mix(0.26, 0.78, distance);
    // Each streak is born again above the view, elsewhere and as bright as chance has it.
    float span = H + 4.0 * len;
    float age = b * span + t * speed;
    float generation = floor(age / span);
    uint birth = hashUint32(37u * id + 13007u * uint(generation));
    float progress = age - generation * span;
    y = progress - 2.0 * len;
    // It has moved with the air since then: a new gust doesn't shift rain that fell before.
    float lifetime = progress / speed;
    float travel = speed * (uDrift * lifetime + weatherGustIntegral(t) - weatherGustIntegral(t - lifetime));
    slant = uDrift + weatherGust(t);
    x = mod(hashUnit(birth + 1u) * W + travel + 4.0 * W, W);
    float region = 0.73 + 0.18 * sin(x / W * 12.0 - 0.13 * t) + 0.09 * sin(x / W * 27.0 + 0.07 * t);
    alpha = mix(0.12, 0.48, distance) * mix(0.48, 1.12, hashUnit(birth + 2u)) * region;
  }
  vec2 position = vec2(x + local.x * width + local.y * len * 0.5 * slant, y + local.y * len * 0.5);
  gl_Position = clipOf(position / uSize);
  vLocal = local;
  vOpacity = alpha * uDensity;
}
`;

/**
 * The streak is brightest along its middle and falls to about 0.04 at the sides of the quad, so
 * thin streaks show no hard edge. Its ends fade over the outer half.
 */
export const RAIN_FRAGMENT = `${HEAD}
in vec2 vLocal;
in float vOpacity;
out vec4 color;
void main() {
  float a = exp(-3.2 * vLocal.x * vLocal.x) * (1.0 - smoothstep(0.48, 1.0, abs(vLocal.y))) * vOpacity;
  color = vec4(vec3(0.77, 0.85, 0.94) * a, a);
}
`;

/**
 * Size and speed come from `id`, not from `birth`: they set the span and so the generation that
 * `birth` is hashed from. Place, sway and spin come from `birth` and change with each fall. The
 * depth favours small flakes: 68% lie below 0.28 and only 6% above 0.78. The quad is narrowed
 * before it is rotated, which makes a flat flake seem to turn over.
 */
export const SNOW_VERTEX = `${HEAD}${HASH}${QUAD}
uniform vec2 uSize, uSpeed, uRadius;
uniform float uTime, uDrift;
uniform uint uSeed;
out vec2 vLocal;
flat out vec2 vCrystal;
flat out float vFacetLight;
flat out float vOpacity;
void main() {
  vec2 local = quadCorner() * 2.0 - 1.0;
  uint id = uint(gl_InstanceID) + uSeed;
  float W = uSize.x, H = uSize.y, t = uTime;
  float s = hashUnit(13u * id + 1u);
  float depth = s < 0.68 ? 0.40 * s : s < 0.94 ? 0.32 + 1.6 * (s - 0.68) : 0.78 + 3.6 * (s - 0.94);
  float radius = mix(uRadius.x, uRadius.y, depth * depth);
  float speed = mix(uSpeed.x, uSpeed.y, depth) * mix(0.82, 1.12, hashUnit(13u * id + 2u));
  float span = H + 8.0 * radius;
  float age = hashUnit(13u * id + 3u) * span + t * speed;
  float generation = floor(age / span);
  uint birth = hashUint32(127u * id + 15013u * uint(generation));
  float progress = age - generation * span;
  float offset = hashUnit(birth + 1u) * TAU;
  float rate = mix(0.35, 1.05, hashUnit(birth + 2u));
  float x = hashUnit(birth + 3u) * W + progress * uDrift;
  // Two rhythms, so that the flakes don't sway in step.
  x += sin(t * rate + offset) * mix(2.0, 16.0, depth) + sin(0.37 * t * rate + 2.3 * offset) * mix(1.0, 6.0, depth);
  x = mod(x + 4.0 * W, W);
  float y = progress - 4.0 * radius;
  float tilt = t * mix(0.65, 1.65, hashUnit(birth + 8u)) + 1.7 * offset;
  float facing = 0.76 * cos(tilt);
  float projected = mix(0.38, 1.0, sqrt(max(0.0, 1.0 - facing * facing)))
    * mix(0.64, 1.0, 0.5 + 0.5 * sin(0.73 * tilt + offset));
  float r = t * mix(-0.42, 0.42, hashUnit(birth + 4u)) + offset + 0.28 * sin(tilt);
  vec2 q = vec2(local.x * projected, local.y * mix(0.83, 1.0, 0.5 + 0.5 * cos(0.57 * tilt)));
  q = vec2(q.x * cos(r) + q.y * sin(r), -q.x * sin(r) + q.y * cos(r));
  gl_Position = clipOf((vec2(x, y) + q * radius) / uSize);
  vLocal = local;
  vCrystal = vec2(hashUnit(birth + 5u), mix(0.62, 1.0, hashUnit(birth + 6u)));
  vFacetLight = 0.86 + 0.14 * sqrt(projected);
  vOpacity = mix(0.28, 0.80, depth) * mix(0.65, 1.0, hashUnit(birth + 7u));
}
`;

/**
 * The outline is a circle with six arms, made uneven by a wave of three. The angle must be
 * multiplied by whole numbers: it jumps by a full turn at one side, and any other factor would
 * tear the outline there. The edge reaches 0.845 at most, so the flake stays inside its quad.
 */
export const SNOW_FRAGMENT = `${HEAD}
in vec2 vLocal;
flat in vec2 vCrystal;
flat in float vFacetLight;
flat in float vOpacity;
out vec4 color;
void main() {
  vec2 p = vec2(vLocal.x, vLocal.y / vCrystal.y);
  float angle = atan(p.y, p.x);
  float edge = 0.68 + 0.10 * cos(6.0 * angle + 4.0 * vCrystal.x) + 0.065 * sin(3.0 * angle + 11.0 * vCrystal.x);
  float d = length(p) - edge;
  // A soft edge as wide as a pixel: tiny flakes would pop while they turn.
  float aa = max(0.025, 0.65 * fwidth(d));
  float facet = (0.88 + 0.12 * sin(3.0 * angle + 6.0 * vCrystal.x)) * vFacetLight;
  float a = (1.0 - smoothstep(-aa, aa, d)) * vOpacity;
  color = vec4(vec3(0.88, 0.94, 1.0) * facet * a, a);
}
`;
