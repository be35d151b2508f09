import { isUtf8 } from "node:buffer";
import { randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { isPathInside, realPathOf } from "../util/paths";
import { isAbsolutePathText } from "./doc-file-access";
import { extensionOf, localAttachmentMime } from "./file-types";
import { createLoopbackServer, type LoopbackServer, refuse } from "./loopback-server";

/** Types of files that pages load: the tables of previews lack them, or show them as plain text. */
const PAGE_MIMES: ReadonlyMap<string, string> = new Map([
  [".js", "text/javascript"],
  [".mjs", "text/javascript"],
  [".css", "text/css"],
  [".svg", "image/svg+xml"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
  [".otf", "font/otf"],
  [".wasm", "application/wasm"],
  [".webm", "video/webm"],
]);

interface ServedWorkspace {
  readonly key: string;
  /** Its real path. */
  readonly directory: string;
  /** The hidden folders that hold a page which was asked for. */
  readonly shown: Set<string>;
  /**
   * Each workspace has one of its own: pages of one origin share their storage, and their workers learn each other's
   * addresses.
   */
  readonly server: LoopbackServer;
}

export interface WorkspaceHtmlPreviewServer {
  /** Address of a page of the workspace; its neighbours can be reached from there. Fails for a file outside. */
  urlFor(file: { readonly workspaceDirectory: string; readonly absolutePath: string }): Promise<string>;
  isStarted(): boolean;
  stop(): Promise<void>;
}

/** Serves the files of opened workspaces to the built-in browser, each below a random key of this run. */
export function createWorkspaceHtmlPreviewServer(): WorkspaceHtmlPreviewServer {
  const workspaces = new Map<string, ServedWorkspace>();

  function served(directory: string): ServedWorkspace {
    const known = workspaces.get(directory);
    if (known) return known;
    const server = createLoopbackServer((request, response) => serve(workspace, request, response));
    const workspace = { key: randomBytes(24).toString("hex"), directory, shown: new Set<string>(), server };
    workspaces.set(directory, workspace);
    return workspace;
  }

  async function serve(workspace: ServedWorkspace, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== "GET" && request.method !== "HEAD") return refuse(response, 405);
    const file = await fileOf(workspace, request.url ?? "");
    if (file === null) return refuse(response, 404);
    const mime = PAGE_MIMES.get(extensionOf(file.path)) ?? localAttachmentMime(file.path);
    // Many pages don't name their encoding. Old Chinese ones do, and it isn't UTF-8.
    const isUnicode = /^text\/|json$|xml$/.test(mime) && isUtf8(await readFile(file.path));
    response.writeHead(200, {
      "content-type": isUnicode ? `${mime}; charset=utf-8` : mime,
      "content-length": file.size,
      "cache-control": "no-store",
      "x-content-type-options": "nosniff",
      // The address holds the key: other sites must neither learn it nor load what is below it.
      "referrer-policy": "no-referrer",
      "cross-origin-resource-policy": "same-origin",
    });
    if (request.method === "HEAD") {
      response.end();
      return;
    }
    await pipeline(createReadStream(file.path, { end: Math.max(0, file.size - 1) }), response);
  }

  async function fileOf(
    { key, directory, shown }: ServedWorkspace,
    address: string,
  ): Promise<{ path: string; size: number } | null> {
    const [, given, ...segments] = address.replace(/[?#].*$/s, "").split("/");
    if (given !== key) return null;
    let names: string[];
    try {
      names = segments.map(decodeURIComponent);
    } catch {
      return null;
    }
    if (names.some((name) => name === ".." || /[/\\\0]/.test(name))) return null;
    const real = await realPathOf(path.join(directory, ...names));
    if (!real.ok || !isPathInside(directory, real.path)) return null;
    // Hidden files may hold keys and settings: a page doesn't get them, not even through a link.
    if (!hiddenPathsOf(namesBelow(directory, real.path)).every((hidden) => shown.has(hidden))) return null;
    const facts = await stat(real.path).catch(() => null);
    return facts?.isFile() ? { path: real.path, size: facts.size } : null;
  }

  return {
    async urlFor({ workspaceDirectory, absolutePath }) {
      if (!isAbsolutePathText(absolutePath)) throw new TypeError("invalid workspace HTML preview path");
      const [workspace, file] = await Promise.all([realPathOf(workspaceDirectory), realPathOf(absolutePath)]);
      if (!workspace.ok || !file.ok) throw new Error("workspace HTML preview refused: missing");
      if (!isPathInside(workspace.path, file.path) || file.path === workspace.path) {
        throw new Error("workspace HTML preview refused: not-granted");
      }
      const { key, shown, server } = served(workspace.path);
      const origin = await server.start();
      const names = namesBelow(workspace.path, file.path);
      for (const hidden of hiddenPathsOf(names)) shown.add(hidden);
      return `${origin}/${key}/${names.map(encodeURIComponent).join("/")}`;
    },
    isStarted: () => [...workspaces.values()].some(({ server }) => server.isStarted),
    async stop() {
      await Promise.all([...workspaces.values()].map(({ server }) => server.stop()));
    },
  };
}

function namesBelow(directory: string, file: string): string[] {
  return path.relative(directory, file).split(path.sep);
}

/** Each beginning of a path that ends in a hidden name. */
function hiddenPathsOf(names: readonly string[]): string[] {
  return names.flatMap((name, index) => (name.startsWith(".") ? [names.slice(0, index + 1).join("/")] : []));
}
