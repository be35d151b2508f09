import { type RefObject, useContext, useEffect, useMemo, useState } from "react";
import { runWhenSettledVisible } from "../dom/settledVisible";
import { renderedWorkspaceReferenceCandidates } from "./candidates";
import { WorkspaceReferenceSourceContext, WorkspaceReferenceVerifierContext } from "./contexts";
import type { WorkspaceReferenceVerifier } from "./verifier";

const RETRY_DELAYS_MS = [250, 1000, 3000];
const NO_CANDIDATES: readonly string[] = [];
const NO_REFERENCES: ReadonlyMap<string, string> = new Map();

interface VerificationResult {
  readonly verifier: WorkspaceReferenceVerifier;
  readonly sourceMessageID: string | undefined;
  readonly candidateKey: string;
  readonly references: ReadonlyMap<string, string>;
  readonly continuityOwner: object | undefined;
  readonly continuityKey: string | undefined;
}

export interface ReferenceVerification {
  readonly hasVerifier: boolean;
  /** Confirmed mentions with their absolute paths. */
  readonly references: ReadonlyMap<string, string>;
  /** Nobody has confirmed anything yet: links to files don't act. */
  readonly isPending: boolean;
  /** Asked at the moment of a click: whether what the answer rests on has changed since the last drawing. */
  isStale(): boolean;
}

/** Asks which file mentions of a section exist, once the section has been in view for a moment. */
export function useReferenceVerification(
  root: RefObject<HTMLElement | null>,
  html: string,
  enabled: boolean,
  directory?: string,
): ReferenceVerification {
  const verifier = useContext(WorkspaceReferenceVerifierContext);
  const sourceMessageID = useContext(WorkspaceReferenceSourceContext);
  const isAsked = enabled && verifier !== undefined;
  const candidates = useMemo(
    () => (isAsked ? renderedWorkspaceReferenceCandidates(html, directory) : NO_CANDIDATES),
    [isAsked, html, directory],
  );
  const candidateKey = candidates.join("\0");
  const continuity = candidates.length > 0 ? verifier?.continuity : undefined;
  const continuityKey = continuity?.key(candidates, sourceMessageID);
  const [result, setResult] = useState<VerificationResult>();

  useEffect(() => {
    if (!verifier || candidateKey === "") return undefined;
    const targets = candidateKey.split("\0");
    const continuityOwner = verifier.continuity?.owner;
    const continuityKey = verifier.continuity?.key(targets, sourceMessageID);
    let isCancelled = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = async (attempt: number) => {
      try {
        const references = await verifier(targets, sourceMessageID, attempt === RETRY_DELAYS_MS.length);
        if (isCancelled) return;
        setResult({ verifier, sourceMessageID, candidateKey, references, continuityOwner, continuityKey });
      } catch {
        // The engine was busy, or files have changed meanwhile.
        const delay = RETRY_DELAYS_MS[attempt];
        if (!isCancelled && delay !== undefined) timer = setTimeout(() => void ask(attempt + 1), delay);
      }
    };
    const stopWaiting = runWhenSettledVisible(root.current, () => void ask(0));
    return () => {
      isCancelled = true;
      stopWaiting();
      clearTimeout(timer);
    };
  }, [verifier, sourceMessageID, candidateKey, root]);

  const isSameQuestion = result?.sourceMessageID === sourceMessageID && result?.candidateKey === candidateKey;
  // Each tool call brings a new verifier. Until it has answered, the last answer holds if it rests on the same things.
  const isVouchedFor =
    continuityKey !== undefined &&
    result?.continuityOwner === continuity?.owner &&
    result?.continuityKey === continuityKey;
  const isAccepted = result !== undefined && isSameQuestion && (result.verifier === verifier || isVouchedFor);
  return {
    hasVerifier: verifier !== undefined,
    references: isAccepted ? result.references : NO_REFERENCES,
    isPending: candidates.length > 0 && !isAccepted,
    isStale: () => continuity !== undefined && continuity.key(candidates, sourceMessageID) !== continuityKey,
  };
}
