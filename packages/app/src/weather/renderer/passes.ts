/*
 * Issues the WebGL calls that paint one prepared frame from back to front: sky, image layers with
 * a lightning bolt among them, rain or snow, and lens drops. `drawScene` works out the time, the
 * sunlight and the lightning once and passes them down to the passes. The passes share the
 * context's blend, scissor and texture state, so each sets what it depends on or relies on
 * `drawScene` having reset it. Programs for moving effects are looked up and not compiled here;
 * where one is absent, its effect is skipped or drawn as a plain layer.
 */
import { clamp, flowPhase, solarTransmission, wrapUnit } from "../scene/sampling";
import type { Precipitation, Snowfall, StarTwinkle, WeatherLayerMotion } from "../scene/types";
import type { BackgroundTarget } from "./backgroundTarget";
import type { DrawLayer, PreparedFrame } from "./frame";
import { type LightningEvent, lightningEventAt } from "./lightning";
import type { WeatherProgram } from "./program";
import type { ProgramSet } from "./programs";
import { BOLT_INSTANCES } from "./shaders/bolt";

/**
 * Stands in for a missing input seed in rain, snow and lightning; stars and lens drops have
 * fallbacks of their own.
 */
const PARTICLE_SEED = 32957;
const STAR_SEED = 73021;
const LENS_SEED = 731;
const MOST_LENS_DROPS_NARROW = 3;
const NARROW_VIEW = 500;

export interface DrawTools {
  readonly gl: WebGL2RenderingContext;
  readonly programs: ProgramSet;
  /** Exists while lens drops need to see the scene behind them. */
  readonly background: BackgroundTarget;
}

/** Draws one frame, up to the cross-fade. Answers whether clouds flowed in it. */
export function drawScene(tools: DrawTools, frame: PreparedFrame, motionTimeMs: number): boolean {
  const { gl, background } = tools;
  const { scene, viewport, size, moving } = frame;
  // A still frame is drawn as of time 0, so it looks the same whatever the motion clock says.
  const timeMs = moving ? motionTimeMs : 0;
  const lightning =
    moving && scene.motion?.lightning
      ? lightningEventAt(timeMs, frame.input.seed ?? PARTICLE_SEED, scene.motion.lightning)
      : undefined;
  const light = scene.solar
    ? solarTransmission(scene.layers, scene.solar.center, scene.solar.radius, viewport.width, viewport.height, timeMs)
    : 1;

  // The target decides where the scene goes. If it exists, the finished picture is copied to the
  // canvas further down.
  gl.bindFramebuffer(gl.FRAMEBUFFER, background.framebuffer());
  gl.viewport(0, 0, size.width, size.height);
  drawSky(tools, frame);
  gl.enable(gl.BLEND);

  let hasFlow = false;
  let hasBolt = false;
  for (const drawLayer of frame.layers) {
    // The bolt goes in just before the first main cloud layer, so that this layer covers part of
    // it. `hasBolt` keeps it to one bolt if several layers carry the id; without such a layer none
    // is drawn.
    if (drawLayer.layer.id === "cloud-main" && lightning && !hasBolt) {
      // The scissor box of the layer before would otherwise cut the bolt off.
      gl.disable(gl.SCISSOR_TEST);
      drawBolt(tools, frame, lightning);
      hasBolt = true;
    }
    // The call stands left of `||` so that it runs for each layer; the other way round, drawing
    // would stop after the first layer that flows.
    hasFlow = drawImageLayer(tools, frame, drawLayer, { timeMs, light, lightning }) || hasFlow;
  }
  // The last image layer may leave its scissor box and screen blending behind; particles need the
  // whole view and normal blending.
  gl.disable(gl.SCISSOR_TEST);
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  if (moving && scene.motion?.precipitation) drawRain(tools, frame, scene.motion.precipitation, timeMs / 1000);
  if (moving && scene.motion?.snowfall) drawSnow(tools, frame, scene.motion.snowfall, timeMs / 1000);
  if (background.exists()) {
    // The copy comes before the drops, which read the background as a texture: WebGL does not
    // allow sampling a texture while drawing into it.
    background.copyToCanvas(size.width, size.height);
    if (moving && scene.motion?.precipitation) drawLensDrops(tools, frame, scene.motion.precipitation, timeMs / 1000);
  }
  return hasFlow;
}

