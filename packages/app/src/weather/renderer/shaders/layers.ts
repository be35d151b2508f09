/*
 * Holds the fragment shaders that paint the sky, the picture layers and the fade between two
 * views. The layer shaders share one mapping from the view to a place in the picture, and the
 * still and the flowing clouds share the lightning as well. The light is placed by `vUv`, so it
 * keeps its place in the view however a layer is cropped. Colours are premultiplied throughout,
 * which is why opacity scales all four channels.
 */
import { HASH, HEAD } from "./common";

/**
 * The glow is laid on as a screen blend, so it brightens without passing 1: a sky of 0.5 under a
 * glow of 0.4 gives 1 - 0.5 * 0.6 = 0.7. `uAspect` stretches the horizontal distance to keep the
 * glow round.
 */
export const SKY_FRAGMENT = `${HEAD}
in vec2 vUv;
out vec4 color;
uniform vec3 uTop, uBottom, uGlowColor;
uniform vec4 uGlow;
uniform float uAspect;
void main() {
  vec3 sky = mix(uTop, uBottom, clamp(vUv.y, 0.0, 1.0));
  if (uGlow.w != 0.0) {
    float d = length((vUv - uGlow.xy) * vec2(uAspect, 1.0)) / max(0.0001, uGlow.z);
    float g = max(0.0, 1.0 - d) * uGlow.w;
    sky = 1.0 - (1.0 - sky) * (1.0 - uGlowColor * g);
  }
  color = vec4(sky, 1.0);
}
`;

/**
 * `uRect` is corner and size in the view, `uCrop` scale and offset in the picture. With a rect
 * from 0.25 that is 0.5 wide, `vUv.x` = 0.5 is local 0.5; a crop of scale 0.5 and offset 0.25 then
 * reads the picture at 0.5. `isOutside` is asked about the local point, so the source point may
 * leave 0 to 1 where a texture repeats.
 */
const LAYER = `
in vec2 vUv;
out vec4 color;
uniform sampler2D uImage;
uniform vec4 uCrop, uRect;
uniform float uOpacity;
vec2 localPoint() { return (vUv - uRect.xy) / uRect.zw; }
vec2 sourcePoint() { return localPoint() * uCrop.xy + uCrop.zw; }
bool isOutside(vec2 p) { return any(lessThan(p, vec2(0.0))) || any(greaterThan(p, vec2(1.0))); }
`;

/** A flash lights the clouds from inside, in two lobes: dense cloud carries more light than its thin edges. */
const ILLUMINATE = `
uniform vec4 uLightning, uLightningShape;
uniform float uLightningAspect;
vec4 illuminateCloud(vec4 material, vec2 p) {
  if (uLightning.z <= 0.0) return material;
  vec2 o = (p - uLightning.xy) * vec2(uLightningAspect, 1.0);
  float c = cos(uLightningShape.z), s = sin(uLightningShape.z);
  vec2 q = vec2(o.x * c + o.y * s, -o.x * s + o.y * c) / (max(vec2(0.35), uLightningShape.xy) * max(0.001, uLightning.w));
  float separation = 0.22 + 0.07 * sin(0.013 * uLightningShape.w);
  vec2 upper = (q - vec2(-separation, -0.16)) * vec2(0.86, 1.38);
  vec2 lower = (q - vec2(0.8 * separation, 0.20)) * vec2(1.22, 0.90);
  float lobes = 0.62 * exp(-2.4 * dot(upper, upper)) + 0.48 * exp(-3.1 * dot(lower, lower));
  float density = smoothstep(0.025, 0.72, material.a);
  float luminance = dot(material.rgb / max(0.001, material.a), vec3(0.2126, 0.7152, 0.0722));
  float transport = mix(0.38, 1.0, density) * (0.76 + 0.24 * (1.0 - luminance));
  float scattering = min(1.0, lobes) * transport * uLightning.z;
  vec3 headroom = max(vec3(0.0), vec3(material.a) - material.rgb);
  return vec4(material.rgb + headroom * vec3(0.50, 0.61, 0.84) * scattering * 0.68, material.a);
}
`;

