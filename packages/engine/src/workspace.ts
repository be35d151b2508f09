import { execFile } from "node:child_process";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { commandEnvironment } from "./environment";
import { HttpError } from "./http";

const MAX_FILES = 20_000;
const MAX_GIT_OUTPUT_BYTES = 64 * 1024 * 1024;
const MAX_REFUSAL_CHARACTERS = 320;
const SKIPPED_FOLDERS = new Set([".git", "node_modules"]);

/**
 * A folder can bring git settings and hooks that name programs, in a repository of its own or in one that stands among
 * its files like any folder. Looking at it runs none of them but the filters, without which large files read as changed.
 */
const TRUSTED_SETTINGS = ["safe.bareRepository=explicit", "core.fsmonitor=false"];
/** Comparing may write the index, which calls a hook, and compares a repository inside with that one's own programs. */
const READING_SETTINGS = [...TRUSTED_SETTINGS, "core.hooksPath=/dev/null", "diff.submodule=short"];
/** What only the user's word starts: it runs the project's hooks and fetches what a partial clone lacks. */
const WRITING_COMMANDS = ["commit", "restore", "update-index", "worktree add"];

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
  const isWriting = WRITING_COMMANDS.some((command) => `${args.join(" ")} `.startsWith(`${command} `));
  const settings = isWriting ? TRUSTED_SETTINGS : READING_SETTINGS;
  for (let tries = 1; ; tries += 1) {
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
      if (!isWriting && /transport '.*' not allowed/.test(said)) {
        throw new HttpError(400, "This partial clone lacks a file's last version: run git diff HEAD to fetch it");
      }
      // What follows git's own reason is advice. A hook that refuses tells its reason in its own way, mostly at the end.
      const lines = said.split("\n");
      const reason =
        code === 1
          ? said.slice(-MAX_REFUSAL_CHARACTERS)
          : (lines.find((line) => /^(fatal|error): /.test(line)) ?? lines.at(-1));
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
