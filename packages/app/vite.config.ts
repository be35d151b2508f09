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

export default defineConfig({
  root: import.meta.dirname,
  // The host serves the pages from a folder of its own choice.
  base: "./",
  plugins: [react(), bootScripts(), keepStyles],
  worker: { format: "es" },
  // Other code reads many class names, so they stay as written.
  css: { modules: { generateScopedName: "[local]" } },
  server: { host: "127.0.0.1" },
});
