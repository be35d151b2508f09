import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { bootScripts } from "./scripts/boot-scripts.mjs";

/** Views import their styles for the effect alone. Without this a build would drop them as unused. */
const keepStyles: Plugin = {
  name: "keep-styles",
  enforce: "post",
  transform(code, id) {
    return id.endsWith(".module.css") ? { code, map: null, moduleSideEffects: "no-treeshake" } : null;
  },
};

/** The licences of the fonts, which no script imports: they ship beside those of the bundled packages. */
const fontLicences: Plugin = {
  name: "font-licences",
  apply: "build",
  generateBundle() {
    const { resolve } = createRequire(import.meta.url);
    for (const font of ["ibm-plex-sans", "jetbrains-mono"]) {
      const source = readFileSync(resolve(`@fontsource-variable/${font}/LICENSE`), "utf8");
      this.emitFile({ type: "asset", fileName: `licences/${font}.txt`, source });
    }
  },
};

export default defineConfig({
  root: import.meta.dirname,
  // The host serves the pages from a folder of its own choice.
  base: "./",
  plugins: [react(), bootScripts(), keepStyles, fontLicences],
  build: {
    license: { fileName: "licences/packages.md" },
    chunkSizeWarningLimit: 2_000,
    // One style sheet, one file of icons: the host looks at every file that a page reads, and dozens of small ones hold up the start.
    cssCodeSplit: false,
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: "icons", test: /lucide-react/ }] } } },
  },
  worker: { format: "es" },
  // Other code reads many class names, so they stay as written.
  css: { modules: { generateScopedName: "[local]" } },
  server: { host: "127.0.0.1" },
});
