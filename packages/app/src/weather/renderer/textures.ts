/*
 * Keeps the GPU textures of the weather pictures and motion fields, one record for each address.
 * An upload checks the sizes first, then replaces the old texture, sets how it repeats and fills
 * it. The calls after `createTexture` rely on the new texture staying bound. WebGL textures are
 * freed explicitly here, so records should leave the map only through `remove`.
 */
import type { WeatherSceneLayer } from "../scene/types";
import type { AssetKind } from "./assets";
import { checkContext } from "./program";

export interface TextureRecord {
  readonly handle: WebGLTexture;
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
  /** Repeats at its sides. */
  periodicX: boolean;
}

/** An RGBA image with all its smaller copies, down to a single pixel. */
function mipChainBytes(width: number, height: number): number {
  // A picture of 4 by 2 takes 32 + 8 + 4 = 44 bytes.
  let bytes = width * height * 4;
  while (width > 1 || height > 1) {
    width = Math.max(1, width >> 1);
    height = Math.max(1, height >> 1);
    bytes += width * height * 4;
  }
  return bytes;
}

/** A texture without contents, bound. */
export function createTexture(gl: WebGL2RenderingContext, problem: string): WebGLTexture {
  const texture = gl.createTexture();
  if (!texture) throw new Error(problem);
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  // The default filter expects smaller copies; without them the texture would be incomplete and
  // sample as black.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  return texture;
}

/** The uploaded pictures of the scene, by address. */
export function createTextureStore(gl: WebGL2RenderingContext, maxTextureSize: number) {
  const records = new Map<string, TextureRecord>();

  const remove = (url: string) => {
    const record = records.get(url);
    if (record) gl.deleteTexture(record.handle);
    records.delete(url);
  };

  const setPeriodic = (record: TextureRecord, isPeriodic: boolean) => {
    // Past this check the record's texture is left bound on the active unit.
    if (record.periodicX === isPeriodic) return;
    gl.bindTexture(gl.TEXTURE_2D, record.handle);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, isPeriodic ? gl.REPEAT : gl.CLAMP_TO_EDGE);
    record.periodicX = isPeriodic;
  };

  return {
    get: (url: string) => records.get(url),
    has: (url: string) => records.has(url),
    size: () => records.size,
    bytes: () => [...records.values()].reduce((sum, record) => sum + record.bytes, 0),
    setPeriodic,
    remove,
    keepOnly(urls: ReadonlySet<string>) {
      // An empty set removes everything, as `release` in `createSceneAssets` does.
      for (const url of [...records.keys()]) if (!urls.has(url)) remove(url);
    },
    upload(url: string, bitmap: ImageBitmap, kind: AssetKind, layers: readonly WeatherSceneLayer[]) {
      const { width, height } = bitmap;
      // Both size checks come before `remove`, so a refused image leaves the earlier texture in
      // place.
      if (width > maxTextureSize || height > maxTextureSize) throw new Error("Weather image exceeds GPU texture limit");
      const motion = kind === "data" ? layers.find((layer) => layer.motion?.flowUrl === url)?.motion : undefined;
      if (motion && (motion.field.width !== width || motion.field.height !== height)) {
        throw new Error("Weather motion data dimensions do not match its sampling metadata");
      }
      remove(url);
      const handle = createTexture(gl, "Unable to allocate weather texture");
      const isColour = kind === "color";
      const record = {
        handle,
        width,
        height,
        bytes: isColour ? mipChainBytes(width, height) : width * height * 4,
        periodicX: false,
      };
      // Recorded before it is filled, so that `remove` can still free the texture if a later step
      // throws.
      records.set(url, record);
      // One moving layer that repeats is enough, for its picture as well as its flow: the cloud
      // shader shifts both past their sides.
      const isPeriodic = layers.some(
        (layer) => layer.motion?.periodicX && (layer.url === url || layer.motion.flowUrl === url),
      );
      setPeriodic(record, isPeriodic);
      gl.pixelStorei(gl.UNPACK_COLORSPACE_CONVERSION_WEBGL, gl.NONE);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE, bitmap);
      if (isColour) {
        // Motion data gets no smaller copies and keeps the linear filter, which is why its bytes
        // count one level only.
        gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR);
        gl.generateMipmap(gl.TEXTURE_2D);
      }
      checkContext(gl, "Weather texture upload failed");
    },
  };
}

export type TextureStore = ReturnType<typeof createTextureStore>;
