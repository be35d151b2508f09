import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin, runnerImport } from "vite";
import { bootScripts } from "./scripts/boot-scripts.mjs";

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

/**
 * The host looks at every file that a page reads, so dozens of small ones hold up the start; a single large one would be
 * parsed by one thread. So the way to a conversation comes in a few files, with one style sheet. Each group takes along
 * what its modules import, unless an earlier group has it.
 */
const CHUNK_GROUPS = [
  { name: "icons", test: /lucide-react/ },
  { name: "react", test: /node_modules[\\/](?:react|react-dom|scheduler)[\\/]/ },
  { name: "texts", test: /src[\\/]i18n[\\/]/, tags: ["$initial" as const] },
  { name: "models", test: /src[\\/](?:thread|session|runtime)[\\/]/, tags: ["$initial" as const] },
  { name: "start", tags: ["$initial" as const] },
  { name: "landing", test: /[\\/](?:createOstrelRuntime\.ts|LoginGate\.tsx|HomeView\.tsx)$/ },
  { name: "conversation", test: /[\\/](?:ThreadView|LinkedComposer|ProjectRail|OutputPopover)\.tsx$/ },
];

/**
 * A file of nothing but ASCII is kept with one byte for each character, and compiles sooner. A single "…" would double all
 * of it.
 */
const asciiScripts: Plugin = {
  name: "ascii-scripts",
  apply: "build",
  generateBundle(_options, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type !== "chunk") continue;
      // Reads on past each backslash, which may belong to the sign after it.
      file.code = file.code.replace(/\\?[^\0-\x7f]|\\./gs, (match) => {
        const code = match.charCodeAt(match.length - 1);
        return code < 0x80 ? match : `\\u${code.toString(16).padStart(4, "0")}`;
      });
    }
  },
};

/** What the logo is drawn from is derived here, not at each start. */
const derivedPicture: Plugin = {
  name: "derived-picture",
  apply: "build",
  async load(id) {
    if (!id.endsWith("/ui/brand/ringPicture.ts")) return undefined;
    const { module } = await runnerImport<Record<string, unknown>>(id);
    return Object.entries(module)
      .map(([name, value]) => `export const ${name} = ${JSON.stringify(value)};`)
      .join("\n");
  },
};

/** What every start needs is fetched and compiled beside the entry, not after it. It still runs on demand. */
const preloadLanding: Plugin = {
  name: "preload-landing",
  apply: "build",
  transformIndexHtml: (_html, { bundle = {} }) =>
    Object.values(bundle)
      .filter((file) => file.type === "chunk" && file.name === "landing")
      .map(({ fileName }) => ({
        tag: "link",
        attrs: { rel: "modulepreload", crossorigin: true, href: `./${fileName}` },
        injectTo: "head",
      })),
};

export default defineConfig({
  root: import.meta.dirname,
  // The host serves the pages from a folder of its own choice.
  base: "./",
  plugins: [react(), bootScripts(), fontLicences, derivedPicture, preloadLanding, asciiScripts],
  build: {
    license: { fileName: "licences/packages.md" },
    chunkSizeWarningLimit: 2_000,
    cssCodeSplit: false,
    rolldownOptions: { output: { codeSplitting: { groups: CHUNK_GROUPS } } },
  },
  worker: { format: "es" },
  server: { host: "127.0.0.1" },
});
