import { isFilesystemRootPath } from "../util/paths";

interface NestingPath {
  readonly path: string;
  readonly isWindows: boolean;
}

/** A directory in the form in which it is compared; nothing for a path that leads elsewhere ("..", "C:name", devices). */
function normalizeNestingPath(directory: string): NestingPath | undefined {
  const isDrive = /^[A-Za-z]:[\\/]/.test(directory);
  if (!isDrive && /^[A-Za-z]:/.test(directory)) return undefined;
  if (/^[\\/]{2}[?.][\\/]/.test(directory)) return undefined;
  const isWindows = isDrive || /^[\\/]{2}[^\\/]+[\\/]+[^\\/]+(?:[\\/]|$)/.test(directory);
  const form = isWindows ? directory.replace(/[\\/]+/g, "/").toLowerCase() : directory.replace(/\/+/g, "/");
  if (form === "" || form.split("/").some((segment) => segment === "." || segment === "..")) return undefined;
  return { path: form.replace(/\/$/, "") || "/", isWindows };
}

/** For each directory the nearest one of the list that it lies in. */
export function findParentWorkspaces(directories: readonly string[]): ReadonlyMap<string, string> {
  const entries = [...new Set(directories)].sort().flatMap((directory) => {
    const form = normalizeNestingPath(directory);
    return form ? [{ directory, ...form }] : [];
  });
  // A project at the root would gather all others.
  const ancestors = entries
    .filter(({ directory }) => !isFilesystemRootPath(directory))
    .sort((a, b) => b.path.length - a.path.length);
  return new Map(
    entries.flatMap(({ directory, path, isWindows }) => {
      const parent = ancestors.find((each) => each.isWindows === isWindows && path.startsWith(`${each.path}/`));
      return parent ? [[directory, parent.directory] as const] : [];
    }),
  );
}
