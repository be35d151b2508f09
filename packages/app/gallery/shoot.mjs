// Takes a picture of a gallery page:
//   node packages/app/gallery/shoot.mjs kit out.png --theme dark --lang en --size 1440x900 --text 14
// Also: --full (as high as the page), --scale 2, --url http://127.0.0.1:5173 (a server that runs already),
// --click SELECTOR and --hover SELECTOR (before the picture), --wait MS, --reduced-motion, --more-contrast,
// --forced-colors. Elements with data-pose="hover" (or focus-visible, active) are shown in that state.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { findBrowser } from "../../shell/src/chromium/find.mjs";

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    theme: { type: "string", default: "white" },
    lang: { type: "string", default: "en" },
    text: { type: "string", default: "14" },
    size: { type: "string", default: "1440x900" },
    scale: { type: "string", default: "1" },
    wait: { type: "string", default: "0" },
    url: { type: "string" },
    click: { type: "string", multiple: true, default: [] },
    hover: { type: "string" },
    full: { type: "boolean", default: false },
    "reduced-motion": { type: "boolean", default: false },
    "more-contrast": { type: "boolean", default: false },
    "forced-colors": { type: "boolean", default: false },
  },
});
const [page = "kit", out = `${page}.png`] = positionals;
const [width = 1440, height = 900] = values.size.split("x").map(Number);

/** Shows the marked elements as if the pointer or the focus were on all of them at once. */
async function pose(view) {
  const session = await view.context().newCDPSession(view);
  await session.send("DOM.enable");
  await session.send("CSS.enable");
  const { root } = await session.send("DOM.getDocument", { depth: 0 });
  const { nodeIds } = await session.send("DOM.querySelectorAll", { nodeId: root.nodeId, selector: "[data-pose]" });
  for (const nodeId of nodeIds) {
    const { attributes } = await session.send("DOM.getAttributes", { nodeId });
    const states = attributes[attributes.indexOf("data-pose") + 1].split(" ");
    await session.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses: states });
  }
}

const cacheDir = await mkdtemp(join(tmpdir(), "ostrel-gallery-"));
const server = values.url
  ? undefined
  : await createServer({
      configFile: join(import.meta.dirname, "../vite.config.ts"),
      cacheDir,
      logLevel: "error",
      server: { hmr: false, watch: null },
    });
const browser = await chromium.launch({ executablePath: findBrowser() });
try {
  await server?.listen();
  const base = values.url ?? server.resolvedUrls.local[0];
  const view = await browser.newPage({
    viewport: { width, height },
    deviceScaleFactor: Number(values.scale),
    reducedMotion: values["reduced-motion"] ? "reduce" : "no-preference",
    contrast: values["more-contrast"] ? "more" : "no-preference",
    forcedColors: values["forced-colors"] ? "active" : "none",
  });
  view.on("pageerror", (error) => console.error(`page error: ${error.message}`));
  view.on("console", (message) => message.type() === "error" && console.error(`console: ${message.text()}`));
  const query = new URLSearchParams({ page, theme: values.theme, lang: values.lang, size: values.text, bare: "1" });
  await view.goto(`${base.replace(/\/$/, "")}/gallery/?${query}`);
  await view.waitForSelector(`body[data-gallery-ready]`, { timeout: 60_000 });
  await view.evaluate(() => document.fonts.ready);
  if (values.full) {
    const whole = await view.evaluate(() => document.querySelector(".gallery-page").scrollHeight);
    await view.setViewportSize({ width, height: Math.max(height, whole) });
  }
  await pose(view);
  for (const selector of values.click) await view.click(selector);
  if (values.hover) await view.hover(values.hover);
  // Pictures that load and moves of a few frames come to rest.
  await view.waitForTimeout(Math.max(300, Number(values.wait)));
  await view.screenshot({ path: out });
  console.log(out);
} finally {
  await browser.close();
  await server?.close();
  await rm(cacheDir, { recursive: true, force: true });
}
