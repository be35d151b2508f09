import { useCallback, useEffect, useRef, useState } from "react";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import type { EngineClient } from "../../runtime/wire/engineClient";

/** The engine of the window, for the workspace that it shows. */
export function useMarketEngine(): { readonly api: EngineClient; readonly directory: string } {
  return { api: useRuntime().api, directory: useRuntimeBoot().directory };
}

/** Something that the engine lists. What can't be read leaves the last list as it was. Keep `read` the same. */
export function useEngineList<T>(
  read: (api: EngineClient, directory: string) => Promise<T>,
  initial: T,
): { readonly list: T; readonly setList: (list: T) => void; readonly reload: () => Promise<void> } {
  const { api, directory } = useMarketEngine();
  const [list, setList] = useState(initial);
  const newest = useRef(0);
  const reload = useCallback(async () => {
    newest.current += 1;
    const mine = newest.current;
    const next = await read(api, directory).catch(() => undefined);
    if (next !== undefined && mine === newest.current) setList(next);
  }, [api, directory, read]);
  useEffect(() => {
    void reload();
    return () => {
      newest.current += 1;
    };
  }, [reload]);
  return { list, setList, reload };
}
