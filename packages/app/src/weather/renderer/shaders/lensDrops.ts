/*
 * Draws water drops that bend the picture behind them, from instance number, seed and time alone.
 * `uDetail` picks a plain or a detailed path in the vertex shader, and `vState.w` carries that
 * choice to the fragment shader. A detailed drop gets a new place with each whole cycle: at 3.4 it
 * is in cycle 3 with phase 0.4, and its slide is (0.4 - 0.25) / 0.63, about 0.24. `vVisibility` is
 * 0 at both ends of a phase, which hides the jump back to the top. Odd instances run on the right,
 * even ones on the left.
 */
import { HASH, HEAD, QUAD } from "./common";

/** Drops that run down a window pane near its edges. `vState` is radius, slide, phase and whether the drop is a detailed one. */
export const LENS_DROP_VERTEX = `${HEAD}${HASH}${QUAD}
uniform vec2 uSize;
uniform float uTime, uSlideSeconds, uDetail;
uniform uint uSeed;
out vec2 vLocal, vScene, vPoint;
flat out float vVisibility;
flat out vec2 vShape;
flat out vec4 vPath, vState;
void main() {
  vec2 corner = quadCorner(), local = corner * 2.0 - 1.0;
  uint id = uint(gl_InstanceID) + uSeed;
  float t = uTime, S = uSlideSeconds;
  float a = hashUnit(11u * id + 3u), b = hashUnit(11u * id + 5u);
  bool isRight = (gl_InstanceID & 1) == 1;
  float phase, x, y, radius;
  vec2 span;
  if (uDetail < 0.5) {
    phase = fract(t / (S * mix(0.8, 1.3, a)) + b);
    float travel = phase * phase * (0.7 + 0.3 * phase);
    x = (isRight ? 0.89 + 0.075 * a : 0.035 + 0.08 * a) + 0.002 * sin(10.0 * travel + 23.0 * b);
    y = 0.26 + 0.82 * travel;
    radius = mix(4.2, 7.3, hashUnit(11u * id + 7u));
    vShape = vec2(1.0);
    vPath = vec4(0.0);
    vState = vec4(radius, 0.0, 0.0, 0.0);
    vPoint = local;
    span = local * vec2(1.6, 4.4) * radius;
  } else {
    float cycle = t / (S * mix(0.85, 1.35, a)) + b;
    uint birth = hashUint32(73u * id + 15401u * uint(floor(cycle)));
    float side = hashUnit(birth + 3u);
    phase = fract(cycle);
    // A bead gathers for a while before it is heavy enough to run.
    float slide = clamp((phase - 0.25) / 0.63, 0.0, 1.0);
    float travel = slide * slide * (0.45 + 0.55 * slide);
    vec2 path = vec2(isRight ? 0.90 + 0.06 * side : 0.035 + 0.075 * side, mix(0.10, 0.33, hashUnit(birth + 5u)));
    x = path.x + 0.0015 * sin(6.0 * travel + 13.0 * side);
    y = path.y + 1.01 * travel;
    radius = mix(3.9, 6.7, hashUnit(birth + 7u));
    vShape = vec2(1.0 + 0.6 * slide, smoothstep(0.22, 0.5, phase) * (1.0 - smoothstep(0.76, 0.98, phase)));
    vPath = vec4(path, side, travel);
    vState = vec4(radius, slide, phase, 1.0);
    vPoint = vec2(1.8 * local.x, mix(-mix(1.5, 14.0, smoothstep(0.10, 0.82, slide)), 2.4, corner.y));
    span = vPoint * radius;
  }
  vLocal = local;
  vScene = (vec2(x, y) * uSize + span) / uSize;
  vVisibility = smoothstep(0.0, 0.08, phase) * (1.0 - smoothstep(0.90, 1.0, phase));
  gl_Position = clipOf(vScene);
}
`;

/**
 * `uBackground` must already hold the scene and can't be the texture being drawn into. The bend is
 * 0 in the middle and at r = 1, and strongest near r = 0.71, where a plain drop shifts the picture
 * by up to 2 pixels sideways. For the film, `past` recovers how far the drop had travelled at this
 * height: 0.505 below the start is 0.505 / 1.01 = 0.5. The numbers 1.01, 0.0015, 6.0, 13.0 and the
 * tail from 1.5 to 14.0 repeat those of the vertex shader; change both together, or the film
 * leaves the drop's path.
 */
