import { asPlainRecord } from "@ostrel/protocol/records";
import { type BackgroundTaskRecord, normalizeBackgroundTaskSnapshot } from "../../thread/models/tasks/taskRecord";
import { callEngine, EngineError } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

const TASK_ID = /^tool_[0-9a-f]{12}[A-Za-z0-9]{14}$/;

/** All background tasks of a workspace. */
export async function fetchBackgroundTaskSnapshot(
  transport: EngineTransport,
  directory: string,
  signal: AbortSignal,
): Promise<readonly BackgroundTaskRecord[]> {
  const path = "/background-task?limit=500&includeTerminal=true";
  const snapshot = normalizeBackgroundTaskSnapshot(await callEngine(transport, path, { directory, signal }), directory);
  if (!snapshot) throw new EngineError("unreadable", "Invalid background task snapshot");
  return snapshot;
}

export async function fetchBackgroundTask(
  transport: EngineTransport,
  directory: string,
  taskId: string,
  signal: AbortSignal,
): Promise<BackgroundTaskRecord | undefined> {
  if (!TASK_ID.test(taskId)) return undefined;
  const path = `/background-task/${encodeURIComponent(taskId)}`;
  const task = asPlainRecord(await callEngine(transport, path, { directory, signal }));
  if (task?.["directory"] !== undefined && task["directory"] !== directory) return undefined;
  const [record] = normalizeBackgroundTaskSnapshot({ tasks: [task] }, directory) ?? [];
  return record?.taskId === taskId ? record : undefined;
}
