// Bundles the stand-in engine to one executable script.
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const PACKAGE = dirname(dirname(fileURLToPath(import.meta.url)));

/** The script's text. */
export async function bundleEngine() {
  const { outputFiles } = await build({
    entryPoints: [join(PACKAGE, "src", "main.ts")],
    write: false,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "esm",
    logLevel: "warning",
    // `ws` asks for these with `require`; it works without them.
    external: ["bufferutil", "utf-8-validate"],
    banner: {
      js: '#!/usr/bin/env node\nimport { createRequire } from "node:module";\nconst require = createRequire(import.meta.url);',
    },
  });
  return outputFiles.map(({ text }) => text).join("");
}

export async function buildEngine(outFile = join(PACKAGE, "dist", "orvane-engine.mjs")) {
  const text = await bundleEngine();
  await mkdir(dirname(outFile), { recursive: true });
  await writeFile(outFile, text);
  await chmod(outFile, 0o755);
  return outFile;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(await buildEngine(process.argv[2]));
