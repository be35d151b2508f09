import { cpSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { build } from "esbuild";
import { buildShellScripts, SHELL_EXTERNALS } from "../scripts/build.mjs";

const HERE = import.meta.dirname;

/** Builds a test's host into a fresh folder, with the bridge, the page scripts and the pages beside it. */
export async function buildTestHost(entry: string): Promise<{ folder: string; main: string }> {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-shell-"));
  const main = join(folder, "main.mjs");
  await Promise.all([
    buildShellScripts({ outDir: folder, bridges: { bridge: join(HERE, "bridge.ts") } }),
    build({
      entryPoints: [resolve(HERE, entry)],
      outfile: main,
      bundle: true,
      format: "esm",
      platform: "node",
      external: SHELL_EXTERNALS,
      logLevel: "warning",
    }),
  ]);
  cpSync(join(HERE, "pages"), join(folder, "pages"), { recursive: true });
  return { folder, main };
}
