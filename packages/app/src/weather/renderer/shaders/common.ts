/** The start of every stage. */
export const HEAD = `#version 300 es
precision highp float;
precision highp int;
`;

/** One triangle that covers the view, made of vertex numbers alone. `vUv` runs from the upper left to the lower right. */
export const FULL_SCREEN_VERTEX = `${HEAD}
out vec2 vUv;
void main() {
  vec2 p = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);
  gl_Position = vec4(p * 2.0 - 1.0, 0.0, 1.0);
  vUv = vec2(p.x, 1.0 - p.y);
}
`;

/** The same numbers as `mix32` and `hashUnit` give outside. */
export const HASH = `
uint hashUint32(uint x) {
  x ^= x >> 16u; x *= 0x7feb352du;
  x ^= x >> 15u; x *= 0x846ca68bu;
  return x ^ (x >> 16u);
}
float hashUnit(uint n) { return float(hashUint32(n) & 0xffffffu) / 16777216.0; }
`;

/** An instanced square: corners of -1 or 1, and CSS pixels to clip space. */
export const QUAD = `
const float TAU = 6.283185307179586;
vec2 quadCorner() { return vec2(gl_VertexID & 1, gl_VertexID >> 1); }
vec4 clipOf(vec2 scene) { return vec4(scene * vec2(2.0, -2.0) + vec2(-1.0, 1.0), 0.0, 1.0); }
`;
