import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  statSync,
} from "node:fs";
import path from "node:path";
import type { Environment } from "../util/environment";

export type EngineKind = "bundled" | "source" | "explicit" | "installed";

export interface EngineLaunch {
  readonly kind: EngineKind;
  readonly cmd: string;
  readonly args: readonly string[];
  readonly cwd: string;
}

/** The engine chooses a free port and listens on this machine only. */
const SERVE_ARGS = ["serve", "--port", "0", "--hostname", "127.0.0.1"];
const SOURCE_ARGS = ["run", "--conditions=browser", "./src/index.ts", ...SERVE_ARGS];

/** The arguments before "serve": other commands of this engine begin with the same ones. */
export const programArguments = ({ args }: EngineLaunch) => args.slice(0, Math.max(args.indexOf("serve"), 0));

const PLATFORM_NAMES: Readonly<Record<string, string>> = { darwin: "darwin", linux: "linux", win32: "windows" };

/** First four bytes of ELF, Mach-O (both widths and byte orders) and universal Mach-O files. */
const NATIVE_PREFIXES = new Set([
  0x7f454c46, 0xfeedface, 0xcefaedfe, 0xfeedfacf, 0xcffaedfe, 0xcafebabe, 0xbebafeca, 0xcafebabf, 0xbfbafeca,
]);

/** What the resolution asks the file system. None of them throws but `realpathSync` and `readdirSync`. */
interface FileProbes {
  readonly existsSync: (candidate: string) => boolean;
  readonly executableSync: (candidate: string) => boolean;
  readonly realpathSync: (candidate: string) => string;
  readonly readdirSync: (folder: string) => readonly string[];
  readonly readPrefixSync: (file: string, length: number) => Uint8Array;
}

export interface LaunchOptions extends Partial<FileProbes> {
  readonly packaged?: boolean;
  readonly bundledEngine?: string | null;
  readonly sourceDir?: string | null;
  readonly sourceExplicit?: boolean;
  readonly explicitBinary?: string | null;
  readonly allowInstalledFallback?: boolean;
  readonly env?: Environment;
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
}

