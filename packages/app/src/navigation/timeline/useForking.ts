import { useState } from "react";

/** `isMade`: the copy exists, and the next try only opens it. */
type ShowForkError = (text: string | undefined, isMade?: boolean) => void;

export interface ForkingParts {
  /** Copies the conversation up to this turn and shows the copy. Says why it can't, then rejects. */
  readonly onForkTurn: (messageID: string, showError: ShowForkError) => Promise<unknown>;
  readonly showError: (text: string | undefined) => void;
  readonly onDone: () => void;
}

/** Choosing a turn from which a copy of the conversation goes on. */
export function useForking({ onForkTurn, showError, onDone }: ForkingParts) {
  const [isOn, setOn] = useState(false);
  const [selected, setSelected] = useState<string>();
  const [isMade, setMade] = useState(false);
  const [isCopying, setCopying] = useState(false);
  const select = (messageID: string | undefined) => {
    setSelected(messageID);
    setMade(false);
  };
  return {
    isOn,
    toggle() {
      setOn(!isOn);
      select(undefined);
    },
    selected,
    select,
    isMade,
    isCopying,
    async copy() {
      if (selected === undefined || isCopying) return;
      setCopying(true);
      const fail: ShowForkError = (text, wasMade = false) => {
        showError(text);
        if (text !== undefined) setMade(wasMade);
      };
      const isDone = await onForkTurn(selected, fail).then(
        () => true,
        () => false,
      );
      setCopying(false);
      if (isDone) onDone();
    },
  };
}

export type Forking = ReturnType<typeof useForking>;
