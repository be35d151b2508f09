import { LimitedMap } from "@ostrel/protocol/collections";
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { useRuntime, useSseState } from "../../runtime/provider/hooks";
import { subscribePerFrame } from "../../util/frames";
import { createConcurrencyLimiter } from "../../util/limiter";
import { createReferenceInvalidation } from "./invalidation";
import { createReferenceListingCache } from "./listingCache";
import {
  createVerifierContinuity,
  createWorkspaceReferenceVerifier,
  type MentionContextLookup,
  type ReferenceAnswer,
  type WorkspaceReferenceVerifier,
} from "./verifier";

export interface WorkspaceReferenceVerifierOptions {
  /** Whose text it is, a session for instance. Another owner starts with nothing known. */
  readonly owner?: string | undefined;
  /** Set for the text of a file: its relative links mean files beside it. */
  readonly documentPath?: string | undefined;
  /** Keep it the same function while its answers are the same. */
  readonly context?: MentionContextLookup | undefined;
}

const MAX_ANSWERS = 128;

/**
 * The verifier for `WorkspaceReferenceVerifierContext`. It is replaced when files, messages or the connection change,
 * and with `generationKey`, which the view changes along with its content.
 */
export function useWorkspaceReferenceVerifier(
  directory: string,
  trustedArtifactPaths: readonly string[],
  generationKey: string,
  options: WorkspaceReferenceVerifierOptions = {},
): WorkspaceReferenceVerifier {
  const { owner, documentPath, context } = options;
  const runtime = useRuntime();
  const connection = useSseState();
  const trustedKey = trustedArtifactPaths.join("\0");

  // What was learnt about files holds for one owner, document and connection.
  const family = useMemo(
    () => ({
      limit: createConcurrencyLimiter(1),
      listings: createReferenceListingCache(),
      answers: new LimitedMap<string, ReferenceAnswer>(MAX_ANSWERS),
    }),
    [directory, runtime, connection, owner, documentPath],
  );
  useEffect(() => () => family.listings.clear(), [family]);
  const invalidation = useMemo(
    () =>
      createReferenceInvalidation(runtime, directory, () => {
        family.listings.clear();
        family.answers.clear();
      }),
    [runtime, directory, family],
  );
  // The old verifier is stale at once. The new one comes with the frame that shows the change, not in a render of its own.
  const subscribe = useCallback(
    (listener: () => void) => subscribePerFrame(invalidation.subscribe, listener),
    [invalidation],
  );
  const version = useSyncExternalStore(subscribe, invalidation.getSnapshot);

  const latest = useRef<object>(undefined);
  // `generationKey` changes with the view's content: names in it may mean other files then.
  const { epoch, verifier } = useMemo(() => {
    const epoch = {};
    const isCurrent = () => latest.current === epoch && invalidation.getSnapshot() === version;
    const trusted = trustedKey === "" ? [] : trustedKey.split("\0");
    const { api } = runtime;
    const verify = createWorkspaceReferenceVerifier({
      directory,
      trustedArtifactPaths: trusted,
      documentPath,
      context,
      isCurrent,
      limit: family.limit,
      listFiles: (folder, path) => family.listings.list(folder, path, () => api.listFiles(folder, path)),
      findFiles: (folder, query, limit) =>
        family.listings.find(folder, query, limit, () => api.findFiles(folder, query, limit)),
    });
    const continuity = createVerifierContinuity({ answers: family.answers, directory, context });
    return { epoch, verifier: Object.assign(verify, { continuity }) };
  }, [directory, runtime, family, invalidation, version, documentPath, context, generationKey, trustedKey]);
  useLayoutEffect(() => {
    latest.current = epoch;
    return () => {
      latest.current = undefined;
    };
  }, [epoch]);
  return verifier;
}