export const LENS_DROP_FRAGMENT = `${HEAD}
in vec2 vLocal, vScene, vPoint;
flat in float vVisibility;
flat in vec2 vShape;
flat in vec4 vPath, vState;
out vec4 color;
uniform vec2 uSize;
uniform sampler2D uBackground;
const vec2 LIGHT = vec2(-0.5432, -0.8396);
const vec2 SHOULDER = vec2(0.8137, 0.5812);
float square(float x) { return x * x; }
vec3 refracted(vec2 bend) {
  vec2 p = clamp(vScene + bend, 0.001, 0.999);
  return texture(uBackground, vec2(p.x, 1.0 - p.y)).rgb;
}
void drawPlain() {
  vec2 body = vec2(vLocal.x * (1.8 + 0.45 * (vShape.x - 1.0)), (vLocal.y - 0.35) * 3.9 / vShape.x);
  float r = length(body);
  float mask = 1.0 - smoothstep(0.72, 1.0, r);
  float trail = (1.0 - smoothstep(0.07, 0.18, abs(vLocal.x))) * smoothstep(-0.95, -0.7, vLocal.y)
    * (1.0 - smoothstep(0.17, 0.32, vLocal.y));
  float coverage = max(mask, 0.12 * trail * vShape.y) * vVisibility;
  if (coverage < 0.001) discard;
  float rim = exp(-square((r - 0.77) * 16.0));
  float highlight = rim * max(0.0, dot(normalize(body + 0.001), LIGHT)) * 0.24;
  vec3 surface = refracted(body * sqrt(max(0.0, 1.0 - r * r)) * vec2(4.0, 3.5) / uSize) * (1.0 - 0.07 * rim) + highlight;
  color = vec4(surface * coverage, coverage);
}
void drawDetailed() {
  float slide = vState.y, phase = vState.z, side = vPath.z;
  vec2 body = vec2(vPoint.x / (0.72 + 0.10 * smoothstep(-0.7, 0.6, vPoint.y)), vPoint.y / (1.08 + 0.54 * slide));
  float r = length(body);
  float aa = max(0.035, 0.65 * fwidth(r));
  float mask = 1.0 - smoothstep(0.87 - aa, 0.87 + aa, r);
  // The film of water stays on the way that the drop took; it doesn't move along with the head.
  float past = clamp((vScene.y - vPath.y) / 1.01, 0.0, vPath.w);
  float away = (vScene.x - (vPath.x + 0.0015 * sin(6.0 * past + 13.0 * side))) * uSize.x;
  float behind = -vPoint.y;
  float age = clamp(behind / max(1.0, mix(1.5, 14.0, smoothstep(0.10, 0.82, slide))), 0.0, 1.0);
  float width = mix(0.43, 0.19, age) * (0.94 + 0.06 * sin(0.17 * vScene.y * uSize.y + 17.0 * side));
  float film = (1.0 - smoothstep(width, width + max(0.28, 0.6 * fwidth(away)), abs(away)))
    * smoothstep(0.45, 1.3, behind) * (1.0 - smoothstep(0.55, 1.0, age)) * smoothstep(0.08, 0.36, slide)
    * (1.0 - smoothstep(0.84, 0.99, phase)) * smoothstep(vPath.y, vPath.y + 1.0 / uSize.y, vScene.y);
  float coverage = max(0.64 * mask, 0.27 * film) * vVisibility;
  if (coverage < 0.001) discard;
  vec2 bend = body * sqrt(max(0.0, 1.0 - r * r)) * vec2(3.4, 2.7) / uSize + vec2(0.42 * away, 0.0) / uSize * film;
  // Broken reflections from one side; an even bright ring would look like a bubble.
  float meniscus = exp(-square((r - 0.77) * 15.0));
  vec2 direction = normalize(body + 0.001);
  float highlight = meniscus * pow(max(0.0, dot(direction, LIGHT)), 7.0) * 0.14;
  float shoulder = meniscus * pow(max(0.0, dot(direction, SHOULDER)), 9.0) * 0.045;
  float reflection = film * (0.018 + 0.025 * exp(-square((away + 0.4 * width) / 0.35)));
  vec3 surface = refracted(bend) * (1.0 - 0.025 * meniscus) + highlight + shoulder + reflection;
  color = vec4(surface * coverage, coverage);
}
void main() {
  if (vState.w > 0.5) drawDetailed();
  else drawPlain();
}
`;
