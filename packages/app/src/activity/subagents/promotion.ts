import { singleFlight, systemTimers, type Timers } from "@ostrel/protocol/async";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { encodeDirectoryHeader } from "@ostrel/protocol/wire";
import { translate } from "../../i18n/translate";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import { ApiResponseError, type RequestTransport } from "../../util/engineHttp";

/** A running subagent holds up its conversation. Moved to the background, it goes on without a restart. */

export interface BackgroundTaskPromotion {
  readonly id: string;
  /** Missing when the task was in the background already. */
  readonly sessionID?: string;
  readonly parentSessionID: string;
  readonly mode: "background";
  readonly status: "running";
}

export interface PromotionOptions {
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  readonly timers?: Timers;
}

const PROMOTE_TIMEOUT_MS = 30_000;
const ERROR_BODY_CHARS = 400;

function promotionErrorDetail(body: string): string | undefined {
  const text = body.slice(0, ERROR_BODY_CHARS).trim();
  if (text === "") return undefined;
  try {
    const { message, error } = asPlainRecord(JSON.parse(text)) ?? {};
    if (typeof message === "string") return message;
    if (typeof error === "string") return error;
  } catch {
    // No JSON: the text speaks for itself.
  }
  return text;
}

export async function promoteBackgroundTask(
  transport: RequestTransport,
  directory: string,
  taskID: string,
  parentSessionID: string,
  { timeoutMs = PROMOTE_TIMEOUT_MS, signal, timers = systemTimers }: PromotionOptions = {},
): Promise<BackgroundTaskPromotion> {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) throw new RangeError("timeoutMs must be positive");
  signal?.throwIfAborted();
  const controller = new AbortController();
  const onAbort = () => controller.abort(signal?.reason ?? new DOMException("Promotion cancelled", "AbortError"));
  signal?.addEventListener("abort", onAbort, { once: true });
  const stopTimer = timers.after(timeoutMs, () =>
    controller.abort(new DOMException("Promotion timed out", "TimeoutError")),
  );
  // Ends the wait even where the request itself doesn't react to its signal.
  const aborted = new Promise<never>((_, reject) => {
    controller.signal.addEventListener("abort", () => reject(controller.signal.reason), { once: true });
  });
  try {
    return await Promise.race([aborted, requestPromotion(transport, directory, taskID, parentSessionID, controller)]);
  } finally {
    stopTimer();
    signal?.removeEventListener("abort", onAbort);
  }
}

async function requestPromotion(
  transport: RequestTransport,
  directory: string,
  taskID: string,
  parentSessionID: string,
  { signal }: AbortController,
): Promise<BackgroundTaskPromotion> {
  const url = `${transport.baseUrl.replace(/\/+$/, "")}/background-task/${encodeURIComponent(taskID)}/promote`;
  const response = await transport.fetch(url, {
    method: "POST",
    headers: { "content-type": "application/json", "x-orvane-directory": encodeDirectoryHeader(directory) },
    body: JSON.stringify({ parentSessionID }),
    signal,
  });
  if (!response.ok) {
    const detail = promotionErrorDetail(await response.text());
    if (response.status === 409 && /already running in background mode/i.test(detail ?? "")) {
      return { id: taskID, parentSessionID, mode: "background", status: "running" };
    }
    throw new ApiResponseError(response.status, detail);
  }
  const reply: unknown = await response.json();
  const sessionID = isPlainRecord(reply) ? reply["sessionID"] : undefined;
  const isPromotion =
    isPlainRecord(reply) &&
    reply["id"] === taskID &&
    reply["parentSessionID"] === parentSessionID &&
    reply["mode"] === "background" &&
    reply["status"] === "running";
  if (!isPromotion || typeof sessionID !== "string") {
    throw new Error("Engine returned an invalid background task promotion");
  }
  return { id: taskID, sessionID, parentSessionID, mode: "background", status: "running" };
}

const inFlight = singleFlight<string, BackgroundTaskPromotion>();

/** Double clicks and several cards of one task share a request. */
export function promoteBackgroundTaskOnce(
  transport: RequestTransport,
  directory: string,
  taskID: string,
  parentSessionID: string,
  options?: PromotionOptions,
): Promise<BackgroundTaskPromotion> {
  const key = JSON.stringify([transport.baseUrl, directory, taskID, parentSessionID]);
  return inFlight(key, () => promoteBackgroundTask(transport, directory, taskID, parentSessionID, options));
}

// May it be moved?

export type PromotionBlock = "submitting" | "permission" | "question";

export interface PromotionEligibility {
  readonly visible: boolean;
  readonly disabled: boolean;
  readonly block?: PromotionBlock;
}

export function backgroundPromotionEligibility(input: {
  readonly task: BackgroundTaskRecord | undefined;
  readonly parentSessionID: string;
  readonly pendingPermissions: number;
  readonly pendingQuestions: number;
  readonly submitting: boolean;
}): PromotionEligibility {
  const { task, parentSessionID } = input;
  const isMovable =
    task?.parentSessionId === parentSessionID &&
    task.status === "running" &&
    task.mode === "foreground" &&
    !isWorkflowBackgroundTask(task);
  if (!isMovable) return { visible: false, disabled: true };
  if (input.submitting) return { visible: true, disabled: true, block: "submitting" };
  if (input.pendingPermissions > 0) return { visible: true, disabled: true, block: "permission" };
  if (input.pendingQuestions > 0) return { visible: true, disabled: true, block: "question" };
  return { visible: true, disabled: false };
}

export function promoteButtonLabel(block: PromotionBlock | undefined): string {
  switch (block) {
    case "permission":
      return translate("subagent.promote.waitingPermission");
    case "question":
      return translate("subagent.promote.waitingQuestion");
    case "submitting":
      return translate("subagent.promote.applying");
    default:
      return translate("subagent.promote.action");
  }
}

// Why it failed

export type PromotionFailure =
  | "permission"
  | "question"
  | "not-running"
  | "not-found"
  | "unsupported"
  | "timeout"
  | "connection"
  | "unknown";

export function classifyPromotionFailure(error: unknown): PromotionFailure {
  const status = error instanceof ApiResponseError ? error.status : undefined;
  const detail = error instanceof ApiResponseError ? error.detail : undefined;
  const text = detail ?? (error instanceof Error ? error.message : String(error));
  if (/pending permission request/i.test(text)) return "permission";
  if (/pending question/i.test(text)) return "question";
  if (/not running|could not be promoted/i.test(text)) return "not-running";
  if (status === 404 || /not found/i.test(text)) return "not-found";
  if (status === 405 || status === 501) return "unsupported";
  if (status === 408 || status === 504 || /timed out|time out|timeout/i.test(text)) return "timeout";
  return /failed to fetch|fetch failed|network|ECONN|ENOTFOUND|ERR_CONNECTION/i.test(text) ? "connection" : "unknown";
}
