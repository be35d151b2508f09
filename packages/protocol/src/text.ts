import { utf8Length } from "./wire";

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

/** The first `length` units of a text, without half a character at the end. */
export function startOfText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}

const FILENAME_MAX_LENGTH = 180;
/** File systems take 255 bytes, which are 85 Chinese characters; a number may still be added to the name. */
const FILENAME_MAX_BYTES = 240;

/** Shortens a name to what file systems take, and keeps its ending. */
export function fitFileName(name: string, maxLength: number = FILENAME_MAX_LENGTH): string {
  const ending = /\.\w{1,16}$/.exec(name)?.[0] ?? "";
  let start = startOfText(name.slice(0, name.length - ending.length), maxLength - ending.length);
  while (utf8Length(start + ending) > FILENAME_MAX_BYTES) start = startOfText(start, start.length - 1);
  return start + ending;
}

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
  return fitFileName(file, file.length > FILENAME_MAX_LENGTH ? FILENAME_MAX_LENGTH - 1 : FILENAME_MAX_LENGTH);
}
