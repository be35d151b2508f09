import { execFile } from "node:child_process";
import { lstat, readdir, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { promisify, stripVTControlCharacters } from "node:util";
import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { commandEnvironment } from "./environment";
import { HttpError } from "./http";
import { readNote } from "./texts";

/** Most files that are listed outside git, where nothing tells which folders hold builds or dependencies. */
const MAX_FILES = 20_000;
const MAX_GIT_OUTPUT_BYTES = 64 * 1024 * 1024;
const SKIPPED_FOLDERS = new Set([".git", "node_modules"]);

/**
 * A folder can bring git settings and hooks that name programs, in a repository of its own or in one that stands among
 * its files like any folder. Looking at it runs none of them but the filters, without which large files read as changed.
 */
const TRUSTED_SETTINGS = ["safe.bareRepository=explicit", "core.fsmonitor=false"];
/**
 * For commands that compare: git may write the index then, which runs a hook, and would compare a repository inside of
 * this one with the programs that it names.
 */
const READING_SETTINGS = [...TRUSTED_SETTINGS, "core.hooksPath=/dev/null", "diff.submodule=short"];
/** Run only when the user asks for it: these run the project's hooks and fetch what a partial clone lacks. */
const WRITING_COMMANDS = ["commit", "checkout-index", "update-index", "worktree add"];

const execute = promisify(execFile);

interface GitOptions {
  input?: string;
  /** Exit codes that are an answer, not a failure. */
  okCodes?: number[];
  environment?: Record<string, string>;
  signal?: AbortSignal;
}

const LOCKED_LIMIT_MS = 3_000;
const LOCKED_WAIT_MS = 50;

/** Another program writes the index, or reads a file that is to be replaced, which Windows doesn't allow. */
function isLocked(error: unknown): boolean {
  const text = error instanceof Error ? error.message : "";
  if (/index\.lock': File exists|^EEXIST/.test(text)) return true;
  return process.platform === "win32" && /^E(?:PERM|ACCES|BUSY): .*, rename '/.test(text);
}

/** Tries again for as long as another program may hold a file, like an editor that reads the status. */
export async function untilUnlocked<T>(attempt: () => Promise<T>): Promise<T> {
  const start = performance.now();
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (!isLocked(error) || performance.now() - start > LOCKED_LIMIT_MS) throw error;
      await new Promise((resolve) => setTimeout(resolve, LOCKED_WAIT_MS));
    }
  }
}

/**
 * What git prints for the repository that holds the folder. Paths are names, never patterns; callers ask for `-z` where
 * names come out.
 */
export async function git(directory: string, args: string[], options?: GitOptions): Promise<string> {
  await findRepository(directory);
  return run(directory, args, options);
}

async function run(
  directory: string,
  args: string[],
  { input, okCodes = [], environment, signal }: GitOptions = {},
): Promise<string> {
  const isWriting = WRITING_COMMANDS.some((command) => `${args.join(" ")} `.startsWith(`${command} `));
  const settings = isWriting ? TRUSTED_SETTINGS : READING_SETTINGS;
  try {
    const running = execute("git", [...settings.flatMap((setting) => ["-c", setting]), ...args], {
      cwd: directory,
      env: {
        ...commandEnvironment(),
        ...(isWriting ? {} : { GIT_ALLOW_PROTOCOL: "none" }),
        GIT_LITERAL_PATHSPECS: "1",
        GIT_OPTIONAL_LOCKS: "0",
        GIT_TERMINAL_PROMPT: "0",
        LC_ALL: "C",
        ...environment,
      },
      maxBuffer: MAX_GIT_OUTPUT_BYTES,
      ...(signal && { signal }),
    });
    // Git may fail before it has read its input; its exit code tells why.
    running.child.stdin?.on("error", () => {}).end(input);
    return (await running).stdout;
  } catch (error) {
    const { code, stdout, stderr } = asPlainRecord(error) ?? {};
    if (typeof code === "number" && okCodes.includes(code)) return stringOrEmpty(stdout);
    const said = stripVTControlCharacters(stringOrEmpty(stderr).trim() || stringOrEmpty(stdout).trim());
    if (!isWriting && /transport '.*' not allowed/.test(said)) {
      throw new HttpError(400, "This partial clone lacks a file's last version: run git diff HEAD to fetch it");
    }
    // A hook that refuses tells its reason in its own way, or none.
    if (code === 1) throw new HttpError(400, said, { message: said });
    // When git knows no name for the user, it first prints the commands that set one, and then its reason: all of that
    // is told.
    const introduction = said.indexOf("*** Please tell me who you are.");
    if (introduction >= 0) throw new HttpError(400, said.slice(introduction).replace(/\n\s+/g, "\n"));
    // Otherwise only the reason is told: the lines after it are git's advice.
    const lines = said.split("\n");
    const reason = lines.find((line) => /^(fatal|error): /.test(line)) ?? lines.at(-1);
    throw new HttpError(400, reason || "git can't be run here");
  }
}

