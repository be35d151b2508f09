// Bundles the host to one entry file, with the bridge scripts of its windows beside it.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { buildLauncher, buildShellScripts, SHELL_EXTERNALS } from "../../shell/scripts/build.mjs";

const PACKAGE = join(import.meta.dirname, "..");
const source = (path) => join(PACKAGE, "src", path);

/** @param {string} outDir the folder that becomes the host's: `package.json` has to stand there too */
export async function buildHost(outDir = PACKAGE) {
  await Promise.all([
    build({
      entryPoints: [source("main/main.ts")],
      outfile: join(outDir, "main.mjs"),
      bundle: true,
      platform: "node",
      target: "node20",
      format: "esm",
      sourcemap: true,
      legalComments: "none",
      logLevel: "warning",
      external: SHELL_EXTERNALS,
      // Packages in the old module format ask for Node.js modules with `require`.
      banner: { js: 'import { createRequire as from } from "node:module";\nconst require = from(import.meta.url);' },
    }),
    buildShellScripts({
      outDir,
      bridges: { bridge: source("bridge/bridge.ts"), "about-bridge": source("bridge/about-bridge.ts") },
    }),
    buildLauncher(),
  ]);
  return join(outDir, "main.mjs");
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(await buildHost(process.argv[2]));
