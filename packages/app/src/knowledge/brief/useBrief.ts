import { asPlainRecord } from "@ostrel/protocol/records";
import { useEffect, useState } from "react";
import { EMPTY_LIST, EMPTY_RECORD, useRuntime, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { sessionsInDirectory } from "../../session/lists/activity";
import { useStoreValue } from "../../ui/hooks";
import { createLocalCalendarDayStore } from "../../util/day";
import { onPageEvent } from "../../util/pageEvents";
import { fetchProjectMemory, type ProjectMemoryEntry } from "../memory/projectMemory";
import { loadFirstActiveSpecChange } from "../spec/firstChange";
import type { SpecOverview } from "../spec/overview";

/** What was read, with the workspace that it was read for. */
type Read<T> = { readonly directory: string; readonly value: T } | undefined;

/** Nothing while it is read for the first time, `null` when there is none. */
function useFirstChange(directory: string): SpecOverview | null | undefined {
  const { api } = useRuntime();
  const [read, setRead] = useState<Read<SpecOverview | null>>();
  useEffect(() => {
    let newest = 0;
    const load = async () => {
      newest += 1;
      const mine = newest;
      const value = await loadFirstActiveSpecChange(api, directory);
      if (mine === newest) setRead({ directory, value });
    };
    void load();
    const stop = onPageEvent("ostrel:project-spec-changed", (detail) => {
      const named = asPlainRecord(detail)?.["directory"];
      if (typeof named !== "string" || named === directory) void load();
    });
    return () => {
      newest += 1;
      stop();
    };
  }, [api, directory]);
  return read?.directory === directory ? read.value : undefined;
}

function useMemoryEntries(directory: string): readonly ProjectMemoryEntry[] {
  const { transport } = useRuntime();
  const [read, setRead] = useState<Read<readonly ProjectMemoryEntry[]>>();
  useEffect(() => {
    let isWanted = true;
    fetchProjectMemory(transport, directory).then(
      ({ entries }) => isWanted && setRead({ directory, value: entries }),
      () => {}, // the board leaves the notes out
    );
    return () => {
      isWanted = false;
    };
  }, [transport, directory]);
  return read?.directory === directory ? read.value : EMPTY_LIST;
}

/** All that the board shows of a workspace. */
export function useBrief(directory: string) {
  const [day] = useState(createLocalCalendarDayStore);
  const sessions = useStableRuntimeSelector(
    ({ instances }) =>
      sessionsInDirectory(instances[directory]?.sessions ?? [], directory)
        .filter(({ parentID }) => !parentID)
        .sort((a, b) => b.time.updated - a.time.updated),
    [directory],
  );
  const statuses = useStableRuntimeSelector(({ instances }) => instances[directory]?.statuses, [directory]);
  return {
    sessions: sessions ?? EMPTY_LIST,
    statusOf: (sessionID: string) => statuses?.[sessionID]?.type ?? "idle",
    busyCount: Object.values(statuses ?? EMPTY_RECORD).filter((status) => status?.type === "busy").length,
    today: useStoreValue(day),
    overview: useFirstChange(directory),
    memory: useMemoryEntries(directory),
  };
}
