import { LimitedMap } from "@ostrel/protocol/collections";
import type { FileEntry } from "@ostrel/protocol/engine";
import { resolveWorkspaceReference } from "../../thread/models/referenceResolver";
import { type ConcurrencyLimiter, createConcurrencyLimiter } from "../../util/limiter";
import { joinWorkspacePath, pathBaseName } from "../../util/paths";

/** Only a file that exists becomes a link: asks the engine about the file mentions of a text. */

/** Answers which of these mentions are files of the workspace, with their absolute paths. */
type VerifyReferences = (
  rawTargets: readonly string[],
  ownerKey?: string,
  /** A mention that can't be looked up counts as missing then: it must not hold up the others. */
  isLastTry?: boolean,
) => Promise<ReadonlyMap<string, string>>;

export interface WorkspaceReferenceVerifier extends VerifyReferences {
  readonly continuity: VerifierContinuity;
}

/** The verifier's answer for one section. */
export interface ReferenceAnswer {
  /** The message and its mentions. */
  readonly question: string;
  readonly references: ReadonlyMap<string, string>;
  readonly basis: string;
  /** The answers to which this one belongs: another session or connection has answers of its own. */
  readonly among: VerifierContinuity["answers"];
}

/** Lets a section keep an answer while verifiers come and go. */
export interface VerifierContinuity {
  /** The last ones, until files change: a text is drawn anew when the agent goes on to work. */
  readonly answers: Map<string, ReferenceAnswer>;
  /** What an answer is based on: as long as it stays equal, the answer holds. */
  basis(references: ReadonlyMap<string, string>, ownerKey?: string): string;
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

export function createWorkspaceReferenceVerifier(parts: VerifierParts): VerifyReferences {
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

export interface ContinuityParts extends Pick<VerifierContinuity, "answers"> {
  readonly directory: string;
  readonly context?: MentionContextLookup | undefined;
}

/** Only another file of the same name changes what a mention means, not each one that the agent reads or makes. */
export function createVerifierContinuity({ answers, directory, context }: ContinuityParts): VerifierContinuity {
  return {
    answers,
    basis(references, ownerKey) {
      const mentions = [...references].map(([target, path]) => {
        const { owner, paths = [] } = context?.(target, ownerKey) ?? {};
        const touched = paths.map((each) => joinWorkspacePath(directory, each));
        const namesakes = touched.filter((each) => each !== path && pathBaseName(each) === pathBaseName(path));
        return [owner, namesakes.sort()];
      });
      return JSON.stringify(mentions);
    },
  };
}
