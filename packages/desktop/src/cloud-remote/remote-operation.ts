import { randomUUID } from "node:crypto";
import type { CloudOperationInput } from "@ostrel/protocol/bridge";
import { hasExactKeys, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { invalidOperation } from "./cloud-error";

/** One call of the cloud task service. */
export interface CloudRestRequest {
  /** Path and query below the service's address. */
  readonly route: string;
  readonly method: "GET" | "POST";
  readonly body?: PlainRecord;
  readonly responseType?: "diff" | "trace";
}

const MAX_DIRECTORY_CHARS = 32_768;
const TRACE_PAGE_ENTRIES = 1000;
const TASK_ID = /^[A-Za-z0-9_-]{1,128}$/;
const PROJECT_ID = /^[A-Za-z0-9_-]{1,80}$/;
const ENTRY_ID = /^[A-Za-z0-9:_-]{1,200}$/;
const VARIABLE_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

const READS = ["task", "open-web", "signals", "result", "diff"];
const TRACES = ["trace", "trace-stream"];
const CHANGES: Readonly<Record<string, (body: PlainRecord) => PlainRecord>> = {
  pause: pauseBody,
  schedule: scheduleBody,
  env: environmentBody,
};

/** What a page asks for, checked. */
export interface RemoteOperation extends Pick<CloudOperationInput, "directory" | "action" | "taskID" | "entry"> {
  readonly request: CloudRestRequest;
}

/** The request of a page's operation. No other one ever reaches the service. */
export function remoteOperation(input: unknown): RemoteOperation {
  const isInput =
    isPlainRecord(input) && hasExactKeys(input, ["directory", "action", "taskID"], ["after", "entry", "body"]);
  if (!isInput || !isOperation(input)) throw invalidOperation();
  return { ...input, request: requestOf(input) };
}

function requestOf({ action, taskID, after, entry, body }: CloudOperationInput): CloudRestRequest {
  if (action === "list" || action === "me" || action === "create") {
    requireThat(taskID === "" && after === undefined && entry === undefined);
    if (action === "create") return { route: "/v1/tasks", method: "POST", body: createBody(requireBody(body)) };
    requireThat(body === undefined);
    return { route: action === "me" ? "/v1/me" : "/v1/tasks", method: "GET" };
  }

  requireThat(TASK_ID.test(taskID));
  const task = `/v1/tasks/${encodeURIComponent(taskID)}`;
  if (action === "trace-full") {
    requireThat(entry !== undefined && ENTRY_ID.test(entry) && body === undefined && after === undefined);
    return { route: `${task}/trace/${encodeURIComponent(entry ?? "")}/full`, method: "GET" };
  }
  requireThat(entry === undefined);
  if (TRACES.includes(action)) {
    requireThat(body === undefined && (after === undefined || (Number.isSafeInteger(after) && after >= 0)));
    const cursor = `after=${after ?? 0}`;
    if (action === "trace-stream") return { route: `${task}/trace/stream?${cursor}`, method: "GET" };
    return { route: `${task}/trace?${cursor}&limit=${TRACE_PAGE_ENTRIES}`, method: "GET", responseType: "trace" };
  }
  requireThat(after === undefined);
  if (READS.includes(action)) {
    requireThat(body === undefined);
    if (action === "diff") return { route: `${task}/result/preview.diff`, method: "GET", responseType: "diff" };
    return { route: action === "signals" || action === "result" ? `${task}/${action}` : task, method: "GET" };
  }
  const change = Object.hasOwn(CHANGES, action) ? CHANGES[action] : undefined;
  if (!change) throw invalidOperation();
  return { route: `${task}/${action}`, method: "POST", body: change(requireBody(body)) };
}

function isOperation(input: PlainRecord): input is PlainRecord & CloudOperationInput {
  const { directory, action, taskID, after, entry } = input;
  return (
    typeof directory === "string" &&
    directory !== "" &&
    directory.length <= MAX_DIRECTORY_CHARS &&
    !/[\0\r\n]/.test(directory) &&
    typeof action === "string" &&
    typeof taskID === "string" &&
    (after === undefined || typeof after === "number") &&
    (entry === undefined || typeof entry === "string")
  );
}

function requireThat(isValid: boolean): void {
  if (!isValid) throw invalidOperation();
}

function requireBody(body: unknown): PlainRecord {
  if (!isPlainRecord(body)) throw invalidOperation();
  return body;
}

function requireKeys(body: PlainRecord, required: readonly string[], optional: readonly string[]): void {
  requireThat(hasExactKeys(body, required, optional));
}

/** A text up to its limit that isn't blank; nothing when the field is absent. */
function optionalText(value: unknown, maxChars: number): string | undefined {
  if (value === undefined) return undefined;
  if (typeof value !== "string" || value.trim() === "" || value.length > maxChars) throw invalidOperation();
  return value;
}

function optionalName(value: unknown, pattern: RegExp): string | undefined {
  if (value === undefined) return undefined;
  if (typeof value !== "string" || !pattern.test(value)) throw invalidOperation();
  return value;
}

function createBody(body: PlainRecord): PlainRecord {
  requireKeys(body, ["objective"], ["title", "criteria", "model", "variant", "agent", "clientRef", "projectID"]);
  const objective = optionalText(body["objective"], 20_000)?.trim() ?? "";
  requireThat(objective !== "");
  const title = optionalText(body["title"], 200)?.trim() ?? (objective.split(/\r?\n/, 1)[0] ?? "").slice(0, 80);
  const { criteria, agent } = body;
  requireThat(criteria === undefined || (typeof criteria === "string" && criteria.length <= 4000));
  requireThat(agent === undefined || agent === "build" || agent === "plan");
  const variant = optionalText(body["variant"], 64);
  const clientRef = optionalName(body["clientRef"], TASK_ID);
  const projectID = optionalName(body["projectID"], PROJECT_ID);
  const model = modelOf(body["model"]);
  return {
    title,
    objective,
    ...(typeof criteria === "string" && criteria.trim() !== "" && { criteria: criteria.trim() }),
    ...(model && { model }),
    ...(variant !== undefined && { variant }),
    ...(agent !== undefined && { agent }),
    ...(clientRef !== undefined && { clientRef }),
    projectID: projectID ?? `standalone-${randomUUID().replaceAll("-", "").slice(0, 16)}`,
  };
}

function modelOf(value: unknown): PlainRecord | undefined {
  if (value === undefined) return undefined;
  const model = requireBody(value);
  requireKeys(model, ["providerID", "modelID"], []);
  const isName = (name: unknown) => typeof name === "string" && name !== "" && name.length <= 120;
  requireThat(isName(model["providerID"]) && isName(model["modelID"]));
  return { providerID: model["providerID"], modelID: model["modelID"] };
}

function pauseBody(body: PlainRecord): PlainRecord {
  requireKeys(body, ["action"], []);
  requireThat(body["action"] === "pause" || body["action"] === "resume");
  return { action: body["action"] };
}

function scheduleBody(body: PlainRecord): PlainRecord {
  requireKeys(body, ["enabled"], ["intervalMinutes", "prompt"]);
  const { enabled, intervalMinutes, prompt } = body;
  const isInterval = typeof intervalMinutes === "number" && Number.isInteger(intervalMinutes);
  requireThat(typeof enabled === "boolean");
  requireThat(intervalMinutes === undefined || (isInterval && intervalMinutes >= 5 && intervalMinutes <= 43_200));
  requireThat(prompt === undefined || prompt === null || (typeof prompt === "string" && prompt.length <= 20_000));
  return {
    enabled,
    ...(intervalMinutes !== undefined && { intervalMinutes }),
    ...(prompt !== undefined && { prompt }),
  };
}

function environmentBody(body: PlainRecord): PlainRecord {
  requireKeys(body, [], ["set", "unset"]);
  const { set = {}, unset = [] } = body;
  const isName = (name: unknown) => typeof name === "string" && VARIABLE_NAME.test(name);
  const values = Object.entries(requireBody(set));
  requireThat(values.length <= 50 && values.every(([name]) => isName(name)));
  requireThat(values.every(([, value]) => typeof value === "string" && value.length <= 8192));
  requireThat(Array.isArray(unset) && unset.length <= 50 && unset.every(isName));
  return { set, unset };
}
