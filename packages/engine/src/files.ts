import { readdir, readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import type { FileContent, FileEntry } from "@ostrel/protocol/engine";
import { HttpError, queryNumber, type Routes } from "./http";
import { pathInside, relativeTo } from "./paths";
import { decodeText } from "./texts";
import { git, listWorkspaceFiles, repositoryRoot } from "./workspace";

const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MIME_TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".ico": "image/x-icon",
  ".svg": "image/svg+xml",
  ".pdf": "application/pdf",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".pptx": "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".zip": "application/zip",
};

async function listFolder(directory: string, path: string): Promise<FileEntry[]> {
  const folder = await pathInside(directory, path);
  // A folder that was just removed shows as empty.
  const names = (await readdir(folder).catch(() => [])).filter((name) => name !== ".git");
  const entries = await Promise.all(
    names.map(async (name): Promise<FileEntry | undefined> => {
      const absolute = join(folder, name);
      const found = await stat(absolute).catch(() => undefined);
      const type = found?.isDirectory() ? "directory" : "file";
      return { name, path: relativeTo(directory, absolute), absolute, type };
    }),
  );
  const ignored = await ignoredNames(folder, names);
  return entries
    .flatMap((entry) => (entry ? [ignored.has(entry.name) ? { ...entry, ignored: true } : entry] : []))
    .sort((a, b) => (a.type === b.type ? a.name.localeCompare(b.name) : a.type === "directory" ? -1 : 1));
}

async function ignoredNames(folder: string, names: string[]): Promise<Set<string>> {
  if (names.length === 0 || !(await repositoryRoot(folder))) return new Set();
  // This command refuses to take names literally; with "./" before it no name means anything else.
  const input = names.map((name) => `./${name}\0`).join("");
  const environment = { GIT_LITERAL_PATHSPECS: "0" };
  const output = await git(folder, ["check-ignore", "-z", "--stdin"], { input, okCodes: [1], environment });
  return new Set(output.split("\0").map((path) => path.slice(2)));
}

async function readContent(path: string): Promise<FileContent> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) throw new HttpError(404, "File not found");
  if (found.size > MAX_FILE_BYTES) throw new HttpError(413, "The file is too large to show");
  const bytes = await readFile(path);
  const mimeType = MIME_TYPES[extname(path).toLowerCase()];
  const described = mimeType === undefined ? {} : { mimeType };
  const text = decodeText(bytes);
  if (text === undefined) return { content: bytes.toString("base64"), encoding: "base64", ...described };
  return { content: text, ...described };
}

/** Names that hold the words of the query come first, shorter ones before longer ones. */
function findFiles(files: string[], query: string, limit: number): string[] {
  const wanted = query.trim().toLowerCase();
  const rank = (file: string) => {
    const path = file.toLowerCase();
    const name = path.slice(path.lastIndexOf("/") + 1);
    if (name === wanted) return 0;
    if (name.startsWith(wanted)) return 1;
    if (name.includes(wanted)) return 2;
    return path.includes(wanted) ? 3 : 4;
  };
  return files
    .map((file) => ({ file, rank: rank(file) }))
    .filter((entry) => entry.rank < 4)
    .sort((a, b) => a.rank - b.rank || a.file.length - b.file.length)
    .slice(0, limit)
    .map((entry) => entry.file);
}

/**
 * How long a listing is kept: each typed letter asks for one, and listing a large repository takes longer than typing.
 */
const LISTING_KEPT_MS = 2_000;

export function fileRoutes(): Routes {
  const listings = new Map<string, Promise<string[]>>();
  const listFiles = (directory: string) => {
    const known = listings.get(directory);
    if (known) return known;
    const files = listWorkspaceFiles(directory);
    const forget = () => setTimeout(() => listings.delete(directory), LISTING_KEPT_MS).unref();
    files.then(forget, forget);
    listings.set(directory, files);
    return files;
  };
  return {
    "GET /file": ({ directory, query }) => listFolder(directory, query.get("path") ?? ""),
    "GET /file/content": async ({ directory, query }) =>
      readContent(await pathInside(directory, query.get("path") ?? "")),
    "GET /find/file": async (call) => {
      const files = await listFiles(call.directory);
      return findFiles(files, call.query.get("query") ?? "", queryNumber(call, "limit", 20, 1, 1_000));
    },
  };
}
