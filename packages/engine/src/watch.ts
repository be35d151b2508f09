import { lstatSync } from "node:fs";
import { join, sep } from "node:path";
import { setImmediate as nextTurnOfLoop } from "node:timers/promises";
import type { EventHub } from "./hub";
import { relativeTo } from "./paths";
import { git, listWorkspaceFiles, repositoryRoot } from "./workspace";

/** Only so many new files at a time are reported: more come from a build or another branch. */
const MAX_NEW_FILES = 200;
/** A file's time may come from a clock that is a little behind. */
const CLOCK_STEP_MS = 20;
const READS_AT_ONCE = 500;

/** Size and time of each file, by its absolute path. */
type Marks = Map<string, string>;

/**
 * Nothing tells the engine what other programs do to a folder. So it looks at certain requests and after each command,
 * and tells its readers which files and branches have changed.
 */
export interface FolderWatch {
  /** Compares the changed files of a repository with those of the last time. */
  compare(directory: string, changed: readonly string[]): Promise<void>;
  /** Runs a command in the folder, then tells which of its files were written meanwhile. */
  during<T>(directory: string, run: () => Promise<T>): Promise<T>;
  /**
   * The branch that is checked out, or the commit without one; nothing outside git. Every folder of the working tree
   * hears of another one.
   */
  readBranch(directory: string): Promise<string | undefined>;
}

export function createFolderWatch(hub: EventHub): FolderWatch {
  /** The changed files of each folder, as they were at the last look. */
  const told = new Map<string, Marks>();
  const folders = new Map<string, { root: string; branch: string | undefined }>();

  const tell = (directory: string, path: string) =>
    hub.publish(directory, "file.watcher.updated", { file: relativeTo(directory, path) });

  async function readBranch(directory: string): Promise<string | undefined> {
    const root = await repositoryRoot(directory);
    if (root === undefined) return undefined;
    const name = (await git(directory, ["branch", "--show-current"])).trim();
    const branch = name || (await git(directory, ["rev-parse", "--short", "HEAD"])).trim();
    folders.set(directory, { root, branch: folders.get(directory)?.branch ?? branch });
    for (const [folder, known] of folders) {
      if (known.root !== root || known.branch === branch) continue;
      known.branch = branch;
      hub.publish(folder, "vcs.branch.updated", { branch });
    }
    return branch;
  }

  return {
    async compare(directory, changed) {
      const marks = await readMarks(changed.map((path) => join(directory, path)));
      const before = told.get(directory);
      told.set(directory, marks);
      if (!before) return;
      const added = [...marks.keys()].filter((path) => !before.has(path));
      const others = [...before].filter(([path, mark]) => marks.get(path) !== mark).map(([path]) => path);
      for (const path of [...others, ...added.slice(0, MAX_NEW_FILES)]) tell(directory, path);
    },
    async during(directory, run) {
      const began = Date.now() - CLOCK_STEP_MS;
      try {
        return await run();
      } finally {
        const files = await listWorkspaceFiles(directory).catch(() => []);
        const marks = await readMarks(
          files.map((path) => join(directory, path)),
          began,
        );
        for (const [path, mark] of [...marks].slice(0, MAX_NEW_FILES)) {
          tell(directory, path);
          for (const [folder, known] of told) if (path.startsWith(folder + sep)) known.set(path, mark);
        }
        hub.publish(directory, "file.edited", {});
        await readBranch(directory);
      }
    },
    readBranch,
  };
}

/** Leaves out what is gone, and what was last written before `since`. */
async function readMarks(paths: readonly string[], since = 0): Promise<Marks> {
  const marks: Marks = new Map();
  for (const [index, path] of paths.entries()) {
    // Synchronous reads are several times as fast, but other requests must get their turn in between.
    if (index % READS_AT_ONCE === READS_AT_ONCE - 1) await nextTurnOfLoop();
    try {
      const { size, ctimeMs } = lstatSync(path);
      // `mtime` can be set, as when an archive is unpacked; `ctime` can't.
      if (ctimeMs >= since) marks.set(path, `${size} ${ctimeMs}`);
    } catch {
      // The file has gone meanwhile.
    }
  }
  return marks;
}
