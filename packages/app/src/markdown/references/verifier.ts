import { LimitedMap } from "@ostrel/protocol/collections";
import type { FileEntry } from "@ostrel/protocol/engine";
import { resolveWorkspaceReference } from "../../thread/models/referenceResolver";
import { type ConcurrencyLimiter, createConcurrencyLimiter } from "./limiter";

/** Only a file that exists becomes a link: asks the engine about the file mentions of a text. */

/** Answers which of these mentions are files of the workspace, with their absolute paths. */
export interface WorkspaceReferenceVerifier {
  /** On the last try a mention that can't be looked up counts as missing: it must not hold up the others. */
  (rawTargets: readonly string[], ownerKey?: string, isLastTry?: boolean): Promise<ReadonlyMap<string, string>>;
  readonly continuity?: VerifierContinuity | undefined;
}

/** Lets a section keep an answer while verifiers come and go. */
export interface VerifierContinuity {
  readonly owner: object;
  /** Whether answers of this verifier still hold. */
  current(): boolean;
  /** What an answer rests on. */
  key(rawTargets: readonly string[], ownerKey?: string): string;
}

/** What tells several files of one name apart. */
interface MentionContext {
  readonly owner: string;
  /** Files that the turn has touched. */
  readonly paths: readonly string[];
}

/** Nothing: the mention is skipped. */
export type MentionContextLookup = (rawTarget: string, ownerKey?: string) => MentionContext | undefined;

export interface VerifierParts {
  readonly directory: string;
  readonly trustedArtifactPaths: readonly string[];
  /** The file of the workspace whose text is looked at. */
  readonly documentPath?: string | undefined;
  readonly context?: MentionContextLookup | undefined;
  readonly isCurrent: () => boolean;
  readonly listFiles: (directory: string, path: string) => Promise<readonly FileEntry[]>;
  readonly findFiles: (directory: string, query: string, limit: number) => Promise<readonly string[]>;
  readonly limit?: ConcurrencyLimiter | undefined;
}

const MAX_MENTIONS = 100;
const BATCH_SIZE = 8;
const MAX_HELD = 128;

export function createWorkspaceReferenceVerifier(parts: VerifierParts): WorkspaceReferenceVerifier {
  const { directory, trustedArtifactPaths, context, isCurrent, findFiles } = parts;
  const limit = parts.limit ?? createConcurrencyLimiter(BATCH_SIZE);
  const answers = new LimitedMap<string, Promise<string | undefined>>(MAX_HELD);
  const listings = new LimitedMap<string, Promise<readonly FileEntry[]>>(MAX_HELD);

  const listFiles = (folder: string, path: string) =>
    remember(listings, `${folder}\0${path}`, () => parts.listFiles(folder, path));

  async function resolve(
    rawTarget: string,
    requestID: number,
    paths: readonly string[] | undefined,
    isValid: () => boolean,
  ): Promise<string | undefined> {
    const resolution = await resolveWorkspaceReference({
      requestID,
      directory,
      rawTarget,
      referenceIntent: "decoration",
      trustedArtifactPaths,
      contextPaths: paths,
      documentPath: parts.documentPath,
      isCurrent: (id, owner) => id === requestID && owner === directory && isValid(),
      listFiles,
      findFiles,
    });
    if (resolution.ok) return resolution.request?.absolutePath;
    if (resolution.reason === "listing-failed" || resolution.reason === "stale") {
      throw new Error(`transient workspace reference verification: ${resolution.reason}`);
    }
    return undefined;
  }

  return async (rawTargets, ownerKey, isLastTry = false) => {
    if (!isCurrent()) throw new Error("stale workspace reference owner");
    const targets = [...new Set(rawTargets)].slice(0, MAX_MENTIONS);
    const found = new Map<string, string>();
    const validityChecks: (() => boolean)[] = [];

    const check = async (rawTarget: string, index: number): Promise<void> => {
      const mentionContext = context?.(rawTarget, ownerKey);
      if (context && !mentionContext) return;
      const contextKey = mentionContextKey(mentionContext);
      const isValid = () => isCurrent() && mentionContextKey(context?.(rawTarget, ownerKey)) === contextKey;
      validityChecks.push(isValid);
      const key = JSON.stringify([ownerKey, rawTarget, contextKey]);
      const path = await remember(answers, key, () =>
        limit(() => resolve(rawTarget, index + 1, mentionContext?.paths, isValid)),
      ).catch((error: unknown) => {
        if (!isLastTry) throw error;
        return undefined;
      });
      if (!isValid()) throw new Error("stale workspace reference context");
      if (path !== undefined) found.set(rawTarget, path);
    };

    for (let start = 0; start < targets.length; start += BATCH_SIZE) {
      const batch = targets.slice(start, start + BATCH_SIZE);
      await Promise.all(batch.map((target, offset) => check(target, start + offset)));
    }
    if (!isCurrent() || !validityChecks.every((isValid) => isValid())) {
      throw new Error("stale workspace reference owner or context");
    }
    return found;
  };
}

/** Joins requests for the same thing. A failed one is forgotten, so that the next asks again. */
function remember<T>(held: Map<string, Promise<T>>, key: string, start: () => Promise<T>): Promise<T> {
  const known = held.get(key);
  if (known) return known;
  const started = start();
  held.set(key, started);
  started.catch(() => {
    if (held.get(key) === started) held.delete(key);
  });
  return started;
}

function mentionContextKey(context: MentionContext | undefined): string | undefined {
  return context && JSON.stringify([context.owner, [...context.paths].sort()]);
}

export interface ContinuityParts {
  readonly owner: object;
  readonly isCurrent: () => boolean;
  readonly directory: string;
  readonly context?: MentionContextLookup | undefined;
}

/** The files that the agent makes aren't part of it: with each of them all known names would be unknown for a moment. */
export function createVerifierContinuity(parts: ContinuityParts): VerifierContinuity {
  return {
    owner: parts.owner,
    current: parts.isCurrent,
    key(rawTargets, ownerKey) {
      const mentions = rawTargets.map((target) => {
        const context = parts.context?.(target, ownerKey);
        return [target, context?.owner, context && [...context.paths].sort()];
      });
      return JSON.stringify([parts.directory, ownerKey, mentions]);
    },
  };
}
