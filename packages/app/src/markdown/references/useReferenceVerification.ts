import { type RefObject, useContext, useEffect, useMemo, useState } from "react";
import { runWhenSettledVisible } from "../dom/settledVisible";
import { renderedWorkspaceReferenceCandidates } from "./candidates";
import { WorkspaceReferenceSourceContext, WorkspaceReferenceVerifierContext } from "./contexts";

const RETRY_DELAYS_MS = [250, 1000, 3000];
const NO_CANDIDATES: readonly string[] = [];
const NO_REFERENCES: ReadonlyMap<string, string> = new Map();

export interface ReferenceVerification {
  readonly hasVerifier: boolean;
  /** Confirmed mentions with their absolute paths. */
  readonly references: ReadonlyMap<string, string>;
  /** The verifier hasn't answered yet: links to files don't act. */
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
  const question = `${sourceMessageID}\0${candidateKey}`;
  const continuity = verifier?.continuity;
  const [known, setKnown] = useState(() => continuity?.answers.get(question));

  useEffect(() => {
    if (!verifier || candidateKey === "") return undefined;
    const targets = candidateKey.split("\0");
    let isCancelled = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = async (attempt: number) => {
      try {
        const references = await verifier(targets, sourceMessageID, attempt === RETRY_DELAYS_MS.length);
        if (isCancelled) return;
        const { answers, basis } = verifier.continuity;
        const answer = { question, references, basis: basis(references, sourceMessageID), among: answers };
        answers.set(question, answer);
        setKnown(answer);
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
  }, [verifier, sourceMessageID, candidateKey, question, root]);

  // Each tool call brings a new verifier. Until it has answered, the last answer holds if it rests on the same things.
  const holds = () =>
    known?.question === question &&
    known.among === continuity?.answers &&
    known.basis === continuity.basis(known.references, sourceMessageID);
  const isAccepted = holds();
  return {
    hasVerifier: verifier !== undefined,
    references: (isAccepted && known?.references) || NO_REFERENCES,
    isPending: candidates.length > 0 && !isAccepted,
    isStale: () => isAccepted && !holds(),
  };
}