/** An existing regular file that the user may run; on Windows, one that exists. */
export function isExecutableFileSync(file: unknown, platform: NodeJS.Platform = process.platform): boolean {
  if (typeof file !== "string" || file === "") return false;
  try {
    if (!statSync(file).isFile()) return false;
    if (platform !== "win32") accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function readPrefixSync(file: string, length: number): Uint8Array {
  const descriptor = openSync(file, "r");
  try {
    const buffer = new Uint8Array(length);
    return buffer.subarray(0, readSync(descriptor, buffer, 0, length, 0));
  } finally {
    closeSync(descriptor);
  }
}

function fileProbes(options: LaunchOptions): FileProbes {
  return {
    existsSync: options.existsSync ?? existsSync,
    executableSync: options.executableSync ?? ((file) => isExecutableFileSync(file, options.platform)),
    realpathSync: options.realpathSync ?? realpathSync,
    readdirSync: options.readdirSync ?? ((folder) => readdirSync(folder)),
    readPrefixSync: options.readPrefixSync ?? readPrefixSync,
  };
}

export function isNativeExecutablePrefix(bytes: Uint8Array): boolean {
  if (bytes[0] === 0x4d && bytes[1] === 0x5a) return true;
  if (bytes.length < 4) return false;
  return NATIVE_PREFIXES.has(new DataView(bytes.buffer, bytes.byteOffset, 4).getUint32(0));
}

/** Which engine runs, or null. A packaged build takes the engine it came with and never another one. */
export function resolveEngineLaunch(options: LaunchOptions): EngineLaunch | null {
  const {
    packaged = false,
    bundledEngine,
    sourceDir,
    sourceExplicit = false,
    explicitBinary,
    allowInstalledFallback = true,
  } = options;
  const probes = fileProbes(options);
  const isUsable = (file: string | null | undefined): file is string =>
    Boolean(file && probes.existsSync(file) && probes.executableSync(file));
  const serve = (kind: EngineKind, cmd: string, cwd = path.dirname(cmd)): EngineLaunch => ({
    kind,
    cmd,
    args: SERVE_ARGS,
    cwd,
  });

  if (packaged) return isUsable(bundledEngine) ? serve("bundled", bundledEngine) : null;
  if (sourceExplicit && sourceDir && probes.existsSync(sourceDir)) {
    return { kind: "source", cmd: "bun", args: SOURCE_ARGS, cwd: sourceDir };
  }
  if (isUsable(explicitBinary)) {
    const launch = serve("explicit", explicitBinary);
    if ((options.platform ?? process.platform) !== "win32") return launch;
    // Windows runs no script by itself. The stand-in engine is one, and so is what npm puts in front of an engine.
    if (/\.[cm]?js$/i.test(explicitBinary)) return { ...launch, cmd: "node", args: [explicitBinary, ...SERVE_ARGS] };
    const native = resolveNativeEngineExecutable(explicitBinary, options);
    return native ? { ...launch, cmd: native } : launch;
  }
  if (isUsable(bundledEngine)) return serve("bundled", bundledEngine);
  if (!allowInstalledFallback) return null;
  for (const candidate of installedCandidates(options.env ?? process.env, options.platform)) {
    if (!isUsable(candidate)) continue;
    const native = resolveNativeEngineExecutable(candidate, options);
    if (native) return serve("installed", native, path.dirname(candidate));
  }
  return null;
}

/** Where an installed `orvane` may stand, best place first. */
export function installedCandidates(env: Environment, platform: NodeJS.Platform = process.platform): string[] {
  const windows = platform === "win32";
  const { join } = windows ? path.win32 : path.posix;
  const names = windows ? ["orvane.exe", "orvane.cmd", "orvane.bat", "orvane"] : ["orvane"];
  const searched = (env.PATH ?? "")
    .split(windows ? ";" : ":")
    .filter((folder) => folder !== "")
    .flatMap((folder) => names.map((name) => join(folder, name)));
  const usual: Readonly<Record<string, readonly string[]>> = {
    darwin: ["/opt/homebrew/bin/orvane", "/usr/local/bin/orvane"],
    linux: ["/usr/local/bin/orvane", "/usr/bin/orvane"],
  };
  return [...new Set([...searched, ...(usual[platform] ?? [])])];
}

/**
 * The native program behind a package manager's launcher script. The host must own the engine itself: ending a
 * launcher would leave its grandchild running.
 */
function resolveNativeEngineExecutable(executable: string, options: LaunchOptions = {}): string | null {
  const { platform = process.platform, arch = process.arch } = options;
  const probes = fileProbes(options);
  if (executable === "") return executable;

  const isNative = (file: string) => isNativeExecutablePrefix(probes.readPrefixSync(file, 4));
  const nativeBehind = (candidate: string): string | null => {
    try {
      if (!probes.existsSync(candidate) || !probes.executableSync(candidate)) return null;
      const real = probes.realpathSync(candidate);
      return probes.existsSync(real) && probes.executableSync(real) && isNative(real) ? real : null;
    } catch {
      return null; // whatever can't be looked at is no engine
    }
  };

  let real: string;
  try {
    real = probes.realpathSync(executable);
    if (![".cmd", ".bat", ".ps1"].includes(path.extname(real).toLowerCase())) {
      const prefix = probes.readPrefixSync(real, 4);
      if (isNativeExecutablePrefix(prefix)) return real;
      if (prefix[0] !== 0x23 || prefix[1] !== 0x21) return null; // neither a native program nor a "#!" script
    }
  } catch {
    return null;
  }

  const platformPackage = `orvane-${PLATFORM_NAMES[platform] ?? platform}-${arch}`;
  const program = path.join(platformPackage, "bin", platform === "win32" ? "orvane.exe" : "orvane");
  const nested = path.join("node_modules", "orvane", "node_modules", program);
  for (let folder = path.dirname(real); ; folder = path.dirname(folder)) {
    const places = [path.join(folder, "node_modules", program), path.join(folder, nested)];
    const store = path.join(folder, "global");
    for (const entry of listFolder(probes, store)) places.push(path.join(store, entry, nested));
    for (const place of places) {
      const found = nativeBehind(place);
      if (found) return found;
    }
    if (path.dirname(folder) === folder) return null;
  }
}

function listFolder(probes: FileProbes, folder: string): readonly string[] {
  try {
    return probes.readdirSync(folder);
  } catch {
    return [];
  }
}
