import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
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

function findTranscript(): Element | null {
  return document.querySelector('[data-testid="transcript"]');
}

export function useConversationFind(input: ConversationFindInput): ConversationFind {
  const { messages, messageFingerprint, loading, error, revealMessage } = input;
  const [query, setQuery] = useState("");
  const [current, setCurrent] = useState(-1);
  const [reveals, setReveals] = useState(0);
  /** The last navigation wins over reveals that take longer. */
  const navigation = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the fingerprint stands for the messages
  const matches = useMemo(
    () => (loading || error ? NO_MATCHES : findConversationMatches(messages, query)),
    [messageFingerprint, query, loading, error],
  );

  const goTo = useCallback(
    async (index: number) => {
      navigation.current += 1;
      const mine = navigation.current;
      const match = matches[index];
      if (!match) {
        setCurrent(-1);
        return;
      }
      try {
        await revealMessage(match.messageID);
      } catch {
        // It may still be on the page; without it only the mark is missing.
      }
      if (mine !== navigation.current) return;
      setCurrent(index);
      setReveals((count) => count + 1);
    },
    [matches, revealMessage],
  );

  useEffect(() => {
    void goTo(0);
    return () => {
      navigation.current += 1;
    };
  }, [goTo]);

  // Before the page is painted, since React may have replaced marked text.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reveal or new text asks for new marks
  useLayoutEffect(() => {
    const transcript = findTranscript();
    return transcript ? keepFindHighlights(transcript, query, matches, current) : undefined;
  }, [messageFingerprint, query, matches, current, reveals]);

  return {
    query,
    setQuery: (next) => {
      navigation.current += 1;
      setCurrent(-1);
      setQuery(next);
    },
    count: matches.length,
    current,
    step: (direction) => void goTo(nextFindIndex(current, direction, matches.length)),
  };
}
