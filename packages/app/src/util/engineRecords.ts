/** The engine's JSON as the page takes it: engines differ in how they write the same. */
import { isPlainRecord } from "@ostrel/protocol/records";
import { isSameFolder, isWindowsStylePath } from "./paths";

/** What a tool was given and gave stays as it is. */
const TOOL_FIELDS: ReadonlySet<string> = new Set(["input", "output", "metadata"]);

/** Reads the engine's JSON. Some engines write null where others leave a field out: here it is left out, too. */
export function parseRecords<T = unknown>(text: string | undefined): T {
  const value = text === undefined ? undefined : JSON.parse(text);
  omitNulls(value);
  return value;
}

function omitNulls(value: unknown): void {
  if (Array.isArray(value)) for (const each of value) omitNulls(each);
  if (!isPlainRecord(value)) return;
  for (const key in value) {
    if (value[key] === null) delete value[key];
    // Of a model's variants only the names count.
    else if (key !== "variants" && !("input" in value && TOOL_FIELDS.has(key))) omitNulls(value[key]);
  }
}

/**
 * On Windows engines may write a folder in another way than the page does, whose text is the key of all it holds. Gives
 * the records the page's text, also in what tools gave: a team's workers are found by it.
 */
export function spellFolder(value: unknown, directory: string | undefined): void {
  if (!isWindowsStylePath(directory)) return;
  if (Array.isArray(value)) for (const each of value) spellFolder(each, directory);
  if (!isPlainRecord(value)) return;
  for (const key in value) {
    if (key === "directory" && isSameFolder(value[key], directory)) value[key] = directory;
    else spellFolder(value[key], directory);
  }
}