// Each samples before it discards: without neighbours the GPU couldn't choose the size of the image.
export const LAYER_FRAGMENT = `${HEAD}${LAYER}${ILLUMINATE}
void main() {
  vec4 texel = texture(uImage, sourcePoint());
  if (isOutside(localPoint())) discard;
  color = illuminateCloud(texel * uOpacity, vUv);
}
`;

/**
 * Takes the picture twice, pushed along the flow by two phases, and mixes the two; `uPhase.z` is
 * the weight of the first. A phase can start over unseen only while its own sample weighs nothing.
 * In the flow texture, red and green hold the direction, with 0.5 as rest, and blue scales it:
 * (0.75, 0.5, 0.5) moves by 0.25 of `uDisplacement.x`.
 */
export const CLOUD_FLOW_FRAGMENT = `${HEAD}${LAYER}${ILLUMINATE}
uniform sampler2D uFlow;
uniform vec4 uPhase;
uniform vec2 uDisplacement, uDrift;
uniform float uAdvection;
vec4 cloudSample(vec2 source) {
  // Not wrapped: the textures repeat by themselves, and a jump here would show as a seam.
  vec2 p = source + vec2(uAdvection, 0.0);
  vec3 f = texture(uFlow, p).rgb;
  vec2 offset = (f.xy * 2.0 - 1.0) * f.z * uDisplacement;
  vec4 first = texture(uImage, p + offset * uPhase.x + uDrift);
  vec4 second = texture(uImage, p + offset * uPhase.y + uDrift);
  return mix(second, first, uPhase.z);
}
void main() {
  vec4 texel = cloudSample(sourcePoint());
  if (isOutside(localPoint())) discard;
  color = illuminateCloud(texel * uOpacity, vUv);
}
`;

/**
 * All pixels of a grid cell share one hash, so a star pulses as a whole. `uStar` holds the
 * strength, the slowest and fastest rate, and the share of cells that twinkle. Subtracting
 * `sin(phase)` makes the pulse 0 at time 0, so the twinkling sets in from the still picture
 * without a jump. Alpha stays unchanged.
 */
export const STARS_FRAGMENT = `${HEAD}${LAYER}${HASH}
uniform float uTime;
uniform uint uSeed;
uniform vec4 uStar;
uniform vec2 uGrid;
void main() {
  vec2 source = sourcePoint();
  vec4 star = texture(uImage, source) * uOpacity;
  if (isOutside(localPoint())) discard;
  color = vec4(0.0);
  if (star.a == 0.0) return;
  vec2 c = source * uGrid;
  ivec2 cell = ivec2(floor(c));
  uint id = hashUint32(uint(cell.x + cell.y * int(uGrid.x)) + uSeed);
  float twinkles = hashUnit(id + 7u) < uStar.w ? 1.0 : 0.0;
  float phase = hashUnit(id + 13u) * 6.283185307179586;
  float rate = mix(uStar.y, uStar.z, hashUnit(id + 19u));
  // A star across a cell's border must not flash in two halves.
  vec2 edge = smoothstep(0.0, 0.12, min(fract(c), 1.0 - fract(c)));
  float pulse = 0.5 * (sin(uTime * rate + phase) - sin(phase));
  color = vec4(clamp(star.rgb * (1.0 + pulse * uStar.x * twinkles * edge.x * edge.y), 0.0, 1.0), star.a);
}
`;

/** What the canvas showed before, over what it shows now. */
export const CROSS_FADE_FRAGMENT = `${HEAD}
in vec2 vUv;
out vec4 color;
uniform sampler2D uSnapshot;
uniform float uOpacity;
void main() { color = vec4(texture(uSnapshot, vec2(vUv.x, 1.0 - vUv.y)).rgb, 1.0) * uOpacity; }
`;
