import { isPlainRecord } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { pageStorage } from "../../util/storage";
import type { CloudStatus, CloudTaskRecord } from "./records";

/** Which local conversation started which task; the service doesn't know it. */

const ORIGINS_KEY = "ostrel.cloud.remote-origins.v1:";
const USED_KEY = "ostrel.cloud.used.v1";
const MAX_ORIGINS = 1000;

interface CloudTaskOrigin {
  readonly taskID: string;
  readonly directory: string;
  readonly sessionID?: string;
}

function isOrigin(value: unknown): value is CloudTaskOrigin {
  return isPlainRecord(value) && typeof value["taskID"] === "string" && typeof value["directory"] === "string";
}

/** The ledger of one account; nothing for a connection without one. */
function keyOf(status: CloudStatus | undefined): string | undefined {
  return status?.paired && status.user ? ORIGINS_KEY + JSON.stringify([status.url, status.user.id]) : undefined;
}

export function createOriginLedger() {
  /** What couldn't be stored stays known to this page. */
  const written = new Map<string, readonly CloudTaskOrigin[]>();

  const read = (key: string): readonly CloudTaskOrigin[] => {
    const stored = written.get(key) ?? readStoredJson(key);
    return Array.isArray(stored) ? stored.filter(isOrigin).slice(-MAX_ORIGINS) : [];
  };

  return {
    record(status: CloudStatus | undefined, origin: CloudTaskOrigin): void {
      const key = keyOf(status);
      if (!key) return;
      const others = read(key).filter(({ taskID }) => taskID !== origin.taskID);
      const next = [...others, origin].slice(-MAX_ORIGINS);
      if (writeStoredJson(key, next)) written.delete(key);
      else written.set(key, next);
    },

    /** Marks the tasks that were started from this installation. */
    apply(status: CloudStatus | undefined, tasks: readonly CloudTaskRecord[]): readonly CloudTaskRecord[] {
      const key = keyOf(status);
      const origins = new Map(key ? read(key).map((origin) => [origin.taskID, origin]) : []);
      if (origins.size === 0) return tasks;
      return tasks.map((task) => {
        const origin = origins.get(task.id);
        if (!origin) return task;
        const { sessionID: _, ...rest } = task;
        return { ...rest, directory: origin.directory, sourceSessionID: origin.sessionID, source: "remote" };
      });
    },
  };
}

/** A cloud task has been submitted from this installation. */
export function markCloudUsed(): void {
  pageStorage.write(USED_KEY, "1");
}
