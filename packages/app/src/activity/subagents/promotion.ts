import { singleFlight } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import { callEngine, EngineError, isGone, type RequestTransport } from "../../util/engineHttp";

/** A running subagent holds up its conversation. Moved to the background, it goes on without a restart. */

export interface BackgroundTaskPromotion {
  readonly id: string;
  /** Missing when the task was in the background already. */
  readonly sessionID?: string;
  readonly parentSessionID: string;
  readonly mode: "background";
  readonly status: "running";
}

const PROMOTE_TIMEOUT_MS = 30_000;

export async function promoteBackgroundTask(
  transport: RequestTransport,
  directory: string,
  taskID: string,
  parentSessionID: string,
): Promise<BackgroundTaskPromotion> {
  const path = `/background-task/${encodeURIComponent(taskID)}/promote`;
  const options = { directory, method: "POST", body: { parentSessionID }, timeoutMs: PROMOTE_TIMEOUT_MS } as const;
  let reply: unknown;
  try {
    reply = await callEngine(transport, path, options);
  } catch (error) {
    const isMoved = statusOf(error) === 409 && /already running in background mode/i.test(detailOf(error));
    if (!isMoved) throw error;
    return { id: taskID, parentSessionID, mode: "background", status: "running" };
  }
  const sessionID = isPlainRecord(reply) ? reply["sessionID"] : undefined;
  const isPromotion =
    isPlainRecord(reply) &&
    reply["id"] === taskID &&
    reply["parentSessionID"] === parentSessionID &&
    reply["mode"] === "background" &&
    reply["status"] === "running";
  if (!isPromotion || typeof sessionID !== "string") {
    throw new EngineError("unreadable", "Invalid background task promotion");
  }
  return { id: taskID, sessionID, parentSessionID, mode: "background", status: "running" };
}

const statusOf = (error: unknown) => (error instanceof EngineError ? error.status : undefined);
const detailOf = (error: unknown) => (error instanceof EngineError ? (error.detail ?? "") : "");

const inFlight = singleFlight<string, BackgroundTaskPromotion>();

/** Double clicks and several cards of one task share a request. */
export function promoteBackgroundTaskOnce(
  transport: RequestTransport,
  directory: string,
  taskID: string,
  parentSessionID: string,
): Promise<BackgroundTaskPromotion> {
  const key = JSON.stringify([transport.baseUrl, directory, taskID, parentSessionID]);
  return inFlight(key, () => promoteBackgroundTask(transport, directory, taskID, parentSessionID));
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
  if (!(error instanceof EngineError)) return "unknown";
  const { reason, status } = error;
  if (reason === "timeout" || status === 408 || status === 504) return "timeout";
  if (reason === "unreachable") return "connection";
  // The engine names the cause in its words only.
  const detail = detailOf(error);
  if (/pending permission request/i.test(detail)) return "permission";
  if (/pending question/i.test(detail)) return "question";
  if (/not running|could not be promoted/i.test(detail)) return "not-running";
  if (isGone(error)) return "not-found";
  return status === 405 || status === 501 ? "unsupported" : "unknown";
}
