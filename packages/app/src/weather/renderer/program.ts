/*
 * Compiles and links shader pairs and wraps each result in a small object that sets uniforms by
 * name. A failure at any stage throws with the driver's log where there is one, after freeing what
 * was allocated. Uniform calls act on the program in use, so `use` has to come before the setters.
 */
import { FULL_SCREEN_VERTEX } from "./shaders/common";

/**
 * A type of its own lets a caller tell a lost context, which may be restored, from a failure that
 * ends the work.
 */
export class WeatherContextLostError extends Error {
  override name = "WeatherContextLostError";
  constructor() {
    super("Weather graphics context lost");
  }
}

/** Throws what the context has to complain about: its loss, or the given problem with the code. */
export function checkContext(gl: WebGL2RenderingContext, problem: string): void {
  const code = gl.getError();
  // Tested before the code, because a lost context yields an error code too and would be blamed on
  // the given problem.
  if (gl.isContextLost()) throw new WeatherContextLostError();
  if (code !== gl.NO_ERROR) throw new Error(`${problem} (${code})`);
}

export interface WeatherProgram {
  readonly use: () => void;
  /** One to four numbers. */
  readonly set: (name: string, ...values: readonly number[]) => void;
  /** As an unsigned whole number, for the hashes. */
  readonly setSeed: (name: string, seed: number) => void;
  /** The texture unit of an image. */
  readonly setUnit: (name: string, unit: number) => void;
  readonly dispose: () => void;
}

function compileStage(gl: WebGL2RenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type);
  if (!shader) throw new Error("Unable to allocate weather shader");
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  // The log has to be read before the shader is deleted.
  const log = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(log || "Weather shader compilation failed");
}

export function compileWeatherProgram(
  gl: WebGL2RenderingContext,
  fragmentSource: string,
  vertexSource: string = FULL_SCREEN_VERTEX,
): WeatherProgram {
  const program = gl.createProgram();
  if (!program) throw new Error("Unable to allocate weather program");
  const shaders: WebGLShader[] = [];
  try {
    shaders.push(compileStage(gl, gl.VERTEX_SHADER, vertexSource));
    shaders.push(compileStage(gl, gl.FRAGMENT_SHADER, fragmentSource));
    for (const shader of shaders) gl.attachShader(program, shader);
    gl.linkProgram(program);
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
      throw new Error(gl.getProgramInfoLog(program) || "Weather shader link failed");
    }
    // A shader still attached would only be marked for deletion; once detached, the deletion in
    // `finally` frees it at once.
    for (const shader of shaders) gl.detachShader(program, shader);
  } catch (error) {
    gl.deleteProgram(program);
    throw error;
  } finally {
    // Runs on success and failure alike. If the fragment stage fails, the vertex shader is already
    // listed and goes here, while `compileStage` has deleted the failed one.
    for (const shader of shaders) gl.deleteShader(shader);
  }

  const locations = new Map<string, WebGLUniformLocation | null>();
  const locate = (name: string) => {
    let location = locations.get(name);
    // `undefined` means not asked yet, while null is a remembered answer: the program has no such
    // active uniform. WebGL ignores values sent to a null location, so setting one does nothing.
    if (location === undefined) {
      location = gl.getUniformLocation(program, name);
      locations.set(name, location);
    }
    return location;
  };
  return {
    use: () => gl.useProgram(program),
    set(name, ...values) {
      const location = locate(name);
      // The number of values picks the call and must match the type in the shader: two numbers
      // need a `vec2`.
      if (values.length === 1) gl.uniform1fv(location, values);
      else if (values.length === 2) gl.uniform2fv(location, values);
      else if (values.length === 3) gl.uniform3fv(location, values);
      else gl.uniform4fv(location, values);
    },
    // `>>> 0` drops the fraction and wraps into 32 bits: 3.7 becomes 3, and -1 becomes 4294967295.
    setSeed: (name, seed) => gl.uniform1ui(locate(name), seed >>> 0),
    setUnit: (name, unit) => gl.uniform1i(locate(name), unit),
    dispose: () => gl.deleteProgram(program),
  };
}
