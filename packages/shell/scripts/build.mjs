// Builds what the shell needs beside the host's main file. The host's own build calls
//
//   await buildShellScripts({ outDir: "packages/desktop", bridges: { bridge: "packages/desktop/src/bridge/bridge.ts" } });
//
// and bundles its entry file with esbuild into `outDir` (format "esm", platform "node", `external: SHELL_EXTERNALS`).
// In `outDir` there are then, for each bridge, NAME.electron.cjs and NAME.chromium.js, and the two page scripts
// own-world.chromium.js and main-world.chromium.js. `WindowOptions.bridge.script` is the path of NAME without an ending.
// A bridge's file has a function of `BridgeHost` as its default export.
//
// `npm start` runs the host with `launch.mjs`, which `buildLauncher()` writes:  node LAUNCH_FILE packages/desktop/main.mjs
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const source = (path) => join(ROOT, "src", path);

/** Packages that the host loads at run time: they aren't part of its bundle. */
export const SHELL_EXTERNALS = ["electron", "electron-updater"];
export const LAUNCH_FILE = join(ROOT, "dist", "launch.mjs");

const shared = { bundle: true, legalComments: "none", logLevel: "warning", target: "es2023" };
const fromText = (contents) => ({ stdin: { contents, resolveDir: ROOT, loader: "ts" } });

/** @param {{ outDir: string, bridges?: Record<string, string>, minify?: boolean }} options `bridges`: name to file */
export async function buildShellScripts({ outDir, bridges = {}, minify = false }) {
  const page = { ...shared, minify, format: "iife", platform: "browser" };
  const out = (name) => join(resolve(outDir), name);
  await Promise.all([
    build({ ...page, entryPoints: [source("chromium/page/own-world.ts")], outfile: out("own-world.chromium.js") }),
    build({ ...page, entryPoints: [source("chromium/page/main-world.ts")], outfile: out("main-world.chromium.js") }),
    ...Object.entries(bridges).flatMap(([name, file]) => {
      const load = `import bridge from ${JSON.stringify(resolve(file))};`;
      return [
        // In an inner frame there is no host to talk to.
        build({
          ...page,
          ...fromText(`${load} if (globalThis.shellBridgeHost) bridge(globalThis.shellBridgeHost);`),
          outfile: out(`${name}.chromium.js`),
        }),
        build({
          ...shared,
          minify,
          ...fromText(`${load} import { host } from ${JSON.stringify(source("electron/preload.ts"))}; bridge(host);`),
          format: "cjs",
          platform: "node",
          external: ["electron"],
          outfile: out(`${name}.electron.cjs`),
        }),
      ];
    }),
  ]);
}

export async function buildLauncher() {
  await build({
    ...shared,
    ...fromText(`import { launch } from ${JSON.stringify(source("launch.ts"))};
      const [, , entry, ...args] = process.argv;
      launch(entry, args);`),
    format: "esm",
    platform: "node",
    outfile: LAUNCH_FILE,
  });
}
