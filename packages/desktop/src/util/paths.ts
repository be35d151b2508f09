import { type Stats, statSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { serialChain } from "@ostrel/protocol/async";

/** A checked, normalised absolute directory. Whatever else comes in throws, so that no caller works on a guess. */
export function parseDirectory(value: unknown): string {
  if (typeof value !== "string" || value.trim() === "" || value.includes("\0") || !path.isAbsolute(value)) {
    throw new TypeError("directory must be a non-empty absolute path");
  }
  return path.normalize(value);
}

/** The local path of a `file:` address, or null when it names none. */
export function localPath(url: unknown): string | null {
  if (typeof url !== "string" || url === "") return null;
  try {
    const parsed = new URL(url);
    return parsed.protocol === "file:" ? fileURLToPath(parsed) : null;
  } catch {
    return null; // not an address, or one with a host that no local path can have
  }
}

/** True for the folder itself and everything below it. A child may begin with two dots. */
export function isPathInside(parent: string, candidate: string): boolean {
  const relative = path.relative(path.resolve(parent), path.resolve(candidate));
  return relative === "" || (relative !== ".." && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative));
}

export async function pathExists(candidate: string | null | undefined): Promise<boolean> {
  if (!candidate) return false;
  try {
    await stat(candidate);
    return true;
  } catch {
    return false;
  }
}

/** What stands at a path; undefined when there is nothing, or nothing that this user may look at. */
export function statOrNothing(candidate: string): Stats | undefined {
  try {
    return statSync(candidate);
  } catch {
    return undefined;
  }
}

export async function firstExistingPath(candidates: readonly (string | null | undefined)[]): Promise<string | null> {
  for (const candidate of candidates) {
    if (candidate && (await pathExists(candidate))) return candidate;
  }
  return null;
}

/** The first value with something in it, made absolute against the working folder. */
export function firstConfiguredPath(...values: readonly unknown[]): string | null {
  for (const value of values) {
    if (typeof value === "string" && value.trim() !== "") return path.resolve(value);
  }
  return null;
}

const turns = new Map<string, ReturnType<typeof serialChain>>();

/**
 * Looks into a folder, one look after the other. A look at a network drive that has gone holds a thread for minutes, and
 * Node.js has four for all files: else prompts of other projects would wait for the drive, too.
 */
export function inTurnOf<T>(directory: string, look: () => Promise<T>): Promise<T> {
  const turn = turns.get(directory) ?? serialChain();
  turns.set(directory, turn);
  return turn(look);
}

export type RealPath =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly reason: "missing" | "permission-denied" | "unavailable" };

/** The path behind all links, or why there is none. */
export async function realPathOf(candidate: string): Promise<RealPath> {
  try {
    return { ok: true, path: await realpath(candidate) };
  } catch (error) {
    const code = errorCode(error);
    if (code === "ENOENT" || code === "ENOTDIR") return { ok: false, reason: "missing" };
    if (code === "EACCES" || code === "EPERM") return { ok: false, reason: "permission-denied" };
    return { ok: false, reason: "unavailable" };
  }
}

/** The system's code of a failed file operation ("ENOENT"), or "". */
export function errorCode(error: unknown): string {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : "";
}
