import { WeatherContextLostError } from "./program";
import { createTexture } from "./textures";

/** The frame without its lens drops, for them to bend. */
export function createBackgroundTarget(gl: WebGL2RenderingContext) {
  let texture: WebGLTexture | null = null;
  let framebuffer: WebGLFramebuffer | null = null;
  let size = { width: 0, height: 0 };
  return {
    exists: () => framebuffer !== null,
    texture: () => texture,
    /** Null is the canvas. */
    framebuffer: () => framebuffer,
    bytes: () => size.width * size.height * 4,
    ensure(width: number, height: number) {
      texture ??= createTexture(gl, "Unable to allocate weather background");
      framebuffer ??= gl.createFramebuffer();
      if (!framebuffer) throw new Error("Unable to allocate weather background framebuffer");
      if (size.width === width && size.height === height) return;
      gl.bindTexture(gl.TEXTURE_2D, texture);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
      gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
      gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
      const isComplete = gl.checkFramebufferStatus(gl.FRAMEBUFFER) === gl.FRAMEBUFFER_COMPLETE;
      const hasError = gl.getError() !== gl.NO_ERROR;
      if (gl.isContextLost()) throw new WeatherContextLostError();
      if (!isComplete || hasError) throw new Error("Weather background allocation failed");
      size = { width, height };
    },
    /** Leaves the canvas bound. */
    copyToCanvas(width: number, height: number) {
      gl.bindFramebuffer(gl.READ_FRAMEBUFFER, framebuffer);
      gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, null);
      gl.blitFramebuffer(0, 0, width, height, 0, 0, width, height, gl.COLOR_BUFFER_BIT, gl.NEAREST);
      gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    },
    release() {
      gl.deleteFramebuffer(framebuffer);
      gl.deleteTexture(texture);
      framebuffer = null;
      texture = null;
      size = { width: 0, height: 0 };
    },
  };
}

export type BackgroundTarget = ReturnType<typeof createBackgroundTarget>;
