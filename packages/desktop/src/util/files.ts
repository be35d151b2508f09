import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import path from "node:path";

/**
 * Writes a file that is whole or absent: a new file beside it, readable by its owner only, then a rename.
 * Makes the folder when it is missing.
 */
export async function writeFileAtomic(file: string, data: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const beside = `${file}.${process.pid}.${randomBytes(6).toString("hex")}.tmp`;
  try {
    const handle = await open(beside, "wx", 0o600);
    try {
      await handle.writeFile(data);
      await handle.sync(); // a power cut after the rename must not leave an empty file
    } finally {
      await handle.close();
    }
    await rename(beside, file);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

/** The bytes of a regular file of at most `maxBytes`. A link, a folder, a device or a larger file throws. */
export async function readSmallFile(file: string, maxBytes: number): Promise<Buffer> {
  // O_NOFOLLOW doesn't exist on Windows; O_NONBLOCK keeps a pipe from blocking the open.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const handle = await open(file, flags);
  try {
    const facts = await handle.stat();
    if (!facts.isFile()) throw new Error("not a regular file");
    if (facts.size > maxBytes) throw new Error("file too large");
    const buffer = Buffer.alloc(maxBytes + 1);
    let length = 0;
    while (length <= maxBytes) {
      const { bytesRead } = await handle.read(buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length > maxBytes) throw new Error("file too large"); // it grew while it was read
    return buffer.subarray(0, length);
  } finally {
    await handle.close();
  }
}