function drawSky({ gl, programs }: DrawTools, { top, bottom, glow, glowColor, size }: PreparedFrame) {
  const program = programs.ensure("sky");
  // The frame before ends with blending on, and the sky has to replace the old picture instead of
  // mixing with it.
  gl.disable(gl.BLEND);
  gl.disable(gl.SCISSOR_TEST);
  program.use();
  program.set("uTop", ...top);
  program.set("uBottom", ...bottom);
  program.set("uGlow", ...glow);
  program.set("uGlowColor", ...glowColor);
  program.set("uAspect", size.width / size.height);
  gl.drawArrays(gl.TRIANGLES, 0, 3);
}

/**
 * What stays the same for all image layers of one frame.
 */
interface Moment {
  readonly timeMs: number;
  /** The share of the sun that the clouds let through. */
  readonly light: number;
  readonly lightning: LightningEvent | undefined;
}

function drawImageLayer(tools: DrawTools, frame: PreparedFrame, drawLayer: DrawLayer, moment: Moment): boolean {
  const { gl, programs } = tools;
  const { layer, texture, rect, crop, flow, scissor } = drawLayer;
  const { moving, scene } = frame;
  // `get` gives nothing while the program is not compiled. The layer then falls through to the
  // plain program and is shown without its motion.
  const flowProgram = moving && layer.motion && flow ? programs.get("cloudFlow") : undefined;
  const twinkle = moving && layer.id === "stars" ? scene.motion?.stars : undefined;
  const starProgram = twinkle ? programs.get("stars") : undefined;
  const program = flowProgram ?? starProgram ?? programs.ensure("layer");

  gl.enable(gl.SCISSOR_TEST);
  gl.scissor(...scissor);
  // Both modes expect colours already multiplied by alpha. Screen adds the source to what its
  // colour leaves of the destination: 0.5 over 0.5 gives 0.5 + 0.5 × 0.5 = 0.75. The normal mode
  // takes the share left by the source's alpha instead.
  gl.blendFunc(gl.ONE, layer.blend === "screen" ? gl.ONE_MINUS_SRC_COLOR : gl.ONE_MINUS_SRC_ALPHA);
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, texture.handle);
  program.use();
  program.setUnit("uImage", 0);
  program.set("uCrop", crop.scaleX, crop.scaleY, crop.offsetX, crop.offsetY);
  program.set("uRect", ...rect);
  const { opticalBaseOpacity } = layer;
  // A layer with an optical base dims with the square of the light: base 0.8 at light 0.5 gives
  // 0.8 × 0.25 = 0.2. Its ordinary opacity is then ignored.
  program.set("uOpacity", opticalBaseOpacity === undefined ? layer.opacity : opticalBaseOpacity * moment.light ** 2);
  // The star program has uniforms of its own; the flow and plain programs both take the cloud
  // light.
  if (program === starProgram && twinkle) setTwinkle(program, twinkle, frame.input.seed, moment.timeMs);
  else setCloudLight(program, frame, layer.id, moment.lightning);
  if (flowProgram && layer.motion && flow) {
    // Unit 0 holds the image, so the flow map goes to unit 1, the number that `setFlow` gives to
    // `uFlow`. Unit 0 is made active again afterwards.
    gl.activeTexture(gl.TEXTURE1);
    gl.bindTexture(gl.TEXTURE_2D, flow.handle);
    gl.activeTexture(gl.TEXTURE0);
    setFlow(flowProgram, layer.motion, moment.timeMs);
  }
  gl.drawArrays(gl.TRIANGLES, 0, 3);
  return flowProgram !== undefined;
}

function setTwinkle(program: WeatherProgram, twinkle: StarTwinkle, seed: number = STAR_SEED, timeMs: number) {
  program.set("uTime", timeMs / 1000);
  program.setSeed("uSeed", seed);
  program.set("uStar", twinkle.amplitude, ...twinkle.rate, twinkle.selection);
  program.set("uGrid", ...twinkle.grid);
}

function setCloudLight(program: WeatherProgram, { viewport }: PreparedFrame, id: string, event?: LightningEvent) {
  const isLit = event && (id === "cloud-main" || id === "cloud-far");
  if (isLit) program.set("uLightning", event.center[0], event.center[1] + 0.2 * event.height, event.opacity, 0.21);
  else program.set("uLightning", 0, 0, 0, 0.21);
  program.set("uLightningAspect", viewport.width / viewport.height);
  // The third value moves with the shape: 0 gives -0.18, 1 gives -0.02 and 2 gives 0.14.
  program.set("uLightningShape", 1.8, 0.72, -0.18 + 0.16 * (event?.shapeId ?? 0), event?.eventSeed ?? 0);
}

