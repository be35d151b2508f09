/** Names that code fences use, and the language each of them means. */

const ALIASES = {
  typescript: "ts typescript mts cts",
  tsx: "tsx",
  javascript: "js javascript mjs cjs",
  jsx: "jsx",
  python: "python py",
  shellscript: "bash sh shell zsh shellscript",
  json: "json",
  jsonc: "jsonc",
  csv: "csv",
  tsv: "tsv",
  markdown: "md markdown mdown mdx mkd",
  yaml: "yaml yml",
  css: "css",
  sass: "sass",
  scss: "scss",
  html: "html htm xhtml",
  rust: "rust rs",
  go: "go",
  java: "java jav jsp",
  kotlin: "kotlin kt kts",
  // There is no separate grammar for C++.
  c: "c h cpp cc cxx hh hpp hxx",
  csharp: "csharp cs",
  swift: "swift",
  vue: "vue",
  svelte: "svelte",
  sql: "sql",
  toml: "toml",
  diff: "diff patch",
  text: "text plaintext txt",
} as const;

/**
 * For every call that colours code. Very long lines stay plain, but there is no time limit: a grammar compiles its
 * patterns at their first use, and a line that runs out of time over that leaves wrong colours on the lines below it.
 */
export const COLOURING_LIMITS = { tokenizeTimeLimit: 0, tokenizeMaxLineLength: 2000 } as const;

/** "text" is plain and needs no grammar. */
export type CodeLanguage = keyof typeof ALIASES;

const languageByName: ReadonlyMap<string, CodeLanguage> = new Map(
  Object.entries(ALIASES).flatMap(([id, names]) =>
    names.split(" ").flatMap((name) => (isCodeLanguage(id) ? [[name, id] as const] : [])),
  ),
);

function isCodeLanguage(id: string): id is CodeLanguage {
  return Object.hasOwn(ALIASES, id);
}

export function normalizeCodeLanguage(name: string | undefined | null): CodeLanguage {
  return languageByName.get(name?.trim().toLowerCase() ?? "") ?? "text";
}
