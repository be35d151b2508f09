import { lstat, realpath } from "node:fs/promises";
import { dirname, isAbsolute, relative, resolve, sep } from "node:path";
import { HttpError } from "./http";

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way === "" || (way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

/** Where a path really leads: links are followed, also when its last pieces don't exist yet. */
async function realTarget(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    // Writing to a link whose target is missing would create that target, at a place that wasn't checked.
    const isLink = await lstat(path).then(
      (found) => found.isSymbolicLink(),
      () => false,
    );
    if (isLink) throw new HttpError(403, "The path leads through a broken link");
    const parent = dirname(path);
    return parent === path ? path : resolve(await realTarget(parent), relative(parent, path));
  }
}

/** The absolute form of a path of the workspace. Whatever leads out of it is refused. */
export async function pathInside(directory: string, path: string): Promise<string> {
  const absolute = resolve(directory, path);
  if (path.includes("\0") || !isInside(resolve(directory), absolute)) {
    throw new HttpError(403, "The path lies outside the workspace");
  }
  if (!isInside(await realTarget(resolve(directory)), await realTarget(absolute))) {
    throw new HttpError(403, "The path leads out of the workspace");
  }
  return absolute;
}

/** Like `pathInside`, for a path whose last piece is taken as it is: a link itself, not what it points to. */
export async function entryInside(directory: string, path: string): Promise<string> {
  const absolute = resolve(directory, path);
  if (absolute === resolve(directory)) throw new HttpError(403, "The path is the workspace itself");
  await pathInside(directory, dirname(absolute));
  return absolute;
}

/** As the workspace's views write it: relative, with "/". */
export function relativeTo(directory: string, path: string): string {
  return relative(resolve(directory), resolve(directory, path)).split(sep).join("/");
}