function setFlow(program: WeatherProgram, motion: WeatherLayerMotion, timeMs: number) {
  const { first, second, weight } = flowPhase(timeMs, motion.periodSeconds);
  // Swings between -1 and 1 once per `driftSeconds`. With 40 seconds it reaches the full drift
  // after 10 and is back at zero after 20.
  const sway = Math.sin((2 * Math.PI * timeMs) / (motion.driftSeconds * 1000));
  const advection = (timeMs / 1000) * motion.advection;
  program.setUnit("uFlow", 1);
  program.set("uPhase", first, second, weight, 0);
  program.set("uDisplacement", ...motion.displacement);
  program.set("uDrift", motion.drift[0] * sway, motion.drift[1] * sway);
  // Only a picture that repeats horizontally can wrap its offset without a visible jump; others
  // keep the growing value.
  program.set("uAdvection", motion.periodicX ? wrapUnit(advection) : advection);
}

function drawBolt({ gl, programs }: DrawTools, { viewport }: PreparedFrame, event: LightningEvent) {
  const program = programs.get("lightning");
  if (!program || event.opacity <= 0) return;
  // The layer before may have left screen blending on. The next layer chooses its own mode again.
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  program.use();
  program.set("uSize", viewport.width, viewport.height);
  program.set("uBolt", ...event.center, event.width, event.height);
  program.set("uOpacity", event.opacity);
  program.set("uShape", event.shapeId);
  program.set("uAge", event.ageSeconds);
  program.setSeed("uEventSeed", event.eventSeed);
  gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, BOLT_INSTANCES);
}

/** As many as the area asks for, within limits. */
function particleCount({ viewport }: PreparedFrame, density: number, fewest: number, most: number): number {
  // At density 0.001 a view of 1000 by 500 gets 500 particles. One of 200 by 100 would get 20,
  // which rain raises to its minimum of 70.
  return clamp(Math.round(viewport.width * viewport.height * density), fewest, most);
}

/** What rain and snow have in common. */
function beginFalling(
  program: WeatherProgram,
  frame: PreparedFrame,
  fall: Precipitation | Snowfall,
  seconds: number,
): void {
  const { width, height } = frame.viewport;
  program.use();
  program.set("uSize", width, height);
  program.set("uTime", seconds);
  program.setSeed("uSeed", frame.input.seed ?? PARTICLE_SEED);
  // Speeds are given as shares of the view's height, so a fall takes equally long in any view: 0.5
  // becomes 400 in a view 800 high.
  program.set("uSpeed", fall.fallSpeed[0] * height, fall.fallSpeed[1] * height);
  program.set("uDrift", fall.driftRatio);
}

function drawRain({ gl, programs }: DrawTools, frame: PreparedFrame, rain: Precipitation, seconds: number) {
  const program = programs.get("rain");
  if (!program) return;
  beginFalling(program, frame, rain, seconds);
  program.set("uLength", ...rain.streakLength);
  // Night rain is drawn at three quarters: 0.8 becomes 0.6. This changes the uniform, not the
  // number of streaks.
  program.set("uDensity", frame.scene.atmosphere.rain * (frame.input.part === "night" ? 0.75 : 1));
  program.set("uDetail", rain.detail ? 1 : 0);
  gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, particleCount(frame, rain.density, 70, 2200));
}

function drawSnow({ gl, programs }: DrawTools, frame: PreparedFrame, snow: Snowfall, seconds: number) {
  const program = programs.get("snow");
  if (!program) return;
  beginFalling(program, frame, snow, seconds);
  program.set("uRadius", ...snow.radius);
  gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, particleCount(frame, snow.density, 60, 1800));
}

function drawLensDrops(tools: DrawTools, frame: PreparedFrame, rain: Precipitation, seconds: number) {
  const { gl, programs, background } = tools;
  const program = programs.get("lensDrops");
  if (!program) return;
  const { width, height } = frame.viewport;
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, background.texture());
  program.use();
  program.setUnit("uBackground", 0);
  program.set("uSize", width, height);
  program.set("uTime", seconds);
  program.setSeed("uSeed", frame.input.seed ?? LENS_SEED);
  program.set("uSlideSeconds", rain.lensSlideSeconds);
  program.set("uDetail", rain.detail ? 1 : 0);
  // Below a width of 500 at most three drops are drawn: a `lensCount` of 8 becomes 3, one of 2
  // stays 2. From 500 on the full count holds.
  const count = width < NARROW_VIEW ? Math.min(MOST_LENS_DROPS_NARROW, rain.lensCount) : rain.lensCount;
  gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, count);
}
