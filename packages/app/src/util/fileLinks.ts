/** `file:` links and local paths, in both directions. What can't be converted safely gives nothing. */
const MAX_LOCAL_PATH_CHARS = 32_768;
const UNSAFE_CHARACTER = /[\u0000-\u001f\u007f]/;
const DRIVE_PATH = /^[A-Za-z]:[/\\]/;

export interface FileLinkOptions {
  /** Whether paths and links of network shares count; by default only on Windows. */
  readonly allowWindowsUNC?: boolean;
}

export function isAbsoluteLocalPath(text: string): boolean {
  return (
    text.length <= MAX_LOCAL_PATH_CHARS &&
    !text.includes("\0") &&
    (text.startsWith("/") || text.startsWith("\\\\") || DRIVE_PATH.test(text))
  );
}

function isWindowsPlatform(): boolean {
  const platform = globalThis.navigator;
  return /windows/i.test(`${platform?.platform ?? ""} ${platform?.userAgent ?? ""}`);
}

export function fileUrlToPath(url: string, options: FileLinkOptions = {}): string | undefined {
  if (url.length > MAX_LOCAL_PATH_CHARS || !/^file:\/\//i.test(url)) return undefined;
  if (/^file:\/\/localhost(?:[/:?#]|$)/i.test(url)) return undefined;
  // Line breaks and an empty query leave no trace in the parsed parts, so they are refused here.
  if (/[?#]/.test(url) || UNSAFE_CHARACTER.test(url)) return undefined;
  const parsed = parseUrl(url);
  if (parsed?.protocol !== "file:" || parsed.username || parsed.password || parsed.port) return undefined;
  const path = decode(parsed.pathname);
  if (!path || UNSAFE_CHARACTER.test(path)) return undefined;
  if (parsed.hostname === "") return /^\/[A-Za-z]:\//.test(path) ? path.slice(1) : path;
  if (!allowsUNC(options) || /^localhost\.?$/i.test(parsed.hostname)) return undefined;
  if (path.split("/").filter(Boolean).length < 2) return undefined;
  return `\\\\${parsed.hostname}${path.replaceAll("/", "\\")}`;
}

/** Strict: only for paths that come back unchanged. */
export function pathToFileUrl(path: string, options: FileLinkOptions = {}): string | undefined {
  if (path.length > MAX_LOCAL_PATH_CHARS) return undefined;
  const text = path.trim();
  if (text === "" || /[?#]/.test(text) || UNSAFE_CHARACTER.test(text)) return undefined;
  const url = encodePath(text, options);
  return url !== undefined && fileUrlToPath(url, options) !== undefined ? url : undefined;
}

function encodePath(path: string, options: FileLinkOptions): string | undefined {
  if (DRIVE_PATH.test(path)) {
    return `file:///${path.slice(0, 2)}/${encodeSegments(path.slice(3).replaceAll("\\", "/"))}`;
  }
  if (path.startsWith("\\\\")) {
    const [host = "", ...segments] = path.slice(2).split("\\");
    const isShare = /^[A-Za-z0-9.-]+$/.test(host) && segments.length >= 2 && !segments.includes("");
    if (!allowsUNC(options) || !isShare) return undefined;
    return `file://${host}/${encodeSegments(segments.join("/"))}`;
  }
  if (!path.startsWith("/") || path.startsWith("//") || path.includes("\\")) return undefined;
  return `file://${encodeSegments(path)}`;
}

function encodeSegments(path: string): string {
  return path.split("/").map(encodeURIComponent).join("/");
}

/** Lenient: always gives a URL, as attachments need one. */
export function filePathToFileUrl(path: string): string {
  const text = path.replaceAll("\\", "/");
  const share = /^\/\/([^/]*)(.*)$/.exec(text);
  const [host, rest] = share ? [share[1] ?? "", share[2] ?? ""] : ["", text.startsWith("/") ? text : `/${text}`];
  // A lone surrogate has no encoding; it becomes the replacement character.
  const encoded = encodeURI(rest.replace(/\p{Surrogate}/gu, "\ufffd"))
    .replaceAll("?", "%3F")
    .replaceAll("#", "%23");
  return `file://${host}${encoded}`;
}

/** The `file:` address of a link in an answer: a `file:` or `sandbox:` link, an absolute path, or one with "..". */
export function resolveFileLinkUrl(href: string, baseDirectory?: string): string | undefined {
  if (fileUrlToPath(href) !== undefined) return href;
  const link = decode(href.replace(/^sandbox:(?=\/(?!\/))/i, ""));
  if (link === undefined) return undefined;
  const absolute = pathToFileUrl(link);
  if (absolute !== undefined || baseDirectory === undefined) return absolute;
  const relative = DRIVE_PATH.test(baseDirectory) ? link.replaceAll("\\", "/") : link;
  const isClimbing =
    relative.split("/").includes("..") &&
    !/^(?:[A-Za-z][A-Za-z0-9+.-]*:|[~/\\])/.test(relative) &&
    !/[?#\\]/.test(relative) &&
    !UNSAFE_CHARACTER.test(relative);
  const base = isClimbing ? pathToFileUrl(baseDirectory) : undefined;
  if (base === undefined || !base.startsWith("file:///")) return undefined;
  const resolved = parseUrl(encodeSegments(relative), `${base.replace(/\/+$/, "")}/`)?.href;
  return resolved !== undefined && fileUrlToPath(resolved) !== undefined ? resolved : undefined;
}

function allowsUNC(options: FileLinkOptions): boolean {
  return options.allowWindowsUNC ?? isWindowsPlatform();
}

function parseUrl(url: string, base?: string): URL | undefined {
  return URL.canParse(url, base) ? new URL(url, base) : undefined;
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
