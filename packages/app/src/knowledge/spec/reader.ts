import { systemTimers, type Timers, waitWithAbort } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineClient } from "../../runtime/wire/engineClient";
import { isGone } from "../../util/engineHttp";

export type SpecFiles = Pick<EngineClient, "listFiles" | "fileContent">;

export class SpecReadError extends Error {
  override readonly name = "SpecReadError";
  readonly code: "invalid-path" | "timeout" | "io" | "limit" | "invalid-response" | "not-found";
  readonly path: string | undefined;

  constructor(code: SpecReadError["code"], message: string, path?: string) {
    super(message);
    this.code = code;
    this.path = path;
  }
}

/** Agents leave whatever they like on the disk: one read never takes more than this. */
export const SPEC_READ_LIMITS = {
  changes: 100,
  entries: 2000,
  directories: 128,
  files: 128,
  depth: 6,
  fileBytes: 256 * 1024,
  totalBytes: 2 * 1024 * 1024,
  timeoutMs: 15_000,
} as const;

function isSpecPathSegment(text: unknown): text is string {
  return (
    typeof text === "string" &&
    text.length > 0 &&
    text.length <= 240 &&
    text.trim() === text &&
    !text.endsWith(".") &&
    !/[\\/%:#?*"<>|\u0000-\u001f\u007f]/.test(text)
  );
}

/** The path with "/" between its parts, if each of them can be the name of a file. */
export function normalizeSpecPath(path: unknown): string {
  const normal = typeof path === "string" ? path.replaceAll("\\", "/") : "";
  if (!normal.split("/").every(isSpecPathSegment)) throw new SpecReadError("invalid-path", "Invalid Spec path");
  return normal;
}

export interface SpecDirectoryEntry {
  readonly name: string;
  readonly path: string;
  /** "other": a link, or nothing that can be read. */
  readonly type: "file" | "directory" | "other";
}

interface SpecFolder {
  readonly entries: SpecDirectoryEntry[];
  /** Names of folders that no path here may hold. What is in them isn't read. */
  readonly closed: readonly string[];
}

export interface SpecReader {
  /** Throws once the read was cancelled or took too long. */
  check(): void;
  wait<T>(operation: () => PromiseLike<T> | T, path: string): Promise<T>;
  folder(path: string): Promise<SpecFolder>;
  text(path: string): Promise<string>;
  dispose(): void;
}

export const byPath = (a: { readonly path: string }, b: { readonly path: string }): number =>
  a.path < b.path ? -1 : a.path > b.path ? 1 : 0;

/** Not every engine lists a folder that isn't there as an empty one. */
function emptyIfGone(error: unknown): [] {
  if (isGone(error)) return [];
  throw error;
}

/** Reads files of a workspace for one operation, within its limits and its time. */
export function createSpecReader(
  files: SpecFiles,
  directory: string,
  signal?: AbortSignal,
  timers: Timers = systemTimers,
): SpecReader {
  if (typeof directory !== "string" || directory.trim() === "" || directory.includes("\0")) {
    throw new SpecReadError("invalid-path", "A workspace is required");
  }
  const controller = new AbortController();
  const cancel = () => controller.abort(new DOMException("Spec read cancelled", "AbortError"));
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel, { once: true });
  const stopTimer = timers.after(SPEC_READ_LIMITS.timeoutMs, () =>
    controller.abort(new SpecReadError("timeout", "Spec read timed out")),
  );
  const used = { entries: 0, directories: 0, files: 0, bytes: 0 };
  const count = (what: "entries" | "directories" | "files", amount: number, message: string, path: string) => {
    used[what] += amount;
    if (used[what] > SPEC_READ_LIMITS[what]) throw new SpecReadError("limit", message, path);
  };
  const check = () => controller.signal.throwIfAborted();

  const wait: SpecReader["wait"] = async (operation, path) => {
    check();
    const start = async () => {
      await null; // begins after the current step, which may still cancel
      check();
      return operation();
    };
    try {
      return await waitWithAbort(start(), controller.signal);
    } catch (error) {
      check();
      throw error instanceof SpecReadError ? error : new SpecReadError("io", "Unable to read Spec documents", path);
    } finally {
      check();
    }
  };

  const readFolder = (listing: readonly unknown[], parent: string): SpecFolder => {
    const entries: SpecDirectoryEntry[] = [];
    const closed: string[] = [];
    for (const value of listing) {
      const { name, type, path } = isPlainRecord(value) ? value : {};
      if (typeof name !== "string" || typeof type !== "string") {
        throw new SpecReadError("invalid-response", "Invalid Spec directory entry", parent);
      }
      if (!isSpecPathSegment(name)) {
        if (type !== "file") closed.push(name); // a file with such a name is none of a change's documents
        continue;
      }
      const normal = normalizeSpecPath(path);
      if (normal !== `${parent}/${name}`) {
        throw new SpecReadError("invalid-path", "Spec entry escapes its directory", parent);
      }
      entries.push({ name, type: type === "file" || type === "directory" ? type : "other", path: normal });
    }
    if (new Set(entries.map((entry) => entry.path)).size < entries.length) {
      throw new SpecReadError("invalid-response", "Duplicate Spec directory entry", parent);
    }
    return { entries: entries.sort(byPath), closed };
  };

  return {
    check,
    wait,
    async folder(path) {
      check();
      count("directories", 1, "Too many Spec directories", path);
      const listing: unknown = await wait(() => files.listFiles(directory, path).catch(emptyIfGone), path);
      if (!Array.isArray(listing)) throw new SpecReadError("invalid-response", "Invalid Spec directory listing", path);
      count("entries", listing.length, "Too many Spec directory entries", path);
      return readFolder(listing, path);
    },
    async text(path) {
      check();
      count("files", 1, "Too many Spec document files", path);
      const answer: unknown = await wait(() => files.fileContent(directory, path), path);
      const { content, encoding } = isPlainRecord(answer) ? answer : {};
      const isText = encoding === undefined || encoding === "utf8" || encoding === "utf-8";
      if (typeof content !== "string" || !isText) {
        throw new SpecReadError("invalid-response", "Spec document is not readable text", path);
      }
      if (content.length > SPEC_READ_LIMITS.fileBytes) {
        throw new SpecReadError("limit", "Spec document is too large", path);
      }
      const bytes = new TextEncoder().encode(content).length;
      used.bytes += bytes;
      if (bytes > SPEC_READ_LIMITS.fileBytes || used.bytes > SPEC_READ_LIMITS.totalBytes) {
        throw new SpecReadError("limit", "Spec document byte limit exceeded", path);
      }
      return content;
    },
    dispose() {
      stopTimer();
      signal?.removeEventListener("abort", cancel);
    },
  };
}
