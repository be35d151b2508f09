import type { HighlighterCore } from "@shikijs/core";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { normalizeCodeLanguage } from "./languages";
import { highlighterThemeForPage, type PageCodeTheme, subscribeCodeTheme } from "./themes";

export interface CodeHighlighter {
  readonly highlighter: HighlighterCore;
  readonly theme: PageCodeTheme;
}

export interface CodeHighlighterOptions {
  /** Names as code fences use them. */
  readonly languages?: readonly string[] | undefined;
  readonly reviewThemes?: boolean | undefined;
}

const PLAIN = ["text"];
const subscribeNever = () => () => {};
const noTheme = () => undefined;

/** The page's highlighter with these languages, and the theme that fits the page. Null until they are loaded. */
export function useCodeHighlighter(enabled = true, options: CodeHighlighterOptions = {}): CodeHighlighter | null {
  const { languages = PLAIN, reviewThemes = false } = options;
  const languageKey = [...new Set(languages.map(normalizeCodeLanguage))].sort().join("\0") || "text";
  const requestKey = `${reviewThemes ? "review" : "markdown"}\0${languageKey}`;
  const [loaded, setLoaded] = useState<{ highlighter: HighlighterCore; requestKey: string }>();
  const theme = useSyncExternalStore<PageCodeTheme | undefined>(
    enabled ? subscribeCodeTheme : subscribeNever,
    enabled ? highlighterThemeForPage : noTheme,
  );

  useEffect(() => {
    if (!enabled) return undefined;
    let isWanted = true;
    const load = async () => {
      const { getOstrelHighlighter } = await import("./highlighter");
      const highlighter = await getOstrelHighlighter({ languages: languageKey.split("\0"), reviewThemes });
      if (isWanted) setLoaded({ highlighter, requestKey });
    };
    // Without the highlighter the code stays plain.
    load().catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [enabled, languageKey, requestKey, reviewThemes]);

  return useMemo(
    () => (theme && loaded?.requestKey === requestKey ? { highlighter: loaded.highlighter, theme } : null),
    [loaded, requestKey, theme],
  );
}
