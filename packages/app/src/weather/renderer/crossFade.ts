import { createFrameClock } from "./clock";
import { checkContext } from "./program";
import type { ProgramSet } from "./programs";
import { createTexture } from "./textures";

const CROSS_FADE_MS = 600;

/** Lets the last picture of a scene fade over the next one. */
export function createCrossFade(gl: WebGL2RenderingContext, programs: ProgramSet) {
  const clock = createFrameClock();
  let snapshot: WebGLTexture | undefined;
  let bytes = 0;

  const end = () => {
    if (!snapshot) return;
    gl.deleteTexture(snapshot);
    programs.remove("crossFade");
    snapshot = undefined;
    bytes = 0;
    clock.reset();
  };

  return {
    clock,
    isRunning: () => snapshot !== undefined,
    bytes: () => bytes,
    progress: () => (snapshot ? Math.min(1, clock.elapsed() / CROSS_FADE_MS) : 1),
    /** Keeps what the canvas shows now. */
    begin(width: number, height: number, now: number) {
      end();
      gl.bindFramebuffer(gl.FRAMEBUFFER, null);
      snapshot = createTexture(gl, "Unable to allocate weather transition snapshot");
      gl.copyTexImage2D(gl.TEXTURE_2D, 0, gl.RGB, 0, 0, width, height, 0);
      checkContext(gl, "Weather transition snapshot copy failed");
      bytes = width * height * 4;
      programs.ensure("crossFade");
      clock.step(now);
    },
    draw() {
      if (!snapshot) return;
      const share = clock.elapsed() / CROSS_FADE_MS;
      if (share >= 1) {
        end();
        return;
      }
      const program = programs.ensure("crossFade");
      gl.bindFramebuffer(gl.FRAMEBUFFER, null);
      gl.enable(gl.BLEND);
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      gl.activeTexture(gl.TEXTURE0);
      gl.bindTexture(gl.TEXTURE_2D, snapshot);
      program.use();
      program.setUnit("uSnapshot", 0);
      program.set("uOpacity", 1 - share);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    },
    end,
  };
}
