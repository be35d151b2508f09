// Puts what must run or show before the application into its document: a few small scripts and a few styles. They are
// built from the application's own sources, so that both follow the same rules and colours.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { build, transform } from "esbuild";

const SOURCES = join(import.meta.dirname, "..", "src");
const BOOT = join(SOURCES, "shell", "boot");

const HEAD_SCRIPTS = [
  {
    attributes: "data-ostrel-onboarding",
    contents: `import { collectOnboardingEvidence } from "./onboardingEvidence";
      import { getDesktopBridge } from "../../util/bridge";
      let evidence = Object.freeze({ legacyProfile: false, state: undefined });
      try {
        document.cookie; // answered only once the browser has noted the document; see below
        evidence = collectOnboardingEvidence(localStorage, getDesktopBridge());
      } catch {}
      window.__ORVANE_ONBOARDING_BOOT__ = evidence;`,
  },
  { attributes: "", contents: `import { paintTheme } from "./prePaintTheme"; paintTheme();` },
  {
    attributes: "data-ostrel-entry-guard",
    contents: `import { installEntryWatchdog } from "./entryWatchdog";
      try { window.__ORVANE_ENTRY_BOOT__ = installEntryWatchdog(); } catch {}`,
  },
];

const LANGUAGE_SCRIPT = {
  attributes: "",
  contents: `import { applyStartLanguage } from "./startLanguage"; try { applyStartLanguage(); } catch {}`,
};

const COVER_COLOURS = ["bg", "text", "muted", "line", "accent", "on-accent", "success", "star"];

/** The colours of every theme, as the tokens give them. */
function themeColours() {
  const tokens = readFileSync(join(SOURCES, "ui", "tokens.css"), "utf8").replace(/\/\*[\s\S]*?\*\//g, "");
  const rules = [];
  for (const [, selector, body] of tokens.matchAll(/([^{}]*\[data-theme="[^{}]*)\{([^{}]*)\}/g)) {
    const colours = COVER_COLOURS.flatMap((name) => body.match(new RegExp(`--${name}:[^;]+;`)) ?? []);
    const scheme = body.match(/color-scheme:[^;]+;/) ?? [];
    if (colours.length > 0) rules.push(`${selector.trim()}{${[...scheme, ...colours].join("")}}`);
  }
  return rules.join("\n");
}

async function inlineScript({ attributes, contents }) {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: BOOT, loader: "ts" },
    bundle: true,
    write: false,
    minify: true,
    format: "iife",
    target: "chrome120",
    legalComments: "none",
  });
  return `<script ${attributes}>${outputFiles[0].text.trim()}</script>`;
}

/** The document with its marks `<!--boot-->` and `<!--boot-language-->` replaced. */
export async function withBootScripts(html) {
  const styles = await transform(`${themeColours()}\n${readFileSync(join(BOOT, "document.css"), "utf8")}`, {
    loader: "css",
    minify: true,
  });
  const [language, evidence, theme, guard] = await Promise.all([LANGUAGE_SCRIPT, ...HEAD_SCRIPTS].map(inlineScript));
  // Storage that a document opens before the browser has noted the document looks empty and keeps nothing. So what reads
  // it first asks for the cookies, which makes it wait. It stands below the style sheet, so that this delays nothing.
  return html
    .replace("<!--boot-->", () => `<style>${styles.code.trim()}</style>\n${guard}`)
    .replace("</head>", () => `${evidence}\n${theme}\n</head>`)
    .replace("<!--boot-language-->", () => language);
}

/** The Vite plugin for it. */
export function bootScripts() {
  return {
    name: "ostrel-boot-scripts",
    transformIndexHtml: {
      order: "post", // the scripts are finished: nothing may touch them
      handler: withBootScripts,
    },
  };
}