/** The root of the repository that holds the folder, or nothing outside git. */
export async function repositoryRoot(directory: string): Promise<string | undefined> {
  return findRepository(directory).then(
    ({ root }) => root,
    () => undefined,
  );
}

const NO_REPOSITORY =
  /not a git repository|cannot use bare repository|must be run in a work tree|keeps its files elsewhere/;

/** Fails when git can't tell, as with damaged settings or while the folder's disk is away. */
export async function hasRepository(directory: string): Promise<boolean> {
  return findRepository(directory).then(
    () => true,
    (error: Error) => {
      if (NO_REPOSITORY.test(error.message)) return false;
      throw error;
    },
  );
}

interface Repository {
  /** Of the working tree. */
  root: string;
  /** Where git keeps what all its working trees share. */
  shared: string;
  /** The working tree was added to another one. */
  isLinked: boolean;
}

/**
 * A folder can bring settings and links by which git writes to other folders, or lead to a repository that belongs to
 * one. Only a repository that keeps its files here counts.
 */
export async function findRepository(directory: string): Promise<Repository> {
  // Between the three paths git prints "true" if the folder is inside the working tree.
  const inside = "--is-inside-work-tree";
  const asked = ["--show-toplevel", inside, "--absolute-git-dir", inside, "--git-common-dir"];
  const output = await run(directory, ["rev-parse", "--path-format=absolute", ...asked]);
  const [root, own, shared] = output.replace(/\n$/, "").split("\ntrue\n");
  if (root && own && shared && (await isKeptFor(root, own, shared))) return { root, shared, isLinked: own !== shared };
  throw new HttpError(400, "The repository that this folder names keeps its files elsewhere");
}

/** Whether the repository and the working tree name each other, so that neither belongs to somebody else. */
async function isKeptFor(root: string, own: string, shared: string): Promise<boolean> {
  // `.git` is a folder, or a file that names one.
  const named = (await readNote(join(root, ".git")))?.replace(/^gitdir: /, "").trim() ?? ".git";
  const found = await realpath(resolve(root, named)).catch(() => undefined);
  if (found !== (await realpath(own))) return false;
  if (own === shared) {
    if (dirname(own) === root || basename(own) !== ".git") return true;
    // A repository that was put elsewhere on purpose has no other files beside it.
    return (await readdir(dirname(own))).length === 1;
  }
  if (dirname(dirname(own)) !== shared) return false;
  const entry = resolve(own, (await readNote(join(own, "gitdir")))?.trim() ?? "");
  // A linked working tree that was moved by hand isn't where it was registered; nothing else must be there.
  return realpath(entry).then(
    async (path) => dirname(path) === (await realpath(root)),
    () => true,
  );
}

/** The files below a folder that git doesn't ignore, relative with "/". Links aren't followed. */
export async function listWorkspaceFiles(directory: string): Promise<string[]> {
  if (await repositoryRoot(directory)) {
    const output = await git(directory, ["ls-files", "-z", "--cached", "--others", "--exclude-standard"]);
    return [...new Set(output.split("\0").filter(Boolean))];
  }
  const files: string[] = [];
  const folders = [""];
  for (let folder = folders.shift(); folder !== undefined && files.length < MAX_FILES; folder = folders.shift()) {
    // A folder that can't be read holds nothing to show.
    const entries = await readdir(join(directory, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
      // On Windows, a listing calls everything a link that OneDrive has synchronised.
      const kind = entry.isSymbolicLink() ? await lstat(join(directory, path)).catch(() => entry) : entry;
      if (kind.isFile()) files.push(path);
      else if (kind.isDirectory() && !SKIPPED_FOLDERS.has(entry.name)) folders.push(path);
    }
  }
  return files.slice(0, MAX_FILES);
}

/** "*" stands for any part of a name, "**" for any folders. */
export function globPattern(glob: string): RegExp {
  const source = glob.replace(/\*\*\/|\*\*|\*|\?|[.+^${}()|[\]\\]/g, (piece) => {
    if (piece === "**/") return "(?:.*/)?";
    if (piece === "**") return ".*";
    if (piece === "*") return "[^/]*";
    return piece === "?" ? "[^/]" : `\\${piece}`;
  });
  return new RegExp(`^${source}$`);
}
