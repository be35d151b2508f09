import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useKeyed } from "../../ui/useKeyed";
import { keepFindHighlights } from "./findHighlights";
import { type FindMatch, type FindMessage, findConversationMatches, nextFindIndex } from "./findText";

export interface ConversationFindInput {
  readonly messages: readonly FindMessage[];
  /** Changes with the texts of `messages`. */
  readonly messageFingerprint: string;
  readonly loading: boolean;
  readonly error: string | undefined;
  /** Brings a message into view; done when it is drawn. */
  readonly revealMessage: (messageID: string) => Promise<unknown> | undefined;
}

export interface ConversationFind {
  readonly query: string;
  readonly setQuery: (query: string) => void;
  readonly count: number;
  /** -1 while there is none. */
  readonly current: number;
  readonly step: (direction: -1 | 1) => void;
}

const NO_MATCHES: readonly FindMatch[] = [];

/** A match by its place in its message: new words and older messages may come before it in the list. */
interface ChosenMatch {
  readonly messageID: string;
  readonly nth: number;
  /** The page has been scrolled to it. From then on the reader may look elsewhere. */
  isShown: boolean;
}

function chooseMatch(matches: readonly FindMatch[], { messageID }: FindMatch, index: number): ChosenMatch {
  const first = matches.findIndex((match) => match.messageID === messageID);
  return { messageID, nth: index - first, isShown: false };
}

function indexOfMatch(matches: readonly FindMatch[], chosen: ChosenMatch | undefined): number {
  if (!chosen) return -1;
  const index = matches.findIndex(({ messageID }) => messageID === chosen.messageID) + chosen.nth;
  return matches[index]?.messageID === chosen.messageID ? index : -1;
}

function findTranscript(): Element | null {
  return document.querySelector('[data-testid="transcript"]');
}

export function useConversationFind(input: ConversationFindInput): ConversationFind {
  const { messages, messageFingerprint, loading, error, revealMessage } = input;
  const [query, setQuery] = useState("");
  const [chosen, setChosen] = useState<ChosenMatch>();
  /** Where the last step leads; a slower one before it doesn't count any more. */
  const target = useRef<ChosenMatch>(undefined);

  const matches = useKeyed([messageFingerprint, query, loading, error], () =>
    loading || error ? NO_MATCHES : findConversationMatches(messages, query),
  );
  const current = indexOfMatch(matches, chosen);

  const goTo = useCallback(
    async (index: number) => {
      const match = matches[index];
      const next = match && chooseMatch(matches, match, index);
      target.current = next;
      try {
        if (next) await revealMessage(next.messageID);
      } catch {
        // The match is chosen all the same: it may already be on the page.
      }
      if (target.current === next) setChosen(next);
    },
    [matches, revealMessage],
  );

  // New text of the agent doesn't move the user away from the match that they are at.
  useEffect(() => {
    if (indexOfMatch(matches, target.current) < 0) void goTo(0);
  }, [matches, goTo]);
  useEffect(
    () => () => {
      target.current = undefined;
    },
    [],
  );

  // `messageFingerprint` tells that React may have replaced marked text: it is marked again before the page is painted.
  useLayoutEffect(() => {
    const transcript = findTranscript();
    return transcript ? keepFindHighlights(transcript, query, matches, current, chosen) : undefined;
  }, [messageFingerprint, query, matches, current, chosen]);

  return {
    query,
    setQuery: (next) => {
      target.current = undefined;
      setChosen(undefined);
      setQuery(next);
    },
    count: matches.length,
    current,
    // Starts from the match to which the last step leads, so that quick steps add up.
    step: (direction) => void goTo(nextFindIndex(indexOfMatch(matches, target.current), direction, matches.length)),
  };
}
