const HTML_ENTITIES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** Text for HTML, safe inside quoted attributes too. */
export function htmlEscape(value: unknown): string {
  return String(value).replace(/[&<>"']/g, (character) => HTML_ENTITIES[character] ?? character);
}

const FILENAME_MAX_LENGTH = 180;

/** A file name that every file system takes, ending in ".md". */
export function sanitizeMarkdownFilename(value: unknown): string {
  const name = (typeof value === "string" ? value : "")
    .normalize("NFKC")
    .replace(/[\u0000-\u001f\u007f]/g, "")
    .replace(/[\\/:*?"<>|]/g, "-")
    .replace(/\.{2,}/g, "-")
    .replace(/\s+/g, " ")
    .replace(/^[.\s-]+|[.\s-]+$/g, "");
  const file = `${(name || "conversation").replace(/(?:\.md)+$/i, "")}.md`;
  return file.length > FILENAME_MAX_LENGTH ? `${file.slice(0, FILENAME_MAX_LENGTH - 4)}.md` : file;
}
