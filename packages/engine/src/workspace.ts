import { execFile } from "node:child_process";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { commandEnvironment } from "./environment";
import { HttpError } from "./http";

const MAX_FILES = 20_000;
const MAX_GIT_OUTPUT_BYTES = 64 * 1024 * 1024;
const SKIPPED_FOLDERS = new Set([".git", "node_modules"]);

const execute = promisify(execFile);

interface GitOptions {
  input?: string;
  /** Exit codes that are an answer, not a failure. */
  okCodes?: number[];
  environment?: Record<string, string>;
}

/** So often and so long git is asked again while another program writes the index, like an editor that reads the status. */
const LOCKED_TRIES = 60;
const LOCKED_WAIT_MS = 50;

/** What git prints. Paths are names, never patterns; callers ask for `-z` where names come out. */
export async function git(
  directory: string,
  args: string[],
  { input, okCodes = [], environment }: GitOptions = {},
): Promise<string> {
  for (let tries = 1; ; tries += 1) {
    const running = execute("git", args, {
      cwd: directory,
      env: {
        ...commandEnvironment(),
        GIT_LITERAL_PATHSPECS: "1",
        GIT_OPTIONAL_LOCKS: "0",
        GIT_TERMINAL_PROMPT: "0",
        LC_ALL: "C",
        ...environment,
      },
      maxBuffer: MAX_GIT_OUTPUT_BYTES,
    });
    // It may fail before it has read its input; its exit code tells why.
    running.child.stdin?.on("error", () => {}).end(input);
    try {
      return (await running).stdout;
    } catch (error) {
      const { code, stdout, stderr } = asPlainRecord(error) ?? {};
      if (typeof code === "number" && okCodes.includes(code)) return stringOrEmpty(stdout);
      const said = stringOrEmpty(stderr).trim() || stringOrEmpty(stdout).trim();
      if (/index\.lock': File exists/.test(said) && tries < LOCKED_TRIES) {
        await new Promise((resolve) => setTimeout(resolve, LOCKED_WAIT_MS));
        continue;
      }
      // What follows the reason is advice; a hook that refuses writes its own text.
      const lines = said.split("\n");
      const reason = lines.find((line) => /^(fatal|error): /.test(line)) ?? lines.at(-1);
      throw new HttpError(400, reason || "git can't be run here");
    }
  }
}

/** The root of the repository that holds the folder, or nothing outside git. */
export async function repositoryRoot(directory: string): Promise<string | undefined> {
  return git(directory, ["rev-parse", "--show-toplevel"]).then(
    (output) => output.replace(/\n$/, ""),
    () => undefined,
  );
}

/** The branch that is checked out, or the commit without one; nothing outside git. */
export async function readBranch(directory: string): Promise<string | undefined> {
  if ((await repositoryRoot(directory)) === undefined) return undefined;
  const branch = await git(directory, ["branch", "--show-current"]);
  return branch.trim() || (await git(directory, ["rev-parse", "--short", "HEAD"])).trim();
}

/** The files below a folder that git doesn't ignore, relative with "/". Links aren't followed. */
export async function listWorkspaceFiles(directory: string): Promise<string[]> {
  if (await repositoryRoot(directory)) {
    const output = await git(directory, ["ls-files", "-z", "--cached", "--others", "--exclude-standard"]);
    return [...new Set(output.split("\0").filter(Boolean))].slice(0, MAX_FILES);
  }
  const files: string[] = [];
  const folders = [""];
  for (let folder = folders.shift(); folder !== undefined && files.length < MAX_FILES; folder = folders.shift()) {
    // A folder that can't be read holds nothing to show.
    const entries = await readdir(join(directory, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
      if (entry.isFile()) files.push(path);
      else if (entry.isDirectory() && !SKIPPED_FOLDERS.has(entry.name)) folders.push(path);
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
