import { LimitedMap } from "@ostrel/protocol/collections";
import { useState } from "react";

const MAX_CARDS = 512;
const expanded = new LimitedMap<string, boolean>(MAX_CARDS);

/** Whether a card shows its agents: kept while the page lives, for each place in which a run has a card. */
export function useCardExpansion(key: string, fallback: boolean): [isExpanded: boolean, (next: boolean) => void] {
  const [isExpanded, setExpanded] = useState(() => expanded.get(key) ?? fallback);
  const change = (next: boolean) => {
    // The card that was touched longest ago is forgotten first.
    expanded.delete(key);
    expanded.set(key, next);
    setExpanded(next);
  };
  return [isExpanded, change];
}
