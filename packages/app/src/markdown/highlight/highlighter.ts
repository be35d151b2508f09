import { serialChain } from "@ostrel/protocol/async";
import { createHighlighterCore, type HighlighterCore, type LanguageRegistration } from "@shikijs/core";
import { createJavaScriptRegexEngine } from "@shikijs/engine-javascript";
import type { CodeLanguage } from "./languages";
import { ANSWER_THEMES, REVIEW_THEMES } from "./themes";

/**
 * The one highlighter of the page, with all it needs. Load this module on demand: see `useCodeHighlighter`. Grammars
 * come one by one, when a request first names them.
 */

type LanguageModule = { readonly default: LanguageRegistration[] };

const HIGHLIGHTER_LANGUAGE_LOADERS: Readonly<Record<Exclude<CodeLanguage, "text">, () => Promise<LanguageModule>>> = {
  c: () => import("@shikijs/langs/c"),
  css: () => import("@shikijs/langs/css"),
  csharp: () => import("@shikijs/langs/csharp"),
  csv: () => import("@shikijs/langs/csv"),
  diff: () => import("@shikijs/langs/diff"),
  go: () => import("@shikijs/langs/go"),
  html: () => import("@shikijs/langs/html"),
  java: () => import("@shikijs/langs/java"),
  javascript: () => import("@shikijs/langs/javascript"),
  jsx: () => import("@shikijs/langs/jsx"),
  json: () => import("@shikijs/langs/json"),
  jsonc: () => import("@shikijs/langs/jsonc"),
  kotlin: () => import("@shikijs/langs/kotlin"),
  markdown: () => import("@shikijs/langs/markdown"),
  python: () => import("@shikijs/langs/python"),
  rust: () => import("@shikijs/langs/rust"),
  sass: () => import("@shikijs/langs/sass"),
  scss: () => import("@shikijs/langs/scss"),
  shellscript: () => import("@shikijs/langs/shellscript"),
  sql: () => import("@shikijs/langs/sql"),
  svelte: () => import("@shikijs/langs/svelte"),
  swift: () => import("@shikijs/langs/swift"),
  toml: () => import("@shikijs/langs/toml"),
  tsx: () => import("@shikijs/langs/tsx"),
  tsv: () => import("@shikijs/langs/tsv"),
  typescript: () => import("@shikijs/langs/typescript"),
  vue: () => import("@shikijs/langs/vue"),
  yaml: () => import("@shikijs/langs/yaml"),
};

type LoadedLanguage = keyof typeof HIGHLIGHTER_LANGUAGE_LOADERS;

export interface HighlighterRequest {
  /** All languages when absent; unknown ones and "text" need nothing. */
  readonly languages?: readonly string[] | undefined;
  /** Also the themes of diffs and source previews. */
  readonly reviewThemes?: boolean | undefined;
}

const instance = createHighlighterCore({
  themes: [],
  langs: [],
  engine: createJavaScriptRegexEngine({ forgiving: true }),
});
/** The instance never gets two sets at once. */
const loadInTurn = serialChain();

function isLoadable(id: string): id is LoadedLanguage {
  return Object.hasOwn(HIGHLIGHTER_LANGUAGE_LOADERS, id);
}

export async function getOstrelHighlighter(request: HighlighterRequest = {}): Promise<HighlighterCore> {
  const { languages = Object.keys(HIGHLIGHTER_LANGUAGE_LOADERS), reviewThemes = true } = request;
  const highlighter = await instance;
  await loadInTurn(() => loadHighlighterAssets(highlighter, [...new Set(languages)].filter(isLoadable), reviewThemes));
  return highlighter;
}

async function loadHighlighterAssets(
  highlighter: HighlighterCore,
  languages: readonly LoadedLanguage[],
  reviewThemes: boolean,
): Promise<void> {
  const known = new Set(highlighter.getLoadedLanguages());
  const missing = languages.filter((id) => !known.has(id));
  const modules = await Promise.allSettled(missing.map((id) => HIGHLIGHTER_LANGUAGE_LOADERS[id]()));
  for (const module of modules) {
    // One grammar that can't be had leaves only its own code plain; the next request tries again.
    if (module.status === "rejected") console.warn("A grammar did not load", module.reason);
    else await loadGrammar(highlighter, module.value.default);
  }
  const loadedThemes = new Set(highlighter.getLoadedThemes());
  const themes = [...ANSWER_THEMES, ...(reviewThemes ? REVIEW_THEMES : [])];
  await highlighter.loadTheme(...themes.filter(({ name = "" }) => !loadedThemes.has(name)));
}

async function loadGrammar(highlighter: HighlighterCore, registrations: LanguageRegistration[]): Promise<void> {
  try {
    await highlighter.loadLanguage(registrations);
  } catch (error) {
    console.warn("A grammar is not usable", error);
  }
}
