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

const FIRST_CHUNKS = new Set(["createOstrelRuntime", "LoginGate", "HomeView"]);

/** What nearly every start needs is fetched and compiled beside the entry, not after it. It still runs on demand. */
const firstChunks: Plugin = {
  name: "first-chunks",
  apply: "build",
  transformIndexHtml(html, { bundle = {} }) {
    const chunks = Object.values(bundle).filter((file) => file.type === "chunk");
    const files = chunks
      .filter(({ name }) => FIRST_CHUNKS.has(name))
      .flatMap(({ fileName, imports }) => [fileName, ...imports]);
    return [...new Set(files)]
      .filter((file) => !html.includes(file))
      .map((file) => ({
        tag: "link",
        attrs: { rel: "modulepreload", crossorigin: true, href: `./${file}` },
        injectTo: "head",
      }));
  },
};

/**
 * The host looks at every file that a page reads, so dozens of small ones hold up the start; a single large one would be
 * parsed by one thread. What the entry needs comes in a few files of similar size, with one style sheet.
 */
const CHUNK_GROUPS = [
  { name: "icons", test: /lucide-react/ },
  { name: "react", test: /node_modules[\\/](?:react|react-dom|scheduler)[\\/]/ },
  { name: "texts", test: /src[\\/]i18n[\\/]/, tags: ["$initial" as const] },
  { name: "models", test: /src[\\/](?:thread|session|runtime)[\\/]/, tags: ["$initial" as const] },
  { name: "start", tags: ["$initial" as const] },
];

export default defineConfig({
  root: import.meta.dirname,
  // The host serves the pages from a folder of its own choice.
  base: "./",
  plugins: [react(), bootScripts(), keepStyles, fontLicences, firstChunks],
  build: {
    license: { fileName: "licences/packages.md" },
    chunkSizeWarningLimit: 2_000,
    cssCodeSplit: false,
    rolldownOptions: { output: { codeSplitting: { groups: CHUNK_GROUPS } } },
  },
  worker: { format: "es" },
  // Other code reads many class names, so they stay as written.
  css: { modules: { generateScopedName: "[local]" } },
  server: { host: "127.0.0.1" },
});
