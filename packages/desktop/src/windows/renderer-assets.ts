import { closeSync, lstatSync, openSync, readSync, rmSync, writeFileSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { kindOf } from "../util/files";
import { makeTemporaryFolder } from "../util/temporary-folders";

const MAX_FILES = 20_000;
const MAX_TOTAL_BYTES = 268_435_456;
/** The document that every window loads. */
export const ENTRY_DOCUMENT = "index.html";

const FIRST_BUFFER_BYTES = 2_097_152;
const WORK_BETWEEN_PAUSES_MS = 4;

const OVER_LIMIT = "Renderer assets exceed the snapshot limit";
const CHANGED = "Renderer assets changed during startup";

export interface RendererAssetSnapshot {
  /** From here all windows of this run load their pages. */
  readonly directory: string;
  readonly files: number;
  readonly bytes: number;
  /** Removes the snapshot. What is still held open stays behind for the system to clean up. */
  dispose(): void;
}

/**
 * Copies the page files into a private folder and checks the copy. So an installer or a build that replaces them while
 * the application runs can't mix two generations in one window.
 *
 * Files are read and written synchronously: the first page waits for this, and thousands of trips through the thread pool
 * would take several times as long. Between them the host gets its turn, since it opens the window meanwhile.
 */
export async function pinRendererAssets(
  source: string,
  options: { readonly tempRoot?: string } = {},
): Promise<RendererAssetSnapshot> {
  const root = makeTemporaryFolder("orvane-renderer-", options.tempRoot);
  try {
    const directory = path.join(root, "renderer");
    const read = createFileReader();
    const giveWay = createPauses();
    const { files, bytes } = await copyAssets(source, directory, read, giveWay);
    if (!files.has(ENTRY_DOCUMENT)) throw new Error("Renderer entry is missing");
    await verifyAssets(source, directory, files, read, giveWay);
    let disposed = false;
    return {
      directory,
      files: files.size,
      bytes,
      dispose() {
        if (disposed) return;
        disposed = true;
        try {
          rmSync(root, { recursive: true, force: true });
        } catch {
          // The system may still hold a font or a script while the application shuts down.
        }
      },
    };
  } catch (error) {
    await rm(root, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

/** Lets the process do something else whenever a while has passed. */
function createPauses(): () => Promise<void> | undefined {
  let begun = performance.now();
  return () => {
    if (performance.now() - begun < WORK_BETWEEN_PAUSES_MS) return undefined;
    return new Promise((resolve) =>
      setImmediate(() => {
        begun = performance.now();
        resolve();
      }),
    );
  };
}

/** The next call overwrites the bytes that this one returns. */
type FileReader = (file: string) => Uint8Array;

/** Reads every file into the same memory: fresh memory for each would cost more than the reading. */
function createFileReader(): FileReader {
  let memory = Buffer.allocUnsafe(FIRST_BUFFER_BYTES);
  return (file) => {
    const descriptor = openSync(file, "r");
    try {
      for (let length = 0; ; ) {
        if (length > MAX_TOTAL_BYTES) throw new Error(OVER_LIMIT);
        if (length === memory.length) memory = Buffer.concat([memory], 2 * length);
        const count = readSync(descriptor, memory, length, memory.length - length, null);
        if (count === 0) return memory.subarray(0, length);
        length += count;
      }
    } finally {
      closeSync(descriptor);
    }
  };
}

async function copyAssets(source: string, target: string, read: FileReader, giveWay: () => Promise<void> | undefined) {
  const files = new Set<string>();
  let bytes = 0;

  async function copyFolder(folder: string): Promise<void> {
    await mkdir(path.join(target, folder), { recursive: true, mode: 0o700 });
    for (const entry of await readdir(path.join(source, folder), { withFileTypes: true })) {
      const relative = path.join(folder, entry.name);
      const kind = kindOf(entry);
      if (kind.isSymbolicLink()) throw new Error("Renderer assets must not contain symbolic links");
      if (kind.isDirectory()) {
        await copyFolder(relative);
        continue;
      }
      if (!kind.isFile()) throw new Error("Unsupported renderer asset");
      await giveWay();
      const content = read(path.join(source, relative));
      bytes += content.length;
      if (files.size >= MAX_FILES || bytes > MAX_TOTAL_BYTES) {
        throw new Error(OVER_LIMIT);
      }
      files.add(relative);
      writeFileSync(path.join(target, relative), content, { flag: "wx", mode: 0o600 });
    }
  }

  await copyFolder("");
  return { files, bytes };
}

/** Compares each file with its copy, byte for byte: that is quicker than two digests of it. */
async function verifyAssets(
  source: string,
  copy: string,
  files: ReadonlySet<string>,
  read: FileReader,
  giveWay: () => Promise<void> | undefined,
): Promise<void> {
  const readCopy = createFileReader();
  let count = 0;

  function isUnchanged(relative: string): boolean {
    const file = path.join(source, relative);
    if (!files.has(relative) || !lstatSync(file).isFile()) return false;
    return Buffer.compare(read(file), readCopy(path.join(copy, relative))) === 0;
  }

  async function verifyFolder(folder: string): Promise<void> {
    for (const entry of await readdir(path.join(source, folder), { withFileTypes: true })) {
      const relative = path.join(folder, entry.name);
      if (kindOf(entry).isDirectory()) {
        await verifyFolder(relative);
      } else {
        await giveWay();
        if (!isUnchanged(relative)) {
          throw new Error(`${CHANGED}; restart Ostrel after the update completes`);
        }
        count += 1;
      }
    }
  }

  await verifyFolder("");
  if (count !== files.size) throw new Error(CHANGED);
}
