import { isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { parseSpecAction, type SpecAction } from "../../thread/models/specAction";
import { sendPageEvent } from "../../util/pageEvents";

/** How the spec panel hands an action to the composer of its conversation, and how both open the panel. */

export type SpecBlockReason =
  | "unavailable"
  | "active-goal"
  | "plan-review"
  | "busy"
  | "disconnected"
  | "permission"
  | "ultra-pending"
  | "model-unavailable";

export type SpecRefineResult =
  | { readonly status: "prepared" }
  | {
      readonly status: "rejected";
      readonly reason: "invalid" | "unavailable" | "active-goal" | "plan-review" | "busy" | "draft-conflict";
    };

export type SpecSubmitResult =
  | { readonly status: "queued"; readonly queueID: string }
  | { readonly status: "rejected"; readonly reason: "invalid" | SpecBlockReason };

/** The detail of both events. The composer of that conversation writes its answer here. */
type SpecActionRequest<Result> = SpecAction & { result?: Result };

const UNAVAILABLE = { status: "rejected", reason: "unavailable" } as const;
const INVALID = { status: "rejected", reason: "invalid" } as const;

export function requestSpecRefine(value: unknown): SpecRefineResult {
  const action = parseSpecAction(value);
  if (action?.action !== "refine") return INVALID;
  const request: SpecActionRequest<SpecRefineResult> = { ...action };
  sendPageEvent("ostrel:spec-prepare-action", request);
  return request.result ?? UNAVAILABLE;
}

export function requestSpecSubmit(value: unknown): SpecSubmitResult {
  const action = parseSpecAction(value);
  if (!action || action.action === "refine") return INVALID;
  const request: SpecActionRequest<SpecSubmitResult> = { ...action };
  sendPageEvent("ostrel:spec-submit-action", request);
  return request.result ?? UNAVAILABLE;
}

export interface SpecSubmitState {
  readonly available: boolean;
  readonly goalActive: boolean;
  readonly planReviewPending: boolean;
  readonly busy: boolean;
  readonly connected: boolean;
  readonly permissionSettled: boolean;
  readonly ultraPending: boolean;
  readonly modelAvailable: boolean;
}

/** Why an action can't be sent now: the first reason that holds. */
export function specActionBlockReason(state: SpecSubmitState): SpecBlockReason | undefined {
  if (!state.available) return "unavailable";
  if (state.goalActive) return "active-goal";
  if (state.planReviewPending) return "plan-review";
  if (state.busy) return "busy";
  if (!state.connected) return "disconnected";
  if (!state.permissionSettled) return "permission";
  if (state.ultraPending) return "ultra-pending";
  return state.modelAvailable ? undefined : "model-unavailable";
}

// Opening the spec panel

const MAX_CHANGE_PATH_CHARS = 512;
const CHANGES = "specs/changes/";

export function isSpecChangePath(path: unknown): path is string {
  if (typeof path !== "string" || path.length > MAX_CHANGE_PATH_CHARS || !path.startsWith(CHANGES)) return false;
  const name = path.slice(CHANGES.length).replace(/^archive\/\d{4}-\d{2}-\d{2}-/, "");
  return /^[a-z0-9][a-z0-9-]*$/.test(name) && name !== "archive";
}

export interface OpenSpecDetail {
  readonly directory: string;
  readonly sessionID: string;
  readonly changePath?: string;
}

export function isOpenSpecDetail(value: unknown): value is OpenSpecDetail {
  if (!isPlainRecord(value)) return false;
  const { directory, sessionID, changePath } = value;
  return (
    isNonBlankText(directory) && isNonBlankText(sessionID) && (changePath === undefined || isSpecChangePath(changePath))
  );
}

export function openSpec(detail: OpenSpecDetail): void {
  if (isOpenSpecDetail(detail)) sendPageEvent("ostrel:open-spec", detail);
}
