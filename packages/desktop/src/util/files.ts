import { randomUUID } from "node:crypto";
import { constants, type Dirent, lstatSync } from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { errorCode } from "./paths";

const HELD_LIMIT_MS = 2_000;
const HELD_WAIT_MS = 50;

/** What a listed entry is. On Windows, the listing calls everything a link that OneDrive has synchronised. */
export function kindOf(entry: Dirent) {
  const file = path.join(entry.parentPath, entry.name);
  return (entry.isSymbolicLink() && lstatSync(file, { throwIfNoEntry: false })) || entry;
}

/** Puts a finished file in another one's place. On Windows a virus scanner may hold either of them for a moment. */
export async function moveInPlace(finished: string, file: string): Promise<void> {
  const start = performance.now();
  for (;;) {
    try {
      return await rename(finished, file);
    } catch (error) {
      const isHeld = process.platform === "win32" && ["EPERM", "EACCES", "EBUSY"].includes(errorCode(error));
      if (!isHeld || performance.now() - start > HELD_LIMIT_MS) throw error;
      await sleep(HELD_WAIT_MS);
    }
  }
}

/**
 * Writes a file that is whole or absent: a new file beside it, readable by its owner only, then a rename.
 * Makes the folder when it is missing.
 */
export async function writeFileAtomic(file: string, data: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const beside = `${file}.${randomUUID()}.tmp`;
  try {
    const handle = await open(beside, "wx", 0o600);
    try {
      await handle.writeFile(data);
      await handle.sync(); // a power cut after the rename must not leave an empty file
    } finally {
      await handle.close();
    }
    await moveInPlace(beside, file);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

export interface FileContent {
  readonly content: Buffer;
  /** Device and inode identify the file, since another one can take its name. */
  readonly dev: bigint;
  readonly ino: bigint;
}

/**
 * Reads a regular file of at most `maxBytes`. Anything else throws with the system's code: a link ELOOP, a folder or a
 * device EINVAL, a larger file EFBIG.
 */
export async function readRegularFile(file: string, maxBytes: number): Promise<FileContent> {
  // O_NOFOLLOW doesn't exist on Windows; O_NONBLOCK keeps a pipe from blocking the open.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const handle = await open(file, flags);
  try {
    const facts = await handle.stat({ bigint: true });
    if (!facts.isFile()) throw fileError("EINVAL", "not a regular file");
    if (facts.size > maxBytes) throw fileError("EFBIG", "file too large");
    const chunks: Buffer[] = [];
    const stream = handle.createReadStream({ start: 0, end: maxBytes, autoClose: false });
    for await (const chunk of stream) chunks.push(chunk);
    const content = Buffer.concat(chunks);
    if (content.length > maxBytes) throw fileError("EFBIG", "file too large"); // it grew while it was read
    return { content, dev: facts.dev, ino: facts.ino };
  } finally {
    await handle.close();
  }
}

/** Like `readRegularFile`, but gives the content only. */
export const readSmallFile = async (file: string, maxBytes: number): Promise<Buffer> =>
  (await readRegularFile(file, maxBytes)).content;

const fileError = (code: string, message: string) => Object.assign(new Error(message), { code });
