let known: string | undefined;

/** The name of what draws this page's graphics; empty where the platform doesn't tell. */
export function graphicsName(): string {
  known ??= readGraphicsName();
  return known;
}

function readGraphicsName(): string {
  const gl = document.createElement("canvas").getContext("webgl2");
  if (!gl) return "";
  const names = gl.getExtension("WEBGL_debug_renderer_info");
  const name: unknown = gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER);
  // A page may hold only a few contexts.
  gl.getExtension("WEBGL_lose_context")?.loseContext();
  return typeof name === "string" ? name : "";
}

/** Without a GPU the processor draws, under one of these names. */
export const isDrawnBySoftware = (name: string): boolean =>
  /swiftshader|llvmpipe|softpipe|basic render|software/i.test(name);
