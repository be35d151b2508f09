import { useCallback, useEffect, useState } from "react";
import { ensureMessageLoaded } from "../../runtime/history/loadMessage";
import { useRuntime } from "../../runtime/provider/hooks";

const nextFrame = () => new Promise(requestAnimationFrame);

export interface LocatingParts {
  readonly directory: string;
  readonly sessionID: string;
  /** Scrolls the conversation to a loaded message; false when it can't. */
  readonly reveal: (messageID: string) => Promise<boolean>;
  readonly onError: () => void;
}

/** Finds a message in the conversation, however far back it lies. A new search ends the one before. */
export function useLocating({ directory, sessionID, reveal, onError }: LocatingParts) {
  const runtime = useRuntime();
  const [running, setRunning] = useState<AbortController>();
  const stop = useCallback(() => {
    setRunning((last) => {
      last?.abort();
      return undefined;
    });
  }, []);
  useEffect(() => () => running?.abort(), [running]);

  const locate = async (messageID: string) => {
    const controller = new AbortController();
    const { signal } = controller;
    setRunning(controller);
    try {
      let isFound = await ensureMessageLoaded(runtime, directory, sessionID, messageID, signal);
      // The conversation has to draw the message first.
      await nextFrame();
      await nextFrame();
      if (signal.aborted) return;
      isFound &&= await reveal(messageID);
      if (!isFound) throw new Error("Message not found");
    } catch {
      if (!signal.aborted) onError();
    } finally {
      setRunning((last) => (last === controller ? undefined : last));
    }
  };
  return { isLocating: running !== undefined, locate, stop };
}
