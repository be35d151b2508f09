/*
 * Keeps the compiled programs of one graphics context in a map by name. `programsForMotion`
 * derives the names a scene's motion needs, `ensure` compiles on first use, and `keepOnly` frees
 * those no longer named. Sky and plain layers are compiled at creation and stay until the whole
 * set is disposed of.
 */
import type { WeatherMotion } from "../scene/types";
import { compileWeatherProgram, type WeatherProgram } from "./program";
import { BOLT_FRAGMENT, BOLT_VERTEX } from "./shaders/bolt";
import {
  CLOUD_FLOW_FRAGMENT,
  CROSS_FADE_FRAGMENT,
  LAYER_FRAGMENT,
  SKY_FRAGMENT,
  STARS_FRAGMENT,
} from "./shaders/layers";
import { LENS_DROP_FRAGMENT, LENS_DROP_VERTEX } from "./shaders/lensDrops";
import { RAIN_FRAGMENT, RAIN_VERTEX, SNOW_FRAGMENT, SNOW_VERTEX } from "./shaders/particles";

/**
 * The fragment source comes first. Where the second entry is absent, `vertex` is undefined below
 * and the compiler falls back to its full-screen vertex stage.
 */
const SOURCES = {
  sky: [SKY_FRAGMENT],
  layer: [LAYER_FRAGMENT],
  cloudFlow: [CLOUD_FLOW_FRAGMENT],
  stars: [STARS_FRAGMENT],
  rain: [RAIN_FRAGMENT, RAIN_VERTEX],
  lensDrops: [LENS_DROP_FRAGMENT, LENS_DROP_VERTEX],
  snow: [SNOW_FRAGMENT, SNOW_VERTEX],
  lightning: [BOLT_FRAGMENT, BOLT_VERTEX],
  crossFade: [CROSS_FADE_FRAGMENT],
} as const;

export type ProgramName = keyof typeof SOURCES;

const ALWAYS: readonly ProgramName[] = ["sky", "layer"];

/** What a moving scene draws with, beside sky and plain layers. */
export function programsForMotion(motion: WeatherMotion | null): ProgramName[] {
  if (!motion) return [];
  const { clouds, stars, precipitation, snowfall, lightning } = motion;
  // The values are only tested for truth. Rain with a `lensCount` of 0 therefore asks for "rain"
  // but not for "lensDrops".
  const wanted: Readonly<Partial<Record<ProgramName, unknown>>> = {
    cloudFlow: clouds,
    stars,
    rain: precipitation,
    lensDrops: precipitation && precipitation.lensCount > 0,
    snow: snowfall,
    lightning,
  };
  return (Object.keys(wanted) as ProgramName[]).filter((name) => wanted[name]);
}

/** Compiled programs, which exist only while a scene needs them. */
export function createProgramSet(gl: WebGL2RenderingContext) {
  const programs = new Map<ProgramName, WeatherProgram>();
  const ensure = (name: ProgramName) => {
    let program = programs.get(name);
    if (!program) {
      const [fragment, vertex] = SOURCES[name];
      // A compile error leaves here before the map is touched, so no broken program is stored and
      // a later call tries again.
      program = compileWeatherProgram(gl, fragment, vertex);
      programs.set(name, program);
    }
    return program;
  };
  const remove = (name: ProgramName) => {
    // A name that is not in the map is passed over quietly.
    programs.get(name)?.dispose();
    programs.delete(name);
  };
  for (const name of ALWAYS) ensure(name);
  return {
    ensure,
    remove,
    // Does not compile: an undefined result tells the drawing code to skip the effect or use the
    // plain layer.
    get: (name: ProgramName) => programs.get(name),
    /** Leaves the cross-fade alone: it ends by itself. */
    keepOnly(names: readonly ProgramName[]) {
      for (const name of [...programs.keys()]) {
        // With sky, layer, rain, snow and crossFade present, keeping only "rain" removes just
        // snow.
        if (name !== "crossFade" && !ALWAYS.includes(name) && !names.includes(name)) remove(name);
      }
    },
    size: () => programs.size,
    dispose() {
      for (const name of [...programs.keys()]) remove(name);
    },
  };
}

export type ProgramSet = ReturnType<typeof createProgramSet>;
