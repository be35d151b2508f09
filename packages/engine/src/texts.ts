import { mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { pathInside } from "./paths";

const MAX_NOTE_BYTES = 256 * 1024;

/** The text that these bytes spell, or nothing when they are no text. */
export function decodeText(bytes: Buffer): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return undefined;
  }
}

/** The text of a file, or null when there is none. Other files fail, since writing them back would damage them. */
export async function readText(path: string): Promise<string | null> {
  let bytes: Buffer;
  try {
    bytes = await readFile(path);
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOENT") return null;
    throw error;
  }
  const text = decodeText(bytes);
  if (text === undefined) throw new Error(`${basename(path)} is no text file`);
  return text;
}

/** Reads a text that people write for the agent, such as instructions; nothing for a folder or too large a file. */
export async function readNote(path: string): Promise<string | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile() || found.size > MAX_NOTE_BYTES) return undefined;
  return readFile(path, "utf8").catch(() => undefined);
}

/** Like `readNote`, for a file of a project: a link that leads out of the project isn't followed. */
export function readProjectNote(directory: string, path: string): Promise<string | undefined> {
  return pathInside(directory, path).then(readNote, () => undefined);
}

/** Writes a file with its folders; null removes it. */
export async function replaceText(path: string, text: string | null): Promise<void> {
  if (text === null) {
    await rm(path, { force: true });
    return;
  }
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}
