import { asPlainRecord } from "@ostrel/protocol/records";
import { type BackgroundTaskRecord, normalizeBackgroundTaskSnapshot } from "../../thread/models/tasks/taskRecord";
import { engineRequest } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

const TASK_ID = /^tool_[0-9a-f]{12}[A-Za-z0-9]{14}$/;

/** All background tasks of a workspace; nothing when the engine can't tell. */
export async function fetchBackgroundTaskSnapshot(
  transport: EngineTransport,
  directory: string,
  signal: AbortSignal,
): Promise<readonly BackgroundTaskRecord[] | undefined> {
  const path = "/background-task?limit=500&includeTerminal=true";
  const response = await engineRequest(transport, path, { directory, signal });
  return response.ok ? normalizeBackgroundTaskSnapshot(await response.json(), directory) : undefined;
}

export async function fetchBackgroundTask(
  transport: EngineTransport,
  directory: string,
  taskId: string,
  signal: AbortSignal,
): Promise<BackgroundTaskRecord | undefined> {
  if (!TASK_ID.test(taskId)) return undefined;
  const path = `/background-task/${encodeURIComponent(taskId)}`;
  const response = await engineRequest(transport, path, { directory, signal });
  if (!response.ok) return undefined;
  const task = asPlainRecord(await response.json());
  if (task?.["directory"] !== undefined && task["directory"] !== directory) return undefined;
  const [record] = normalizeBackgroundTaskSnapshot({ tasks: [task] }, directory) ?? [];
  return record?.taskId === taskId ? record : undefined;
}
