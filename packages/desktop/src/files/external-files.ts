import type { Stats } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { ExternalDirectoryEntry, ExternalDirectoryListing, ExternalFile } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { PageRequest } from "../ipc/router";
import type { WindowBindings } from "../ipc/window-binding";
import { readSmallFile } from "../util/files";
import { isPathInside, realPathOf } from "../util/paths";
import { isAbsolutePathText } from "./doc-file-access";
import type { FileGrants } from "./file-grants";
import { DIRECTORY_ATTACHMENT_MIME, extensionOf, externalPreviewMime, UNKNOWN_MIME } from "./file-types";

const EXTERNAL_DIRECTORY_MAX_FILE_BYTES = 2_097_152;
const EXTERNAL_DIRECTORY_IGNORED_NAMES = new Set([
  ".git",
  ".DS_Store",
  "node_modules",
  "dist",
  "build",
  "target",
  "vendor",
  "coverage",
  ".cache",
]);

interface CoveredPath {
  /** The workspace or the granted folder, by its real path. */
  readonly root: string;
  readonly path: string;
  readonly facts: Stats;
}

/** Lists and reads what lies in the workspace or in a granted folder. A granted file covers nothing but itself. */
export function createExternalFiles(parts: { readonly bindings: WindowBindings; readonly grants: FileGrants }) {
  const { bindings, grants } = parts;

  async function rootsOf({ sender, window }: PageRequest): Promise<string[]> {
    const workspace = await realPathOf(bindings.dirForEvent(sender));
    const roots = workspace.ok ? [workspace.path] : [];
    const granted = grants.grantedDocPathsForSender(window.page.id);
    for (const candidate of granted) {
      const real = await realPathOf(candidate);
      // A granted name that now leads elsewhere opens nothing.
      if (!real.ok || !granted.has(real.path) || roots.includes(real.path)) continue;
      const isFolder = await stat(real.path).then(
        (facts) => facts.isDirectory(),
        () => false,
      );
      if (isFolder) roots.push(real.path);
    }
    return roots;
  }

  async function resolveGrantedExternalPath(roots: readonly string[], file: unknown): Promise<CoveredPath | null> {
    if (!isAbsolutePathText(file)) return null;
    const real = await realPathOf(path.normalize(file));
    if (!real.ok) return null;
    const root = roots.find((candidate) => isPathInside(candidate, real.path));
    if (root === undefined) return null;
    const facts = await stat(real.path).catch(() => null);
    return facts && { root, path: real.path, facts };
  }

  async function listGrantedExternalDirectory(request: PageRequest, file: unknown): Promise<ExternalDirectoryListing> {
    const roots = await rootsOf(request);
    const folder = await resolveGrantedExternalPath(roots, file);
    if (!folder) throw refused("directory", "not-granted");
    if (!folder.facts.isDirectory()) throw refused("directory", "not-a-directory");
    const names = (await readdir(folder.path)).filter(
      (name) => !name.startsWith(".") && !EXTERNAL_DIRECTORY_IGNORED_NAMES.has(name),
    );
    const entries = await Promise.all(
      names.map(async (name): Promise<ExternalDirectoryEntry | null> => {
        // A link that leads out of every root isn't shown.
        const entry = await resolveGrantedExternalPath(roots, path.join(folder.path, name));
        if (!entry) return null;
        return entry.facts.isDirectory()
          ? { name, path: entry.path, type: "directory", mime: DIRECTORY_ATTACHMENT_MIME, size: 0 }
          : {
              name,
              path: entry.path,
              type: "file",
              mime: externalPreviewMime(entry.path) ?? UNKNOWN_MIME,
              size: entry.facts.size,
            };
      }),
    );
    const collator = new Intl.Collator();
    return {
      rootPath: folder.root,
      currentPath: folder.path,
      ...(folder.path === folder.root ? {} : { parentPath: path.dirname(folder.path) }),
      entries: entries
        .filter((entry) => entry !== null)
        .sort((a, b) => (a.type === b.type ? collator.compare(a.name, b.name) : a.type === "directory" ? -1 : 1)),
    };
  }

  async function readGrantedExternalFile(request: PageRequest, requested: unknown): Promise<ExternalFile> {
    const file = await resolveGrantedExternalPath(await rootsOf(request), requested);
    if (!file) throw refused("file", "not-granted");
    if (!file.facts.isFile()) throw refused("file", "not-a-file");
    if (file.facts.size > EXTERNAL_DIRECTORY_MAX_FILE_BYTES) throw refused("file", "too-large");
    const mime = externalPreviewMime(file.path);
    if (mime === undefined || (mime === "application/xml" && extensionOf(file.path) === ".svg")) {
      throw refused("file", "unsupported-type");
    }
    const content = await readSmallFile(file.path, EXTERNAL_DIRECTORY_MAX_FILE_BYTES);
    const facts = { path: file.path, name: path.basename(file.path), mime, size: content.length };
    if (mime.startsWith("image/")) return { ...facts, dataURL: `data:${mime};base64,${content.toString("base64")}` };
    if (content.includes(0)) throw refused("file", "binary");
    return { ...facts, content: content.toString("utf8") };
  }

  return {
    listExternalDirectory: (request: PageRequest, input: unknown) =>
      listGrantedExternalDirectory(request, asPlainRecord(input)?.["path"]),
    readExternalFile: (request: PageRequest, input: unknown) =>
      readGrantedExternalFile(request, asPlainRecord(input)?.["path"]),
  };
}

function refused(kind: "directory" | "file", reason: string): Error {
  return new Error(`external ${kind} preview refused: ${reason}`);
}
