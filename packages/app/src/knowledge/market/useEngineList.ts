import { useCallback, useEffect, useRef, useState } from "react";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import type { EngineClient } from "../../runtime/wire/engineClient";

/** The engine of the window, for the workspace that it shows. */
export function useMarketEngine(): { readonly api: EngineClient; readonly directory: string } {
  return { api: useRuntime().api, directory: useRuntimeBoot().directory };
}

export interface EngineList<T> {
  readonly list: T;
  readonly setList: (list: T) => void;
  /** How the last reading went. */
  readonly reading: { readonly isRunning: boolean; readonly error?: unknown };
  readonly reload: () => Promise<void>;
}

/** Something that the engine lists. What can't be read leaves the last list as it was. Keep `read` the same. */
export function useEngineList<T>(
  read: (api: EngineClient, directory: string) => Promise<T>,
  initial: T,
): EngineList<T> {
  const { api, directory } = useMarketEngine();
  const [list, setList] = useState(initial);
  const [reading, setReading] = useState<EngineList<T>["reading"]>({ isRunning: true });
  const newest = useRef(0);
  const reload = useCallback(async () => {
    newest.current += 1;
    const mine = newest.current;
    setReading({ isRunning: true });
    try {
      const next = await read(api, directory);
      if (mine !== newest.current) return;
      setList(next);
      setReading({ isRunning: false });
    } catch (error) {
      if (mine === newest.current) setReading({ isRunning: false, error });
    }
  }, [api, directory, read]);
  useEffect(() => {
    void reload();
    return () => {
      newest.current += 1;
    };
  }, [reload]);
  return { list, setList, reading, reload };
}
