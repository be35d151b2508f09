import { useCallback, useEffect, useRef, useState } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import type { CloudTaskRecord } from "../model/records";
import { useCloudServices, useCloudTasks } from "../model/services";
import { type CloudTraceSubscriber, createCloudTraceSubscriber, EMPTY_TRACE } from "../model/traceSubscriber";

/** The service's record, with what only this computer knows of the task. */
function withLocalFacts(base: CloudTaskRecord, held: CloudTaskRecord | undefined): CloudTaskRecord {
  if (!held) return base;
  const { pulled, source, sourceSessionID } = held;
  // A session that the service names for such a task is the sandbox's, not one of ours.
  const isForeign = source === "remote" || sourceSessionID !== undefined;
  const sessionID = isForeign ? undefined : (base.sessionID ?? held.sessionID);
  return { ...base, pulled, source, sourceSessionID, sessionID };
}

/** One task with its record, kept current. Key the view by directory and task. */
export function useFollowedTask(directory: string, taskID: string) {
  const { transport } = useRuntime();
  const { store, operate, stream } = useCloudServices();
  const held = useCloudTasks().tasks.find(({ id }) => id === taskID);
  const [trace, setTrace] = useState(EMPTY_TRACE);
  const [reloads, setReloads] = useState(0);
  const current = useRef<CloudTraceSubscriber>(undefined);

  // Another `transport` is another engine, and `reloads` rises with the user's wish to begin anew.
  useEffect(() => {
    const release = store.followDetail();
    let stored: CloudTaskRecord | undefined;
    const subscriber = createCloudTraceSubscriber(
      directory,
      taskID,
      (state) => {
        setTrace(state);
        // Most publications bring only entries; the record with them may be older than the store's by now.
        if (state.task && state.task !== stored) store.upsert(state.task, directory);
        stored = state.task;
      },
      { read: operate, stream },
    );
    current.current = subscriber;
    void subscriber.start();
    return () => {
      current.current = undefined;
      subscriber.dispose();
      release();
    };
  }, [store, operate, stream, directory, taskID, transport, reloads]);

  const base = trace.task?.id === taskID ? trace.task : trace.error ? undefined : held;
  return {
    task: base && withLocalFacts(base, held),
    trace,
    refresh: useCallback(async () => current.current?.refreshTask(), []),
    readFull: useCallback(async (entryID: string) => current.current?.full(entryID), []),
    /** The only way back once the stream has been stopped for good. */
    reload: () => setReloads((count) => count + 1),
  };
}
